// Records of which pages are used and for how long. Nothing is recorded unless a collection host is configured.
#pragma once

#include <vector>

#include <dvex/usage.h>
#include <juce_events/juce_events.h>

struct StockText { juce::String code {}, name {}; };
struct ElementClick { juce::String page {}, element {}, firstModule {}, secondModule {}; };
struct AdClick { juce::String sourcePage {}, title {}, position {}, type {}; int number = 0; };

// Part of page containers: one page view at a time.
class CBuriedPoint
{
public:
    explicit CBuriedPoint (const juce::StringArray& path);                       // empty: nothing is recorded
    virtual ~CBuriedPoint() { submitPageView(); }

    void changePage (const juce::StringArray& path);
    void startPageView (const juce::StringArray& path);
    void submitPageView();

private:
    juce::String page;
    int64_t startTime = 0;
};
using RecordedPageView = CBuriedPoint;

// Accesses of pages and menu entries, sent together; the main content starts the timer.
class CBuriedPointMgr : public juce::Timer
{
public:
    CBuriedPointMgr() = default;
    ~CBuriedPointMgr() override { clearSingletonInstance(); }

    void addRecord (const juce::String& pageName);       // one access

    JUCE_DECLARE_SINGLETON (CBuriedPointMgr, true)

private:
    void timerCallback() override;

    std::vector<dvex::AccessRecord> records;
};

// Time spent on pages. Open pages form a stack; finished records wait in UserCustom/qz.temp until they are sent.
class QZBuriedMgr : private juce::Timer
{
public:
    QZBuriedMgr() = default;
    ~QZBuriedMgr() override;

    void start();                                        // begins to send
    void enterPage (const juce::String& page);           // nothing for "" or the page on top
    void closePage (const juce::String& page);
    void leavePage();                                    // the one that was entered last
    void endAllVisits();
    void updatePage (const juce::String& page, const juce::String& json);        // fields of its record
    void endPage (const juce::String& page, const juce::String& json);           // the same, then closes it
    void setStockInfo (const StockText& stock);          // in all open records
    void recordStockOnShow (const StockText& stock) { setStockInfo (stock); }    // counts as what the user looks at on the open pages
    void setPageStockInfo (const juce::String& page, const StockText& stock);    // in the record of this page
    void recordStockOpened (const juce::String& group, const StockText& stock);  // nothing without a group
    void recordPageView (const juce::String& page, int64_t startTime);           // ends now
    void writeRecordText (const juce::String& json);     // a whole record of a web page, at most 16 KB

    JUCE_DECLARE_SINGLETON (QZBuriedMgr, true)

private:
    struct OpenPage { juce::String name {}; juce::NamedValueSet fields {}; };

    OpenPage* find (const juce::String& page);
    void enqueue (juce::NamedValueSet record);
    void timerCallback() override;

    std::vector<OpenPage> pages;                         // the last is on top
    bool isSending = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (QZBuriedMgr)
    JUCE_DECLARE_NON_COPYABLE (QZBuriedMgr)
};

using UsageRecords = QZBuriedMgr;

bool isUsageCollected();                                 // a collection host is configured

void reportPageView (const juce::String& page);
void reportElementClick (const ElementClick& click);
void trackAdClick (const AdClick& click);
void reportClick (const juce::String& event, const juce::StringArray& entrance);         // of a button or menu entry
