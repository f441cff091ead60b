// The last visited pages, for going back.
#pragma once

#include <deque>

#include "shell/PageManager.h"

class CBackQueue
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual bool openVisitedPage (const PageRecord& page) = 0;               // false: the page is gone, try the one before it
    };

    void push (const juce::String& file, const ComponentParams& params);         // a newly opened page
    juce::String goBack();                                                       // file of the page gone back to, or empty
    void remove (const juce::StringArray& files);                                // pages that must not come back
    void clear();

    PageRecord getCurrentPage() const;                                           // the home page if there is none
    void setCurrentCode (const juce::String& code);
    void keepState (const juce::String& file, const juce::var& state);           // the state in which the current page is left
    bool hasCurrentPage() const { return current.pageFile.isNotEmpty(); }
    bool hasFormerPages() const;                                                 // which goBack can open
    void setListener (Listener* newListener) { listener = newListener; }         // needed before goBack

private:
    PageRecord current;
    std::deque<PageRecord> history;                                              // oldest first
    Listener* listener = nullptr;
};
