#include "K_Chart/series/BarSeries.h"

#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "K_Chart/series/ValueRange.h"

constexpr int wantedReserve = 360;                       // held before those on show, so that the user can scroll back without waiting

// The bars of an answer, with prices as traded or adjusted for dividends.
HeldBars::Bars readBars (const norvek::GluedK& answer, int adjustMode)
{
    switch (adjustMode)
    {
        case notAdjusted:     return IKStock::to_none_kline (answer);
        case adjustedForward: return IKStock::to_former_kline (answer);
        default:              return IKStock::to_latter_kline (answer);          // adjustedBackward
    }
}

CK_Data::CK_Data (CCalc_MaxMinValue* rangeOfPricePane) : pricePaneRange (rangeOfPricePane) { period = dayBars; }

// Chooses a security. All bars of the former one are dropped.
void CK_Data::setCode (const juce::String& newCode)
{
    if (newCode == code)
        return;
    reset();
    CGraphBasicData::setCode (newCode);
}

// Chooses how long a bar is, from a minute to a quarter of a year. Anything else is ignored.
void CK_Data::setPeriod (int newPeriod)
{
    if (newPeriod == period || ! isBarPeriod (newPeriod))
        return;
    period = newPeriod;
    reset();
}

// Chooses whether and how prices are adjusted for dividends.
void CK_Data::setAdjustMode (int mode)
{
    if (mode == adjustMode)
        return;
    adjustMode = mode;
    reset();
}

// Drops all bars and stops loading. subscribe() begins anew.
void CK_Data::reset()
{
    live.reset();
    hasSubscriptionFailed = false;
    earlierRequest.ignoreAnswers();
    isWaitingForEarlier = false;
    earlierBarsExist = true;
    earliestNeededTime = std::numeric_limits<int64_t>::max();
    cancelPendingScroll();
    bars.clear();
    cancelReloading();
    zoom.clearWindows();
    CGraphBasicData::reset();
    findPriceRange();
}

// Begins to load the bars of the chosen security (a share, for instance), and to follow its trades. A bar holds
// the prices of a day or another period, and `barCount` of them fit into the chart.
// Returns false if the security is unknown.
bool CK_Data::subscribe (int barCount)
{
    // Drops all bars, but the security stays chosen.
    reset();
    if (code.isEmpty())
        return false;
    setBarCount (barCount);

    // From now on, the first function gets all new bars. The second one is called if there are none to be had.
    const LabelExK codeAndPeriod { code.toStdString(), period };
    live = std::make_unique<LiveObject<IKStock>> (codeAndPeriod, [this] (const auto& answer) { addNewestBars (answer); },
                                                  [this] { subscriptionFailed(); });

    // Some bars may have been loaded before the user opened the chart. It shows them at once.
    addNewestBars (CK_HistoryDataMgr::getInstance()->takePreloaded (codeAndPeriod));
    return live->isKnownToLibrary();
}

// The subscription is repeated until it succeeds. Only the first failure is reported: the chart then says that there are no bars.
void CK_Data::subscriptionFailed()
{
    const bool isFirstFailure = ! hasSubscriptionFailed;
    hasSubscriptionFailed = true;
    if (isFirstFailure && bars.isEmpty())
        changed.call (Event::barsChanged);
}

// The bars of an answer. Only daily prices are adjusted for dividends.
HeldBars::Bars CK_Data::convert (const norvek::GluedK& answer) const
{
    return readBars (answer, period == dayBars ? adjustMode : notAdjusted);
}

// Adds the newest bars to the chart. If they don't fit to its other bars, all are loaded again.
void CK_Data::addNewestBars (const norvek::GluedK& answer)
{
    const auto newest = convert (answer);
    if (newest.empty())
        return;
    if (isReloading())
        continueReloading (newest);
    else if (bars.areContinuedBy (newest, period))
        changeBars ([&] { bars.addNewest (newest, period); });
    else
        startReloading (newest);
}

// A chart shows bars: the prices of one day each, for instance. While the chart loads all its bars again, from the
// newest back to the oldest, trading goes on. This adds the `newest` bars, which have just arrived.
void CK_Data::continueReloading (const HeldBars::Bars& newest)
{
    // Give up reloading if bars may be missing between the reloaded and the newest ones, or if past prices have changed.
    const bool canBeAdded = reloadedBars.areContinuedBy (newest, period);
    if (! canBeAdded)
        return cancelReloading();
    reloadedBars.addNewest (newest, period);
    repeatFailedRequestForEarlierBars();
}

// A chart that loads all its bars again requests earlier and earlier bars. If the last request has failed, this repeats
// the request. If the answer is still on its way, nothing happens.
void CK_Data::repeatFailedRequestForEarlierBars() { requestEarlierBars(); }

