#include "K_Chart/series/BarSeries.h"

#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "K_Chart/series/ValueRange.h"

namespace
{
constexpr int barsInReserve = 360;                       // held before those on show, so that the user can scroll back without waiting
}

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

CK_Data::CK_Data (CCalc_MaxMinValue* rangeOfPricePane) : commonRange (rangeOfPricePane) { period = dayBars; }

CK_Data::~CK_Data() = default;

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
    postponedMove = nullptr;
    bars.clear();
    replacement.clear();
    zoom.clearWindows();
    CGraphBasicData::reset();
    findExtremes();
}

// Begins to load the bars of the chosen security, and to follow its trades. `count` is the number of bars that fit into the chart. False: the
// library doesn't know the security.
bool CK_Data::subscribe (int count)
{
    reset();
    if (code.isEmpty())
        return false;

    setBarCount (count);
    const LabelExK label { code.toStdString(), period };
    live = std::make_unique<LiveObject<IKStock>> (label, [this] (const norvek::GluedK& answer) { liveBarsArrived (convert (answer)); },
                                                  [this] { subscriptionFailed(); });
    const auto preloaded = CK_HistoryDataMgr::getInstance()->takePreloaded (label);
    liveBarsArrived (convert (preloaded));               // the chart shows these until the subscription brings its own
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

// ---------------------------------------------------------------------------------------------------------------------
// Arriving bars

// The library sends the newest bars after subscribe(), and again after each trade. If they don't continue the bars held, for instance after a
// dividend, all bars are loaded anew. The former ones stay on show until then.
void CK_Data::liveBarsArrived (const HeldBars::Bars& newest)
{
    if (newest.empty())
        return;

    if (! isLoadingAnew() && bars.areContinuedBy (newest, period))
    {
        const bool wasNewestOnShow = isShowingNewest();
        const auto firstTimeOnShow = getBarTime (firstIndex);
        bars.addNewest (newest, period);
        return barsReplaced (wasNewestOnShow, firstTimeOnShow);
    }

    if (! replacement.areContinuedBy (newest, period))
        return replacement.clear();                      // the next live bars begin another replacement
    replacement.addNewest (newest, period);
    requestAsManyEarlier();
}

// Takes the answer to requestEarlier(). The same bars stay on show, unless the user has scrolled or zoomed out and waits for earlier ones.
void CK_Data::earlierBarsArrived (const HeldBars::Bars& earlier, dvex::getter_indicator status)
{
    isWaitingForEarlier = false;
    const bool isOldestReached = status == dvex::getter_indicator::complete;
    const bool hasRequestFailed = status != dvex::getter_indicator::data && ! isOldestReached;
    if (hasRequestFailed)
    {
        postponedMove = nullptr;
        return;
    }

    earlierBarsExist = ! isOldestReached;
    if (isLoadingAnew())
        return earlierReplacementArrived (earlier);

    const int count = bars.addEarlier (earlier, period);
    firstIndex += count;                                 // the same bars have higher indices now
    lastIndex += count;
    highestIndex += count;
    lowestIndex += count;
    zoom.earlierBarsAdded (count);

    if (postponedMove != nullptr)
        finishPostponedMove();
    else if (count > 0)
        changed.call (Event::barsChanged);
    loadBackTo (earliestNeededTime);
}

// All bars are loaded anew, from the newest to the oldest. They replace the former bars as soon as they reach back to the first bar on show.
void CK_Data::earlierReplacementArrived (const HeldBars::Bars& earlier)
{
    replacement.addEarlier (earlier, period);
    const auto firstTimeOnShow = getBarTime (firstIndex);
    const bool reachesFirstOnShow = replacement.get().front().time <= firstTimeOnShow;
    if (! reachesFirstOnShow && earlierBarsExist)
        return requestAsManyEarlier();

    const bool wasNewestOnShow = isShowingNewest();
    bars = std::move (replacement);
    replacement.clear();
    zoom.clearWindows();
    barsReplaced (wasNewestOnShow, firstTimeOnShow);
    finishPostponedMove();
}

// Live bars were added, or all bars were replaced. A chart that showed the newest bar shows the new one. Any other chart goes on showing the same
// days, which may have other indices now.
void CK_Data::barsReplaced (bool wasNewestOnShow, int64_t firstTimeOnShow)
{
    auto window = getRange();
    const int numberOnShow = window.size();
    window.first = std::max (bars.indexCovering (firstTimeOnShow, period), 0);
    window.last = std::min (window.first + numberOnShow, bars.size()) - 1;
    if (wasNewestOnShow)
        window.show (std::max (bars.size() - barCapacity, 0), bars.size() - 1);
    setRange (window, Event::barsChanged);
}

// Asks the library for so many bars that are earlier than those loaded.
void CK_Data::requestEarlier (int count)
{
    const auto& loaded = isLoadingAnew() ? replacement : bars;
    if (isWaitingForEarlier || loaded.isEmpty())
        return;

    isWaitingForEarlier = true;
    auto takeAnswer = [number = earlierRequest.startNew()] (CK_Data& self, const norvek::GluedK& answer, dvex::getter_indicator status)
    {
        if (self.earlierRequest.isLatest (number))
            self.earlierBarsArrived (self.convert (answer), status);
    };
    const auto oldestTime = loaded.get().front().time;
    IKStock::GetKline ({ code.toStdString(), period }, static_cast<unsigned> (count), oldestTime, toMessageThread (*this, takeAnswer));
}

// Asks for as many earlier bars as the chart has already: so few requests lead back to the very first bar.
void CK_Data::requestAsManyEarlier()
{
    constexpr int fewestRequested = 600;
    requestEarlier (std::max (bars.size(), fewestRequested));
}

// Asks for earlier bars before the user has scrolled back to the oldest one held.
void CK_Data::refillReserve()
{
    const int barsOnTwoPages = 2 * barCapacity;
    if (earlierBarsExist && firstIndex < barsInReserve + barsOnTwoPages)
        requestAsManyEarlier();
}

// Loads bars until they reach back to this time, at which the user may have drawn something.
void CK_Data::loadBackTo (int64_t time)
{
    earliestNeededTime = std::min (earliestNeededTime, time);
    if (earlierBarsExist && ! bars.isEmpty() && bars.get().front().time > earliestNeededTime)
        requestAsManyEarlier();
}

// ---------------------------------------------------------------------------------------------------------------------
// The range on show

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
    postponedMove = nullptr;
    return count > 0 ? scrollToNewer (count) : scrollToOlder (-count);
}

