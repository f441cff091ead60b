// Live prices and bars that a web page has asked for. They end with the page.
#pragma once

#include <map>

#include "QZ_Common/CallbackList.h"
#include "QZ_Common/LiveObject.h"

class BaseBrowser;

class PageMarket
{
public:
    PageMarket() = default;

    BaseBrowser* browser = nullptr;                      // gets the answers; null: nothing is asked for

    void registerQuotation (const juce::String& code);
    void cancelQuotation (const juce::String& code) { quotes.erase (code); }
    void requestKData (const juce::String& code, int count);
    void cancelRequests();                               // another page loads

private:
    void sendBars();

    CallbackHandle newBarsCallback;
    struct BarRequest { juce::String code {}; int count = 0; } barRequest;
    juce::String latestBars;                             // that the page has got
    std::map<juce::String, std::unique_ptr<LiveObject<IFullQuoteStock>>> quotes;

    JUCE_DECLARE_NON_COPYABLE (PageMarket)
};