// Adds earlier bars to the chart, or to the reloaded bars that it will show soon.
void CK_Data::earlierBarsArrived (const norvek::GluedK& answer, dvex::getter_indicator status)
{
    isWaitingForEarlier = false;
    const bool isOldestBarInAnswer = status == dvex::getter_indicator::complete;
    const bool hasRequestFailed = status != dvex::getter_indicator::data && ! isOldestBarInAnswer;
    if (hasRequestFailed)
        return cancelPendingScroll();
    earlierBarsExist = ! isOldestBarInAnswer;
    if (isReloading())
        addToReloadedBars (convert (answer));
    else
        addToChart (convert (answer));
}

// Adds earlier bars (days, for instance) to the chart. If the user wanted to scroll or zoom out further than bars were
// loaded, this happens now.
void CK_Data::addToChart (const HeldBars::Bars& earlier)
{
    // The added bars stand in front of the others, whose indices change.
    const int numAdded = bars.addEarlier (earlier, period);
    keepSameBarsOnShow (numAdded);

    // Scrolling and zooming report a change to the chart, too. Otherwise, the added bars are reported here.
    if (isUserWaiting())
        scrollOrZoomOut();
    else if (numAdded > 0)
        changed.call (Event::barsChanged);

    // Something in the chart may need even earlier bars.
    requestNeededBars();
}

// Keeps the same bars on show after so many others were put in front of them.
void CK_Data::keepSameBarsOnShow (int numAdded)
{
    shown = shown.movedBy (numAdded);
    findExtremes();
    zoom.earlierBarsAdded (numAdded);
}

// Adds earlier bars to the reloaded ones. The chart shows these as soon as they reach back to the first bar on show.
void CK_Data::addToReloadedBars (const HeldBars::Bars& earlier)
{
    reloadedBars.addEarlier (earlier, period);
    const bool isFirstBarReached = reloadedBars.getOldestTime() <= getBarTime (shown.first);
    if (earlierBarsExist && ! isFirstBarReached)
        requestEarlierBars();
    else
        showReloadedBars();
}

// The bars of the chart (days, for instance) have been loaded again, and take the place of the former ones.
void CK_Data::showReloadedBars()
{
    // Zooming out can lead back to an earlier view of the chart. The views kept for this show the former bars.
    zoom.clearWindows();

    // This leaves reloadedBars empty, which means that no reloading is going on.
    changeBars ([this] { bars = std::exchange (reloadedBars, {}); });

    // The user may have wanted to scroll or zoom out further than bars were loaded.
    if (isUserWaiting())
        scrollOrZoomOut();
}

// Adds or replaces bars. If the newest bar was on show, the chart shows the newest one again, and otherwise the same days as before.
void CK_Data::changeBars (const std::function<void()>& addOrReplace)
{
    const bool wasNewestOnShow = isShowingNewest();
    const auto firstTimeOnShow = getBarTime (shown.first);
    addOrReplace();
    auto window = findWindowFrom (firstTimeOnShow);
    if (wasNewestOnShow)
        window.showNewest (bars.size());
    showBars (window, Event::barsChanged);
}

// As many bars as are on show, from the given time on.
BarWindow CK_Data::findWindowFrom (int64_t time) const
{
    auto window = shown;
    window.first = std::max (bars.indexCovering (time, period), 0);
    window.last = std::min (window.first + shown.size(), bars.size()) - 1;
    return window;
}

// Asks for so many bars before the oldest one that is loaded, unless an answer is still on its way.
void CK_Data::requestEarlierBars (int count)
{
    const auto& loaded = isReloading() ? reloadedBars : bars;
    if (isWaitingForEarlier || loaded.isEmpty())
        return;
    isWaitingForEarlier = true;
    auto whenArrived = passOnLatest (*this, earlierRequest, &CK_Data::earlierBarsArrived); // calls earlierBarsArrived, unless reset() comes first
    IKStock::GetKline ({ code.toStdString(), period }, static_cast<unsigned> (count), loaded.getOldestTime(), std::move (whenArrived));
}

// Asks for as many earlier bars as the chart has already, but at least 600. So few requests lead back to the very first bar.
void CK_Data::requestEarlierBars() { requestEarlierBars (std::max (bars.size(), 600)); }

// Asks for earlier bars before the user has scrolled back to the oldest one held.
void CK_Data::requestBarsInAdvance()
{
    const int numOlderBars = shown.first, barsOnTwoPages = 2 * shown.barCapacity;
    if (earlierBarsExist && numOlderBars < wantedReserve + barsOnTwoPages)
        requestEarlierBars();
}

// Loads bars until they reach back to this time.
void CK_Data::loadBackTo (int64_t time)
{
    earliestNeededTime = std::min (earliestNeededTime, time);
    requestNeededBars();
}

