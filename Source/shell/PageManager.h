// The pages that are open in page tabs, with what they showed when they were left.
#pragma once

#include <list>

#include "shell/framework/ComponentParams.h"

enum class PageType { ordinary = 0, webPage = 1, secondWebPage = 2, stockDetail = 3 };

struct PageRecord                                        // an open page
{
    ComponentParams params {};                           // extend holds the saved state
    juce::String pageFile {};                            // "home.json"
    juce::String title {};
    PageType pageType = PageType::ordinary;
    juce::Image icon {};                                 // only the home page has one
};

PageType getPageType (const juce::String& file);
bool isHomePage (const juce::String& file);
bool isMyStockPage (const juce::String& file);
bool isStockDetailPage (const juce::String& file);
juce::Image findPageIcon (const juce::String& file);     // in the present skin
PageRecord defaultPageInfo();                            // home.json for SH000001

class CPageMgr
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onPageAdded (const PageRecord& page) = 0;
    };

    ~CPageMgr();

    void addPage (const juce::String& file, const ComponentParams& params);      // new or updated record
    PageRecord getPage (const juce::String& file) const;                         // a fresh record when it is not open
    void removePage (const juce::String& file);                                  // with the files that share its tab
    bool contains (const juce::String& file) const;
    const std::list<PageRecord>& getPages() const { return pages; }              // in the order they were opened

    void savePageState (const juce::String& file, const juce::var& state);
    void setStockDetailCode (const juce::String& file, const juce::String& code);// only for the stock page
    void setListener (Listener* newListener) { listener = newListener; }

    JUCE_DECLARE_SINGLETON (CPageMgr, true)

private:
    CPageMgr();

    std::list<PageRecord> pages;                         // the first page is always the home page
    Listener* listener = nullptr;
};
