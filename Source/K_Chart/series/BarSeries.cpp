#include "K_Chart/series/BarSeries.h"

#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "K_Chart/series/ValueRange.h"

namespace
{
constexpr int barsInReserve = 360;                       // fewer than these before the range on show: earlier bars are fetched
constexpr int fewestRequested = 600;
}

// The bars of an answer, with prices as traded or adjusted for dividends.
HeldBars::Bars readBars (const norvek::GluedK& answer, int adjustMode)
{
    switch (adjustMode)
    {
        case notAdjusted:     return IKStock::to_none_kline (answer);
        case adjustedForward: return IKStock::to_former_kline (answer);
        default:              return IKStock::to_latter_kline (answer);
    }
}

CK_Data::CK_Data (CCalc_MaxMinValue* rangeOfPricePane) : commonRange (rangeOfPricePane) { period = dayBars; }

CK_Data::~CK_Data() = default;

void CK_Data::setCode (const juce::String& newCode)
{
    if (newCode == code)
        return;
    reset();
    CGraphBasicData::setCode (newCode);
}

void CK_Data::setPeriod (int newPeriod)
{
    if (newPeriod == period || ! isBarPeriod (newPeriod))
        return;
    period = newPeriod;
    reset();
}

void CK_Data::setAdjustMode (int mode)
{
    if (mode == adjustMode)
        return;
    adjustMode = mode;
    reset();
}

void CK_Data::reset()
{
    live.reset();
    request.ignoreAnswers();
    requestRuns = isFailing = false;
    earlierExist = true;
    neededFrom = std::numeric_limits<int64_t>::max();
    postponedMove = PostponedMove::none;
    bars.clear();
    replacement.clear();
    shownRange = {};
    zoom.clearWindows();
    CGraphBasicData::reset();
    findExtremes();
}

// Begins to load the bars of the security that was set, and to follow its trades. False: the library doesn't know the security.
bool CK_Data::subscribe (int count)
{
    reset();
    if (code.isEmpty())
        return false;
    setBarCount (count);
    const LabelExK label { code.toStdString(), period };
    live = std::make_unique<LiveObject<IKStock>> (label, [this] (const norvek::GluedK& answer) { liveBarsArrived (convert (answer)); }, [this]
    {
        const bool isFirstFailure = ! isFailing;
        isFailing = true;
        if (isFirstFailure && bars.isEmpty())
            changed.call (newBars);                      // the chart asks hasFailed(), and tells the user
    });
    if (auto* history = CK_HistoryDataMgr::getInstance())
        if (const auto answer = history->takeAhead (label); answer.message != nullptr)
            liveBarsArrived (convert (answer));          // until the subscription's own bars come
    return live->isKnownToLibrary();
}

// The bars of an answer. Only daily prices are adjusted for dividends.
HeldBars::Bars CK_Data::convert (const norvek::GluedK& answer) const
{
    return readBars (answer, period == dayBars ? adjustMode : notAdjusted);
}

// ---------------------------------------------------------------------------------------------------------------------
// Arriving bars

// The subscription sends the newest bars, at first and after each trade. If the bars held before them no longer fit, for instance after a
// dividend, all bars are loaded anew. The former ones stay on show until then.
void CK_Data::liveBarsArrived (HeldBars::Bars newest)
{
    if (newest.empty())
        return;

    const bool isLoadingAnew = ! replacement.isEmpty();
    if (! isLoadingAnew && bars.addNewest (newest, period) == HeldBars::Merge::merged)
        return barsReplaced();

    if (replacement.addNewest (std::move (newest), period) == HeldBars::Merge::earlierOutdated)
        replacement.clear();                             // the next bars begin another replacement
    else
        requestEarlier (std::max (bars.size(), fewestRequested));
}

// The answer to requestEarlier(). The bars on show stay the same, only their indices change.
void CK_Data::earlierBarsArrived (HeldBars::Bars earlier, dvex::getter_indicator status)
{
    requestRuns = false;
    const bool isOldestReached = status == dvex::getter_indicator::complete;
    if (status != dvex::getter_indicator::data && ! isOldestReached)             // the request failed
    {
        postponedMove = PostponedMove::none;             // the user's next step asks again
        return;
    }

    earlierExist = ! isOldestReached;
    const bool isLoadingAnew = ! replacement.isEmpty();
    if (isLoadingAnew)
        return earlierReplacementArrived (std::move (earlier));

    const int count = bars.addEarlier (std::move (earlier), period);
    if (count > 0 && ! isEmptyRange())
    {
        firstIndex += count;
        lastIndex += count;
        highestIndex += count;
        lowestIndex += count;
        zoom.moveWindows (count);
    }
    if (postponedMove != PostponedMove::none)
        finishPostponedMove();
    else if (count > 0)
        changed.call (barsChanged);
    loadBackTo (neededFrom);
}

