// The bars of one security and period, live to the last trade, and which are on show. Earlier ones are loaded before the user reaches them.
#pragma once

#include "K_Chart/series/GraphData.h"
#include "K_Chart/series/HeldBars.h"
#include "QZ_Common/LiveObject.h"

class CCalc_MaxMinValue;
class CExtend_MTrading;
class CForecast_F10;

enum AdjustMode { notAdjusted = 0, adjustedForward = 1, adjustedBackward = 2 };      // of daily bars; other periods are as traded
HeldBars::Bars readBars (const norvek::GluedK& answer, int adjustMode);

class CK_Data : public CGraphBasicData
{
public:
    explicit CK_Data (CCalc_MaxMinValue* rangeOfPricePane = nullptr);            // gets the extremes of the bars on show

    // Each change of these empties the series: subscribe again.
    void setCode (const juce::String& newCode) override;
    void setPeriod (int newPeriod) override;
    void setAdjustMode (int mode);
    int getAdjustMode() const { return adjustMode; }
    bool subscribe (int barCount);                       // barCount: how many are on show at first. False: unknown security
    bool hasFailed() const { return hasSubscriptionFailed && bars.isEmpty(); }   // no bars could be had; they are asked for again
    void reset() override;

    int size() const override { return bars.size(); }
    bool isShowingNewest() const override { return bars.isEmpty() || shown.last == bars.size() - 1; }
    bool isShowingOldest() const override { return bars.isEmpty() || shown.first < 1; }
    bool hasEarlierBars() const { return earlierBarsExist; }                     // than those held
    juce::Range<double> getMaxMin() const override;      // the common range, if there is one
    double getValue (int index, const juce::String& key) const override;

    std::optional<v1::HisQuote> getBar (int index) const;
    int64_t getBarTime (int index) const;                // 0 outside
    const v1::HisQuote& lastBar() const;                 // an empty one without bars
    const std::vector<v1::HisQuote>& getBars() const { return bars.get(); }
    std::vector<v1::HisQuote> copyBars() const { return bars.get(); }
    int indexOfTime (int64_t time) const { return bars.indexOfTime (time); }     // exactly this time, else -1
    int indexCovering (int64_t time) const { return bars.indexCovering (time, period); }      // the bar whose span the time lies in
    int barDirection (int index) const;                  // 1 up, -1 down, 0 no bar
    int getHighestIndex() const { return barOfHighestPrice; }        // of the bars on show; -1: there are none
    int getLowestIndex() const { return barOfLowestPrice; }

    // The range on show. It keeps its bars when others arrive, and so does the bar under the cross-hair.
    void setConfiguredBarCount (int count);              // how many are on show at first; also a zoom step
    int getConfiguredBarCount() const { return configuredBarCount; }
    void setCrossHairSlot (int slot) { shown.crossHairSlot = slot; }
    int getBarUnderCrossHair() const { return shown.crossHairSlot < 0 ? -1 : shown.getBarUnderCrossHair(); }         // -1: there is no cross-hair
    bool scrollBy (int count);                           // below 0: to older bars
    bool zoomIn();
    bool zoomOut();
    void widenVisible (int left, int right);             // by so many bars
    void zoomToSlots (int firstMarked, int lastMarked);  // counted from the first bar on show; zooming out leads back
    void loadBackTo (int64_t time);                      // what is drawn there needs its bars

    // Shared by the indicators that use them, and deleted with the last one.
    std::shared_ptr<CForecast_F10> getForecastData();
    std::shared_ptr<CExtend_MTrading> getMarginTradingData();

private:
    HeldBars::Bars convert (const norvek::GluedK& answer) const;
    void subscriptionFailed();
    void addNewestBars (const norvek::GluedK& answer);
    bool isReloading() const { return ! reloadedBars.isEmpty(); }
    void startReloading (const HeldBars::Bars& newest) { reloadedBars.addNewest (newest, period); requestEarlierBars(); }
    void continueReloading (const HeldBars::Bars& newest);
    void repeatFailedRequestForEarlierBars();
    void cancelReloading() { reloadedBars.clear(); }
    void keepSameBarsOnShow (int numAdded);
    void earlierBarsArrived (const norvek::GluedK& answer, dvex::getter_indicator status);
    void addToChart (const HeldBars::Bars& earlier);
    void addToReloadedBars (const HeldBars::Bars& earlier);
    void showReloadedBars();
    void changeBars (const std::function<void()>& addOrReplace);
    BarWindow findWindowFrom (int64_t time) const;
    void requestEarlierBars (int count);
    void requestEarlierBars();
    void requestBarsInAdvance();
    void requestNeededBars();

    bool scrollToNewer (int distance);
    bool scrollToOlder (int distance);
    void scrollWhenLoaded (int distance) { moveWhenLoaded = [this, distance] { scrollToLoadedBars (distance); }; }
    void zoomOutWhenLoaded()             { moveWhenLoaded = [this] { showMoreBars (Event::barsChanged); }; }
    void scrollToLoadedBars (int distance);
    bool showMoreBars (Event event);
    void cancelPendingScroll() { moveWhenLoaded = nullptr; }
    bool isUserWaiting() const { return moveWhenLoaded != nullptr; }
    void scrollOrZoomOut();
    void showBars (const BarWindow& window, Event event);
    void findPriceRange();
    juce::Range<double> getRangeBetween (int indexOfLowest, int indexOfHighest) const;
    void findExtremes();

    CCalc_MaxMinValue* const pricePaneRange;             // what all that is in the price pane needs; may be null
    HeldBars bars;
    HeldBars reloadedBars;                               // all bars, loaded again, until the chart shows them; else empty
    std::unique_ptr<LiveObject<IKStock>> live;
    RequestNumber earlierRequest;
    bool isWaitingForEarlier = false, earlierBarsExist = true, hasSubscriptionFailed = false;
    int64_t earliestNeededTime = std::numeric_limits<int64_t>::max();
    CalcKRang zoom;
    std::function<void()> moveWhenLoaded;                // scrolls or zooms out once earlier bars have come; may be empty

    int adjustMode = adjustedForward, configuredBarCount = 0;
    int barOfHighestPrice = -1, barOfLowestPrice = -1;
    juce::Range<double> priceRange;

    std::weak_ptr<CForecast_F10> forecast;
    std::weak_ptr<CExtend_MTrading> marginTrading;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CK_Data)
};

// The keys are names such as "ShouPanJia"; invalidValue for any other key.
double getKlineFieldValue (const v1::HisQuote& bar, const juce::String& key);
