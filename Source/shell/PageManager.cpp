#include "shell/PageManager.h"

#include "shell/framework/PageTitles.h"

namespace
{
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

// The record of the page with this file; null: it isn't open.
template <typename Pages> auto* findPage (Pages& pages, const juce::String& file)
{
    const auto found = std::find_if (pages.begin(), pages.end(), [&] (const auto& page) { return page.pageFile == file; });
    return found == pages.end() ? nullptr : &*found;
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

CPageMgr::CPageMgr() { pages.push_back (defaultPageInfo()); }

CPageMgr::~CPageMgr() { clearSingletonInstance(); }

// A page has opened. Its record keeps in params.extend how the user left the page last. False: the tab bar has no room for the page.
bool CPageMgr::addPage (const juce::String& file, const ComponentParams& params)
{
    if (file.isEmpty())
        return false;

    if (auto* openPage = findPage (pages, file))
    {
        const auto stateWhenLeft = openPage->params.extend;
        openPage->params = params;
        openPage->params.extend = stateWhenLeft;
        const auto record = *openPage;
        return listener == nullptr || listener->onPageAdded (record);
    }

    auto record = makeRecord (file, params);
    record.params.extend = juce::var();                  // the user hasn't left it yet
    if (listener != nullptr && ! listener->onPageAdded (record))
        return false;
    pages.push_back (std::move (record));
    return true;
}

PageRecord CPageMgr::getPage (const juce::String& file) const
{
    const auto* openPage = findPage (pages, file);
    return openPage != nullptr ? *openPage : makeRecord (file, {});
}

// The page's tab was closed. Ordinary pages with the same title shared that tab, and so did all pages of the same special type. They go, too.
void CPageMgr::removePage (const juce::String& file)
{
    if (file.isEmpty())
        return;
    const auto type = getPageType (file);
    const auto filesWithTitle = filesWithSameTitle (file);
    pages.remove_if ([&] (const PageRecord& page)
    {
        const bool hasSharedTab = type == PageType::ordinary ? filesWithTitle.contains (page.pageFile) : page.pageType == type;
        return page.pageFile == file || hasSharedTab;
    });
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