// All bars are loaded anew, from the newest to the oldest. They take the place of the former ones once they reach back to those on show.
void CK_Data::earlierReplacementArrived (HeldBars::Bars earlier)
{
    replacement.addEarlier (std::move (earlier), period);
    const bool reachesRangeOnShow = bars.isEmpty() || replacement.get().front().time <= getBarTime (firstIndex);
    if (earlierExist && ! reachesRangeOnShow)
        return requestEarlier (bars.size());
    std::swap (bars, replacement);
    replacement.clear();
    zoom.clearWindows();
    barsReplaced();
    finishPostponedMove();
}

// The bars were replaced or followed by others. A chart that showed the newest bar shows the new one; any other stays where it was.
void CK_Data::barsReplaced()
{
    BarWindow window = getRange();
    if (! shownRange.hasNewest)
    {
        window.first = std::max (bars.indexCovering (shownRange.firstTime, period), 0);
        window.last = std::clamp (window.first + getRange().size() - 1, 0, bars.size() - 1);
        return setRange (window, barsChanged);
    }

    window.last = bars.size() - 1;
    window.first = std::max (0, bars.size() - barCount);
    const bool hasCrossHair = anchorOffset >= 0 && ! isEmptyRange();
    if (hasCrossHair)                                    // it stays on its bar, until that leaves the chart at the left
    {
        const int barUnderCrossHair = bars.indexCovering (shownRange.firstTime, period) + anchorOffset;
        window.anchor = std::max (-1, barUnderCrossHair - window.first);
    }
    setRange (window, newBars);
}

// Asks the library for so many bars before the oldest one. While all bars are loaded anew, that is the oldest of the new ones.
void CK_Data::requestEarlier (int count)
{
    const auto& held = replacement.isEmpty() ? bars : replacement;
    if (requestRuns || held.isEmpty())
        return;
    requestRuns = true;
    IKStock::GetKline ({ code.toStdString(), period }, static_cast<unsigned> (count), held.get().front().time,
                       toMessageThread (*this, [number = request.startNew()]
                           (CK_Data& self, const norvek::GluedK& answer, dvex::getter_indicator status)
    {
        if (self.request.isLatest (number))
            self.earlierBarsArrived (self.convert (answer), status);
    }));
}

// Asks for earlier bars before the user has scrolled back to the oldest one held.
void CK_Data::fetchAhead()
{
    if (earlierExist && firstIndex < barsInReserve + 2 * barCount)
        requestEarlier (std::max (bars.size(), fewestRequested));
}

// Loads bars until they reach back to a time at which the user has drawn something.
void CK_Data::loadBackTo (int64_t time)
{
    neededFrom = std::min (neededFrom, time);
    if (earlierExist && ! bars.isEmpty() && bars.get().front().time > neededFrom)
        requestEarlier (std::max (bars.size(), fewestRequested));
}

// ---------------------------------------------------------------------------------------------------------------------
// The range on show

// The user has set how many bars a chart shows at first. Zooming stops at this number, too.
void CK_Data::setConfiguredBarCount (int count)
{
    configuredBarCount = count;
    zoom.addStep (count);
}

// Moves the range on show to newer bars, or to older ones with a count below 0. False: it is at the end already.
bool CK_Data::scrollBy (int count)
{
    if (bars.isEmpty() || count == 0)
        return false;

    postponedMove = PostponedMove::none;
    const auto window = count > 0 ? findNewerWindow (count) : findOlderWindow (-count);
    const bool moves = window.first != firstIndex || window.last != lastIndex;
    if (moves)
        setRange (window, rangeMoved);
    if (count < 0)
        fetchAhead();
    return moves;
}

BarWindow CK_Data::findNewerWindow (int distance) const
{
    auto window = getRange();
    window.last = std::min (lastIndex + distance, bars.size() - 1);
    window.first = std::max (firstIndex, window.last - barCount + 1);
    return window;
}

// The range on show goes back as far as there are bars. If earlier ones exist, the chart scrolls the rest when they have come.
BarWindow CK_Data::findOlderWindow (int distance)
{
    const int missingBars = distance - firstIndex;
    if (missingBars > 0 && earlierExist)
    {
        postponedMove = PostponedMove::scroll;
        postponedLeft = missingBars;
    }
    auto window = getRange();
    window.first = std::max (0, firstIndex - distance);
    window.last = window.first + lastIndex - firstIndex; // as many bars as before, also at the oldest one
    return window;
}

