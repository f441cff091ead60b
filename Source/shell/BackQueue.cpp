#include "shell/BackQueue.h"

void CBackQueue::push (const juce::String& file, const ComponentParams& params)
{
    constexpr size_t pagesKept = 20;

    if (file.isEmpty())
        return;

    if (hasCurrentPage() && file != current.pageFile)    // the page on show may get other contents, without another step back
    {
        if (history.size() == pagesKept)
            history.pop_front();
        history.push_back (current);
    }
    current = { .params = params, .pageFile = file };
    current.params.extend = juce::var();                          // the page's state is only known when it is left
}

juce::String CBackQueue::goBack()
{
    while (! history.empty())
    {
        const auto page = history.back();
        history.pop_back();
        if (listener == nullptr)
            return {};
        if (page.pageFile != current.pageFile && listener->openVisitedPage (page))
        {
            current = page;
            return page.pageFile;
        }
    }
    current = {};
    return {};
}

bool CBackQueue::hasFormerPages() const
{
    const auto shown = getCurrentPage().pageFile;
    return std::ranges::any_of (history, [&] (const PageRecord& page)
    {
        return page.pageFile != shown && CPageMgr::getInstance()->contains (page.pageFile);
    });
}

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

void CBackQueue::setCurrentCode (const juce::String& code)
{
    if (hasCurrentPage())
        current.params.code = code;
}

void CBackQueue::keepState (const juce::String& file, const juce::var& state)
{
    if (file == current.pageFile)
        current.params.extend = state.clone();
}