// False: the newest bar is on show already.
bool CK_Data::scrollToNewer (int distance)
{
    if (isShowingNewest())
        return false;
    auto window = getRange();
    window.last = std::min (lastIndex + distance, bars.size() - 1);
    window.first = std::max (firstIndex, window.last - barCapacity + 1);
    setRange (window, Event::rangeMoved);
    return true;
}

// Scrolls back as far as there are bars. If earlier ones exist, the chart scrolls on when they have come.
bool CK_Data::scrollToOlder (int distance)
{
    const int missingBars = distance - firstIndex;
    if (missingBars > 0 && earlierBarsExist)
        postponedMove = [this, missingBars] { scrollToLoadedBars (missingBars); };

    const bool canScroll = firstIndex > 0;
    if (canScroll)
    {
        const int moved = std::min (distance, firstIndex);
        auto window = getRange();
        window.first -= moved;
        window.last -= moved;
        setRange (window, Event::rangeMoved);
    }
    refillReserve();
    return canScroll;
}

// The earlier bars have come to which the user wanted to scroll.
void CK_Data::scrollToLoadedBars (int distance)
{
    auto window = getRange();
    window.first = std::max (firstIndex - distance, 0);
    window.last = std::min (window.first + barCapacity, bars.size()) - 1;
    setRange (window, Event::barsChanged);
    refillReserve();
}

// Shows fewer bars. False: there are only a few on show already.
bool CK_Data::zoomIn()
{
    auto window = getRange();
    if (! zoom.zoomIn (window, bars.size()))
        return false;
    postponedMove = nullptr;
    setRange (window, Event::rangeMoved);
    return true;
}

