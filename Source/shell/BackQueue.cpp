#include "shell/BackQueue.h"

// A page has opened. The page that it replaces joins the history, unless the same page only shows something else now.
void CBackQueue::push (const juce::String& file, const ComponentParams& params)
{
    constexpr size_t pagesKept = 20;

    if (file.isEmpty())
        return;

    const bool replacesPage = hasCurrentPage() && file != current.pageFile;
    if (replacesPage)
    {
        if (history.size() == pagesKept)
            history.pop_front();
        history.push_back (current);
    }
    current = { .params = params, .pageFile = file };
    current.params.extend = juce::var();                 // keepState stores the page's state here when the user leaves it
}

// Opens the latest page of the history whose tab is still open, and returns its file. Empty: there is none, and the home page has to open.
juce::String CBackQueue::goBack()
{
    while (! history.empty())
    {
        const auto page = history.back();
        history.pop_back();
        if (listener == nullptr)
            return {};
        const bool isAnotherPage = page.pageFile != current.pageFile;
        if (isAnotherPage && listener->openVisitedPage (page))
        {
            current = page;
            return page.pageFile;
        }
    }
    current = {};
    return {};
}

// Whether goBack would find a page: one that isn't on show, and whose tab is still open.
bool CBackQueue::hasFormerPages() const
{
    const auto shown = getCurrentPage().pageFile;
    return std::ranges::any_of (history, [&] (const PageRecord& page)
    {
        return page.pageFile != shown && CPageMgr::getInstance()->contains (page.pageFile);
    });
}

// These pages were closed since the user may not see them any more. Nothing leads back to them.
void CBackQueue::remove (const juce::StringArray& files)
{
    std::erase_if (history, [&] (const PageRecord& page) { return files.contains (page.pageFile); });
    if (files.contains (current.pageFile))
        current = {};
}

void CBackQueue::clear()
{
    history.clear();
    current = {};
}

PageRecord CBackQueue::getCurrentPage() const { return hasCurrentPage() ? current : defaultPageInfo(); }

// The page on show has changed to another security: going back to the page later finds that one.
void CBackQueue::setCurrentCode (const juce::String& code)
{
    if (hasCurrentPage())
        current.params.code = code;
}

// The user leaves a page in this state, and finds it like that when he goes back.
void CBackQueue::keepState (const juce::String& file, const juce::var& state)
{
    if (file == current.pageFile)
        current.params.extend = state.clone();
}
