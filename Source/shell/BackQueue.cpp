#include "shell/BackQueue.h"

// The user can go back to the pages that he has visited, as in a web browser. This notes that a page has opened: the
// page that was on show before joins the history.
void CBackQueue::push (const juce::String& file, const ComponentParams& params)
{
    if (file.isEmpty())
        return;

    // A page that only opens anew, for instance with another share, adds nothing to the history.
    const bool replacesAnotherPage = hasCurrentPage() && file != current.pageFile;
    if (replacesAnotherPage)
        history.push_back (current);
    constexpr size_t longestHistory = 20;
    if (history.size() > longestHistory)
        history.pop_front();

    // `extend` may still hold the state in which the user left the page last time, such as how far it was scrolled. So
    // `extend` is emptied, until keepState() stores the state in which he leaves the page this time.
    current = { .params = params, .pageFile = file };
    current.params.extend = juce::var();
}

// Opens the page that the user visited before the present one, and returns its file. If no such page is left, the
// result is empty, and the caller opens the home page.
juce::String CBackQueue::goBack()
{
    while (! history.empty())
    {
        const auto page = history.back();
        history.pop_back();

        // The history can also hold earlier visits of the page on show. These are skipped, and so are pages whose tab
        // was closed: for them, openVisitedPage() returns false.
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

// Forgets these pages, which the user may not see any more, so that he can't go back to them.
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

// The page on show has changed to another security. When the user comes back to the page, it shows the same security.
void CBackQueue::setCurrentCode (const juce::String& code)
{
    if (hasCurrentPage())
        current.params.code = code;
}

// Stores the state in which the user leaves a page, so that he finds the page like that when he goes back.
void CBackQueue::keepState (const juce::String& file, const juce::var& state)
{
    if (file == current.pageFile)
        current.params.extend = state.clone();
}