// Shows more bars. If too few are held, the chart zooms out when earlier ones have come. False: all bars are on show already.
bool CK_Data::zoomOut()
{
    if (bars.isEmpty())
        return false;

    const int missingBars = zoom.nextStep (barCapacity) - bars.size();
    const bool returnsToFormerBars = zoom.leadsBack();
    if (missingBars > 0 && earlierBarsExist && ! returnsToFormerBars)
    {
        postponedMove = [this] { zoomOutOverHeldBars (Event::barsChanged); };
        requestEarlier (missingBars + barsInReserve);
        return true;
    }
    return zoomOutOverHeldBars (Event::rangeMoved);
}

// Shows more of the bars that are held. `event` tells the chart whether some of them have just been loaded.
bool CK_Data::zoomOutOverHeldBars (Event event)
{
    auto window = getRange();
    const bool hasChanged = zoom.zoomOut (window, bars.size(), configuredBarCount);
    if (hasChanged)
        setRange (window, event);
    return hasChanged;
}

// Shows so many more bars to the left and to the right of those on show.
void CK_Data::widenVisible (int left, int right)
{
    auto window = getRange();
    const bool hasFreeRoom = window.size() < barCapacity;
    if (hasFreeRoom)                                     // all bars are on show already
        return;
    window.show (std::max (firstIndex - left, 0), std::min (lastIndex + right, bars.size() - 1));
    window.barCapacity = window.size();
    setRange (window, Event::rangeMoved);
}

// Shows only the bars that the user has marked. They are counted from the first bar on show.
void CK_Data::zoomToSlots (int firstSlot, int lastSlot)
{
    auto window = getRange();
    if (zoom.zoomToSlots (window, firstSlot, lastSlot))
        setRange (window, Event::rangeMoved);
}

// The user has scrolled or zoomed out beyond the oldest bar held. Now that earlier bars have come, the chart follows.
void CK_Data::finishPostponedMove()
{
    const auto move = postponedMove;
    postponedMove = nullptr;
    if (move != nullptr)
        move();
}

// Shows these bars, and tells the chart so.
void CK_Data::setRange (const BarWindow& window, Event event)
{
    firstIndex = window.first;
    lastIndex = window.last;
    barCapacity = window.barCapacity;
    crossHairSlot = window.crossHairSlot;
    findExtremes();
    changed.call (event);
}

// Finds the bars with the highest and the lowest price on show. The price pane needs room for both.
void CK_Data::findExtremes()
{
    highestIndex = lowestIndex = -1;
    highest = lowest = invalidValue;
    for (int i = firstIndex; i <= lastIndex; ++i)
    {
        const auto& bar = bars.get()[static_cast<size_t> (i)];
        const bool hasPrices = bar.high > invalidValue && bar.low > invalidValue;
        if (! hasPrices)
            continue;
        if (highestIndex < 0 || bar.high > highest)
        {
            highest = bar.high;
            highestIndex = i;
        }
        if (lowestIndex < 0 || bar.low < lowest)
        {
            lowest = bar.low;
            lowestIndex = i;
        }
    }

    const bool isLevelLine = highestIndex >= 0 && highest <= lowest;
    if (isLevelLine)                                     // the line stands in the middle of the pane
    {
        constexpr double roomOnEachSide = 0.2;           // in proportion to the price
        highest += roomOnEachSide * std::abs (highest);
        lowest -= roomOnEachSide * std::abs (lowest);
    }
    if (commonRange != nullptr)
    {
        const double firstClose = getValue (firstIndex, "ShouPanJia");
        commonRange->reset (highest, lowest, firstClose);
    }
}

// The prices from the bottom to the top of the pane. Indicators over the candles may need more room than the candles.
juce::Range<double> CK_Data::getMaxMin() const
{
    if (commonRange != nullptr)
        return commonRange->getRange();
    return highestIndex < 0 ? juce::Range<double>() : juce::Range<double> (lowest, highest);
}

// ---------------------------------------------------------------------------------------------------------------------
// Single bars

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
    const bool isBelowBarBefore = bar.previousClose > bar.open;
    return isBelowBarBefore ? -1 : 1;
}

double CK_Data::getValue (int index, const juce::String& key) const
{
    return index >= 0 && index < bars.size() ? getKlineFieldValue (bars.get()[static_cast<size_t> (index)], key) : invalidValue;
}

// A figure of a bar by the name that formulas and pages use, such as "ShouPanJia" for the close.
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