// Asks for earlier bars if something in the chart needs them.
void CK_Data::requestNeededBars()
{
    if (earlierBarsExist && ! bars.isEmpty() && bars.getOldestTime() > earliestNeededTime)
        requestEarlierBars();
}

// Sets how many bars fit into the chart when it opens. Zooming stops at this number, too.
void CK_Data::setConfiguredBarCount (int count)
{
    configuredBarCount = count;
    zoom.addStep (count);
}

// Scrolls by so many bars: to newer ones, or to older ones if the number is below 0. False: the chart stays where it is.
bool CK_Data::scrollBy (int count)
{
    if (bars.isEmpty())
        return false;
    cancelPendingScroll();
    return count > 0 ? scrollToNewer (count) : scrollToOlder (-count);
}

// Scrolls the chart towards its newest bar, by `distance` bars (days, for instance) if there are so many.
// Returns false if the newest bar is on show already.
bool CK_Data::scrollToNewer (int distance)
{
    if (isShowingNewest())
        return false;
    auto window = shown;
    window.last = std::min (shown.last + distance, bars.size() - 1);

    // The chart has room for barCapacity bars. Old ones leave at the left only if the newer ones need their room.
    const int firstThatFits = window.last - window.barCapacity + 1;
    window.first = std::max (shown.first, firstThatFits);
    showBars (window, Event::rangeMoved);
    return true;
}

// Scrolls to older bars as far as they are loaded, and the rest of the way when more have come. False: the chart hasn't moved yet.
bool CK_Data::scrollToOlder (int distance)
{
    const int numOlderBars = shown.first, distanceNow = std::min (distance, numOlderBars);
    if (distanceNow < distance && earlierBarsExist)
        scrollWhenLoaded (distance - distanceNow);
    if (distanceNow > 0)
        showBars (shown.movedBy (-distanceNow), Event::rangeMoved);
    requestBarsInAdvance();
    return distanceNow > 0;
}

// Scrolls on to older bars that have just been loaded.
void CK_Data::scrollToLoadedBars (int distance)
{
    auto window = shown;
    window.first = std::max (shown.first - distance, 0);
    window.last = std::min (window.first + window.barCapacity, bars.size()) - 1;
    showBars (window, Event::barsChanged);
    requestBarsInAdvance();
}

// Shows fewer bars. False: there are only a few on show already.
bool CK_Data::zoomIn()
{
    auto window = shown;
    if (! zoom.zoomIn (window, bars.size()))
        return false;
    cancelPendingScroll();
    showBars (window, Event::rangeMoved);
    return true;
}

// Shows more bars, at once or as soon as they are loaded. False: all bars are on show already.
bool CK_Data::zoomOut()
{
    if (bars.isEmpty())
        return false;
    const int missingBars = zoom.countMissingBars (shown.barCapacity, bars.size());
    const bool mustLoadBars = missingBars > 0 && earlierBarsExist;
    if (! mustLoadBars)
        return showMoreBars (Event::rangeMoved);
    zoomOutWhenLoaded();
    requestEarlierBars (missingBars + wantedReserve);
    return true;
}

// Shows more of the loaded bars. event: barsChanged if some were loaded just now, otherwise rangeMoved. False: all bars are on show already.
bool CK_Data::showMoreBars (Event event)
{
    auto window = shown;
    if (! zoom.zoomOut (window, bars.size(), configuredBarCount))
        return false;
    showBars (window, event);
    return true;
}

// Shows so many more bars at the left and at the right edge of the chart, unless all bars are on show already.
void CK_Data::widenVisible (int left, int right)
{
    if (shown.hasAllBars())
        return;
    const int first = std::max (shown.first - left, 0), last = std::min (shown.last + right, bars.size() - 1);
    auto window = shown;
    window.fillChartWith (first, last);
    showBars (window, Event::rangeMoved);
}

// Shows only the bars that the user has marked. They are counted from the first bar on show.
void CK_Data::zoomToSlots (int firstMarked, int lastMarked)
{
    auto window = shown;
    if (zoom.zoomToMarkedBars (window, firstMarked, lastMarked))
        showBars (window, Event::rangeMoved);
}

// Scrolls or zooms out as the user wanted before the bars for it were loaded.
void CK_Data::scrollOrZoomOut()
{
    const auto move = std::exchange (moveWhenLoaded, nullptr);
    move();
}

// Shows these bars, and tells the chart so.
void CK_Data::showBars (const BarWindow& window, Event event)
{
    shown = window;
    findPriceRange();
    changed.call (event);
}