bool CK_Data::zoomIn()
{
    auto window = getRange();
    if (bars.isEmpty() || ! zoom.zoomIn (window, bars.size()))
        return false;
    postponedMove = PostponedMove::none;                 // it was meant for the former range
    setRange (window, rangeMoved);
    return true;
}

// Shows more bars at a time, or leads back from a span that the user had zoomed to. False: all bars are on show already.
bool CK_Data::zoomOut()
{
    if (bars.isEmpty())
        return false;
    const bool leadsBack = zoom.hasWindows();            // these bars were on show before
    const int missingBars = zoom.nextStep (barCount) - bars.size();
    if (earlierExist && ! leadsBack && missingBars > 0)
    {
        postponedMove = PostponedMove::zoomOut;
        requestEarlier (missingBars + barsInReserve);
        return true;
    }
    auto window = getRange();
    if (! zoom.zoomOut (window, bars.size(), configuredBarCount))
        return false;
    setRange (window, rangeMoved);
    return true;
}

// Shows so many more bars to the left and to the right of those on show.
void CK_Data::widenVisible (int left, int right)
{
    const bool hasFreeRoom = getRange().size() < barCount;                       // so all bars are on show already
    if (bars.isEmpty() || hasFreeRoom)
        return;
    if (left > firstIndex && earlierExist)
    {
        postponedMove = PostponedMove::widen;
        postponedLeft = left;
        postponedRight = right;
        return requestEarlier (std::max (left + barsInReserve, fewestRequested));
    }

    auto window = getRange();
    window.first = std::max (0, firstIndex - left);
    window.last = std::min (bars.size() - 1, lastIndex + right);
    window.count = window.size();
    if (anchorOffset >= 0)                               // the cross-hair stays on its bar
        window.anchor = anchorOffset + firstIndex - window.first;
    setRange (window, rangeMoved);
}

void CK_Data::zoomToSlots (int first, int last)
{
    auto window = getRange();
    if (! bars.isEmpty() && zoom.zoomToSlots (window, first, last, bars.size()))
        setRange (window, rangeMoved);
}

// The user had scrolled or zoomed out beyond the oldest bar held. Now that earlier bars have come, the chart follows.
void CK_Data::finishPostponedMove()
{
    auto window = getRange();
    const auto move = postponedMove;
    postponedMove = PostponedMove::none;
    switch (move)
    {
        case PostponedMove::none: break;
        case PostponedMove::zoomOut:
            if (zoom.zoomOut (window, bars.size(), configuredBarCount))
                setRange (window, zoomedOut);
            break;
        case PostponedMove::scroll:
            window.first = std::max (0, firstIndex - postponedLeft);
            window.last = std::min (bars.size() - 1, window.first + std::max (barCount, 1) - 1);
            setRange (window, scrolledBack);
            fetchAhead();
            break;
        case PostponedMove::widen:
            window.first = std::max (0, firstIndex - postponedLeft);
            window.last = std::min (bars.size() - 1, lastIndex + postponedRight);
            window.count = window.size();
            setRange (window, widened);
            break;
    }
}

// Shows other bars and tells the chart. event: why, one of CGraphBasicData::Event.
void CK_Data::setRange (const BarWindow& window, int event)
{
    firstIndex = window.first;
    lastIndex = window.last;
    anchorOffset = window.anchor;
    setBarCount (window.count);
    shownRange = { getBarTime (firstIndex), lastIndex == bars.size() - 1 };
    findExtremes();
    changed.call (event);
}

// Finds the bars with the highest and the lowest price on show. The price pane's range begins with these prices.
void CK_Data::findExtremes()
{
    highestIndex = lowestIndex = -1;
    highest = lowest = invalidValue;
    for (int i = firstIndex; i <= lastIndex && i < bars.size(); ++i)
    {
        const auto& bar = bars.get()[static_cast<size_t> (i)];
        if (bar.high <= invalidValue || bar.low <= invalidValue)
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
    const bool isFlat = highestIndex >= 0 && highest <= lowest;
    if (isFlat)                                          // room above and below, so that the line stands in the middle
    {
        highest += 0.2 * std::abs (highest);
        lowest -= 0.2 * std::abs (lowest);
    }
    if (commonRange != nullptr)
        commonRange->reset (highest, lowest, getValue (firstIndex, "ShouPanJia"));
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

// 1: the price has risen within the bar, -1: it has fallen. 0: there is no such bar.
int CK_Data::barDirection (int index) const
{
    if (index < 0 || index >= bars.size())
        return 0;
    const auto& bar = bars.get()[static_cast<size_t> (index)];
    if (bar.close > bar.open)
        return 1;
    if (bar.close < bar.open)
        return -1;
    return bar.previousClose > bar.open ? -1 : 1;        // open and close are the same: compared with the bar before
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
