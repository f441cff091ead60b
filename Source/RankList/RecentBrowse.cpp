#include "RankList/RecentBrowse.h"

#include <dvex/lookups.h>

#include "QZ_Common/UsageRecords.h"

namespace
{
constexpr int longest = 100;
constexpr std::ptrdiff_t settled = 20;                   // a security among the first twenty keeps its place
}

JUCE_IMPLEMENT_SINGLETON (CRecentBrowseDataMgr)

CRecentBrowseDataMgr::CRecentBrowseDataMgr() { v1::QZdata_getRecentBrowse (list, longest); }

CRecentBrowseDataMgr::~CRecentBrowseDataMgr() { clearSingletonInstance(); }

void CRecentBrowseDataMgr::addRecentBrowse (const v1::ObjInfo& security)
{
    if (security.code.empty())
        return;

    const auto page = "浏览股票"_s;
    auto& usage = *QZBuriedMgr::getInstance();
    usage.leaveAllPages();
    usage.enterPage (page);
    usage.setPageStockInfo (page, { juce::String (security.code), juce::String (security.name) });

    const auto known = std::find_if (list.begin(), list.end(), [&] (const auto& other) { return other.code == security.code; });
    if (known != list.end() && known - list.begin() < settled)
        return;
    if (known != list.end())
        list.erase (known);
    list.insert (list.begin(), security);
    if (list.size() > longest)
        list.pop_back();

    v1::QZdata_putRecentBrowseInfo (list);               // at once: a crash must not cost it
    callbacks.call();
}
