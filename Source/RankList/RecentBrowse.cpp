#include "RankList/RecentBrowse.h"

#include <dvex/lookups.h>

#include "QZ_Common/UsageRecords.h"

namespace
{
constexpr int maximumLength = 100;
constexpr std::ptrdiff_t numKeepingTheirPlace = 20;

// For the usage records, looking at a security is like looking at a page.
void recordUsage (const v1::ObjInfo& security)
{
    const auto page = "浏览股票"_s;
    auto& usage = *UsageRecords::getInstance();
    usage.endAllVisits();
    usage.enterPage (page);
    usage.setPageStockInfo (page, { juce::String (security.code), juce::String (security.name) });
}
}

JUCE_IMPLEMENT_SINGLETON (CRecentBrowseDataMgr)

CRecentBrowseDataMgr::CRecentBrowseDataMgr() { v1::QZdata_getRecentBrowse (list, maximumLength); }

CRecentBrowseDataMgr::~CRecentBrowseDataMgr() { clearSingletonInstance(); }

// The user has opened a security, such as a share: it becomes the first in the list of those that he looked at last.
// If it is among the first twenty already, it keeps its place there.
void CRecentBrowseDataMgr::addRecentBrowse (const v1::ObjInfo& security)
{
    if (security.code.empty())
        return;
    recordUsage (security);

    const auto formerEntry = std::ranges::find (list, security.code, &v1::ObjInfo::code);
    const bool isListed = formerEntry != list.end();
    if (isListed && formerEntry - list.begin() < numKeepingTheirPlace)
        return;

    if (isListed)
        list.erase (formerEntry);
    list.insert (list.begin(), security);
    if (list.size() > maximumLength)
        list.pop_back();

    // The list is stored at once, so that a crash of the program can't lose it.
    v1::QZdata_putRecentBrowseInfo (list);
    changeCallbacks.call();
}
