#include "shell/PageManager.h"

#include "shell/framework/PageTitles.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int homePicture = 38;
constexpr const char* homePage = "home.json";
constexpr const char* stockDetailPage = "stock_detail.json";

struct PageKind { const char* file; PageType type; };
constexpr PageKind pageKinds[]
{
    { stockDetailPage, PageType::stockDetail },
    { "web_blank.json", PageType::webPage },
    { "web_blank2.json", PageType::secondWebPage }
};

PageRecord makeRecord (const juce::String& file, const ComponentParams& params)
{
    return { .params = params, .pageFile = file, .title = pageTitleOf (file), .pageType = getPageType (file) };
}
}

PageType getPageType (const juce::String& file)
{
    for (const auto& kind : pageKinds)
        if (file == kind.file)
            return kind.type;
    return PageType::ordinary;
}

bool isHomePage (const juce::String& file) { return file == homePage; }
bool isMyStockPage (const juce::String& file) { return file == "mystock.json"; }
bool isStockDetailPage (const juce::String& file) { return file == stockDetailPage; }

PageRecord defaultPageInfo() { return makeRecord (homePage, { .code = "SH000001" }); }

JUCE_IMPLEMENT_SINGLETON (CPageMgr)

CPageMgr::CPageMgr()
{
    auto home = defaultPageInfo();
    home.icon = findPicture (homePicture);
    pages.push_back (std::move (home));
}

CPageMgr::~CPageMgr() { clearSingletonInstance(); }

PageRecord* CPageMgr::find (const juce::String& file)
{
    const auto found = std::find_if (pages.begin(), pages.end(), [&] (const auto& page) { return page.pageFile == file; });
    return found == pages.end() ? nullptr : &*found;
}

bool CPageMgr::addPage (const juce::String& file, const ComponentParams& params)
{
    if (file.isEmpty())
        return false;

    if (auto* known = find (file))
    {
        const auto state = known->params.extend;         // what the page was left with stays
        known->params = params;
        known->params.extend = state;
        const auto record = *known;
        return listener == nullptr || listener->onPageAdded (record);
    }

    auto record = makeRecord (file, params);
    record.params.extend = juce::var();
    if (listener != nullptr && ! listener->onPageAdded (record))
        return false;
    pages.push_back (std::move (record));
    return true;
}

PageRecord CPageMgr::getPage (const juce::String& file) const
{
    const auto* known = const_cast<CPageMgr*> (this)->find (file);
    return known != nullptr ? *known : makeRecord (file, {});
}

void CPageMgr::removePage (const juce::String& file)
{
    if (file.isEmpty())
        return;
    const auto type = getPageType (file);
    const auto sameTab = filesWithSameTitle (file);
    pages.remove_if ([&] (const PageRecord& page)
    {
        return page.pageFile == file || (type == PageType::ordinary ? sameTab.contains (page.pageFile) : page.pageType == type);
    });
}

bool CPageMgr::contains (const juce::String& file) const { return const_cast<CPageMgr*> (this)->find (file) != nullptr; }

void CPageMgr::savePageState (const juce::String& file, const juce::var& state)
{
    if (auto* page = find (file))
        page->params.extend = state.clone();
}

void CPageMgr::setStockDetailCode (const juce::String& file, const juce::String& code)
{
    if (auto* page = find (file); page != nullptr && page->pageType == PageType::stockDetail)
        page->params.code = code;
}