// Finds the range of the prices on show, which the axis beside them needs.
void CK_Data::findPriceRange()
{
    // findExtremes() sets barOfLowestPrice and barOfHighestPrice.
    findExtremes();
    priceRange = getRangeBetween (barOfLowestPrice, barOfHighestPrice);
    if (pricePaneRange == nullptr)
        return;

    // pricePaneRange has room for all that is drawn in the pane: the prices, indicators, and perhaps the candles of
    // other securities. Their first close on show is drawn at the same height as that of the chart, so pricePaneRange
    // must know this price, too.
    const auto firstBar = getBar (shown.first);
    const double firstClose = firstBar.has_value() ? firstBar->close : invalidValue;
    const double highest = priceRange.getEnd(), lowest = priceRange.getStart();
    pricePaneRange->reset (highest, lowest, firstClose);
}

// The range from the low of one bar to the high of another. If both are the same price, there is some room around it.
juce::Range<double> CK_Data::getRangeBetween (int indexOfLowest, int indexOfHighest) const
{
    const auto lowestBar = getBar (indexOfLowest), highestBar = getBar (indexOfHighest);
    if (! highestBar.has_value() || ! lowestBar.has_value())
        return { invalidValue, invalidValue };
    const double highest = highestBar->high, lowest = lowestBar->low;
    const double room = highest <= lowest ? 0.2 * std::abs (highest) : 0;
    return { lowest - room, highest + room };
}

// Finds the bars with the highest and the lowest price on show.
void CK_Data::findExtremes()
{
    barOfHighestPrice = barOfLowestPrice = -1;
    const auto* allBars = bars.get().data();
    for (int i = shown.first; i <= shown.last; ++i)
    {
        const bool hasPrices = allBars[i].high > invalidValue && allBars[i].low > invalidValue;
        if (! hasPrices)
            continue;
        if (barOfHighestPrice < 0 || allBars[i].high > allBars[barOfHighestPrice].high)
            barOfHighestPrice = i;
        if (barOfLowestPrice < 0 || allBars[i].low < allBars[barOfLowestPrice].low)
            barOfLowestPrice = i;
    }
}

// The prices from the bottom to the top of the pane. Indicators over the candles may need more room than the candles.
juce::Range<double> CK_Data::getMaxMin() const { return pricePaneRange != nullptr ? pricePaneRange->getRange() : priceRange; }

std::optional<v1::HisQuote> CK_Data::getBar (int index) const
{
    return index >= 0 && index < bars.size() ? std::optional (bars.get()[static_cast<size_t> (index)]) : std::nullopt;
}

int64_t CK_Data::getBarTime (int index) const { return index >= 0 && index < bars.size() ? bars.get()[static_cast<size_t> (index)].time : 0; }

const v1::HisQuote& CK_Data::lastBar() const
{
    static const v1::HisQuote none;
    return bars.isEmpty() ? none : bars.get().back();
}

// 1: the bar is drawn as a rise, -1: as a fall, 0: there is no such bar. If it opened and closed at the same price, the bar before decides.
int CK_Data::barDirection (int index) const
{
    if (index < 0 || index >= bars.size())
        return 0;
    const auto& bar = bars.get()[static_cast<size_t> (index)];
    if (bar.close > bar.open)
        return 1;
    if (bar.close < bar.open)
        return -1;
    return bar.open < bar.previousClose ? -1 : 1;
}

double CK_Data::getValue (int index, const juce::String& key) const
{
    return index >= 0 && index < bars.size() ? getKlineFieldValue (bars.get()[static_cast<size_t> (index)], key) : invalidValue;
}

// A figure of a bar by its name in formulas and web pages, which is Chinese in Latin letters: "ShouPanJia" is the close. invalidValue: unknown name.
double getKlineFieldValue (const v1::HisQuote& bar, const juce::String& key)
{
    using Read = double (*) (const v1::HisQuote&);
    static const std::pair<const char*, Read> fields[] = {
        { "ShiJian",       [] (const auto& b) { return static_cast<double> (b.time); } },
        { "KaiPanJia",     [] (const auto& b) { return b.open; } },
        { "ZuiGaoJia",     [] (const auto& b) { return b.high; } },
        { "ZuiDiJia",      [] (const auto& b) { return b.low; } },
        { "ShouPanJia",    [] (const auto& b) { return b.close; } },
        { "ZuoShouPanJia", [] (const auto& b) { return b.previousClose; } },
        { "ChengJiaoJinE", [] (const auto& b) { return b.amount; } },
        { "ChengJiaoLiang", [] (const auto& b) { return static_cast<double> (b.volume); } },
        { "PanHouLiang",   [] (const auto& b) { return static_cast<double> (b.afterHoursVolume); } },
        { "PanHouJinE",    [] (const auto& b) { return b.afterHoursAmount; } },
    };
    for (const auto& [name, read] : fields)
        if (key == name)
            return read (bar);
    return invalidValue;
}
