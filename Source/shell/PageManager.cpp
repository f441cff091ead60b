#include "shell/PageManager.h"

#include "shell/framework/PageTitles.h"
#include "widgets/Pictures.h"

namespace
{
constexpr const char* homePage = "home.json";
constexpr const char* stockDetailPage = "stock_detail.json";
constexpr int homePicture = 38;

struct SpecialPage { const char* file; PageType type; };
constexpr SpecialPage specialPages[]
{
    { stockDetailPage, PageType::stockDetail },
    { "web_blank.json", PageType::webPage },
    { "web_blank2.json", PageType::secondWebPage }
};

PageRecord makeRecord (const juce::String& file, const ComponentParams& params)
{
    return { .params = params, .pageFile = file, .title = pageTitleOf (file), .pageType = getPageType (file), .icon = findPageIcon (file) };
}

// The record of the page with this file; null: it isn't open.
template <typename Pages> auto* findPage (Pages& pages, const juce::String& file)
{
    const auto found = std::find_if (pages.begin(), pages.end(), [&] (const auto& page) { return page.pageFile == file; });
    return found == pages.end() ? nullptr : &*found;
}
}

PageType getPageType (const juce::String& file)
{
    for (const auto& specialPage : specialPages)
        if (file == specialPage.file)
            return specialPage.type;
    return PageType::ordinary;
}

bool isHomePage (const juce::String& file) { return file == homePage; }
bool isMyStockPage (const juce::String& file) { return file == "mystock.json"; }
bool isStockDetailPage (const juce::String& file) { return file == stockDetailPage; }

juce::Image findPageIcon (const juce::String& file) { return isHomePage (file) ? findPicture (homePicture) : juce::Image(); }

PageRecord defaultPageInfo() { return makeRecord (homePage, { .code = "SH000001" }); }

JUCE_IMPLEMENT_SINGLETON (CPageMgr)

CPageMgr::CPageMgr() { pages.push_back (defaultPageInfo()); }

CPageMgr::~CPageMgr() { clearSingletonInstance(); }

// Notes that a page has opened with these parameters. Only `extend` isn't taken from them: it keeps the state in which the user left the page.
void CPageMgr::addPage (const juce::String& file, const ComponentParams& params)
{
    auto* page = findPage (pages, file);
    if (page == nullptr)
        page = &pages.emplace_back();

    const auto stateWhenLeft = page->params.extend;      // void for a new page
    *page = makeRecord (file, params);
    page->params.extend = stateWhenLeft;
    if (listener != nullptr)
        listener->onPageAdded (*page);
}

PageRecord CPageMgr::getPage (const juce::String& file) const
{
    const auto* openPage = findPage (pages, file);
    return openPage != nullptr ? *openPage : makeRecord (file, {});
}

// Forgets a page whose tab was closed, and the pages that shared this tab.
void CPageMgr::removePage (const juce::String& file)
{
    const auto filesInSameTab = filesWithSameTitle (file);
    pages.remove_if ([&] (const PageRecord& page) { return page.pageFile == file || filesInSameTab.contains (page.pageFile); });
}

bool CPageMgr::contains (const juce::String& file) const { return findPage (pages, file) != nullptr; }

// The user has left the page in this state, and finds it like that when he comes back.
void CPageMgr::savePageState (const juce::String& file, const juce::var& state)
{
    if (auto* page = findPage (pages, file))
        page->params.extend = state.clone();
}

// The stock page has changed to another security. Other pages keep the one that they were opened with.
void CPageMgr::setStockDetailCode (const juce::String& file, const juce::String& code)
{
    if (auto* page = findPage (pages, file); page != nullptr && page->pageType == PageType::stockDetail)
        page->params.code = code;
}
