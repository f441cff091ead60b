#include "K_Chart/series/BarSeries.h"

#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "K_Chart/series/ValueRange.h"

namespace
{
constexpr int margin = 360, fewestRequested = 600;       // when to fetch earlier bars, how many at least
}

HeldBars::Bars readBars (const norvek::GluedK& answer, int adjustMode)
{
    switch (adjustMode)
    {
        case notAdjusted:     return IKStock::to_none_kline (answer);
        case adjustedForward: return IKStock::to_former_kline (answer);
        default:              return IKStock::to_latter_kline (answer);
    }
}

CK_Data::CK_Data (CCalc_MaxMinValue* commonRange) : common (commonRange) { period = dayBars; }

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
    waiting = Waiting::nothing;
    bars.clear();
    replacement.clear();
    shown = {};
    zoom.clearWindows();
    CGraphBasicData::reset();
    findExtremes();
}

bool CK_Data::subscribe (int count)
{
    reset();
    if (code.isEmpty())
        return false;
    setBarCount (count);
    const LabelExK label { code.toStdString(), period };
    live = std::make_unique<LiveObject<IKStock>> (label, [this] (const norvek::GluedK& answer) { liveBarsArrived (convert (answer)); }, [this]
    {
        if (! std::exchange (isFailing, true) && bars.isEmpty())
            changed.call (newBars);                      // no bars, and hasFailed() says why
    });
    if (auto* history = CK_HistoryDataMgr::getInstance())
        if (const auto answer = history->takeAhead (label); answer.message != nullptr)
            liveBarsArrived (convert (answer));          // until the subscription's own bars come
    return live->isKnownToLibrary();
}

HeldBars::Bars CK_Data::convert (const norvek::GluedK& answer) const
{
    return readBars (answer, period == dayBars ? adjustMode : notAdjusted);
}

// ---------------------------------------------------------------------------------------------------------------------
// Arriving bars

void CK_Data::liveBarsArrived (HeldBars::Bars newest)
{
    if (newest.empty())
        return;

    if (replacement.isEmpty() && bars.addNewest (newest, period) == HeldBars::Merge::merged)
        return barsReplaced();

    // What is held before these bars no longer fits. It stays on show until it has come anew.
    if (replacement.addNewest (std::move (newest), period) == HeldBars::Merge::earlierOutdated)
        replacement.clear();                             // the next bars begin another replacement
    else
        requestEarlier (std::max (bars.size(), fewestRequested));
}

void CK_Data::earlierBarsArrived (HeldBars::Bars earlier, dvex::getter_indicator status)
{
    requestRuns = false;
    if (status != dvex::getter_indicator::data && status != dvex::getter_indicator::complete)
    {
        waiting = Waiting::nothing;                      // the next step asks again
        return;
    }

    earlierExist = status == dvex::getter_indicator::data;
    if (! replacement.isEmpty())
    {
        replacement.addEarlier (std::move (earlier), period);
        const bool reachesRange = bars.isEmpty() || replacement.get().front().time <= getBarTime (firstIndex);
        if (earlierExist && ! reachesRange)
            return requestEarlier (bars.size());
        std::swap (bars, replacement);
        replacement.clear();
        zoom.clearWindows();
        barsReplaced();
        return finishWaiting();
    }

    const int count = bars.addEarlier (std::move (earlier), period);
    if (count > 0 && ! isEmptyRange())
    {
        firstIndex += count;
        lastIndex += count;
        highestIndex += count;
        lowestIndex += count;
        zoom.moveWindows (count);
    }
    if (waiting != Waiting::nothing)
        finishWaiting();
    else if (count > 0)
        changed.call (barsChanged);
    loadBackTo (neededFrom);
}

// The bars were replaced or followed by others: the range stays on its bars, or on the newest one.
void CK_Data::barsReplaced()
{
    BarWindow window = getRange();
    if (! shown.hasNewest)
    {
        window.first = std::max (bars.indexCovering (shown.firstTime, period), 0);
        window.last = std::clamp (window.first + getRange().size() - 1, 0, bars.size() - 1);
        return setRange (window, barsChanged);
    }

    window.last = bars.size() - 1;
    window.first = std::max (0, bars.size() - barCount);
    if (anchorOffset >= 0 && ! isEmptyRange())
        window.anchor = std::max (-1, anchorOffset + bars.indexCovering (shown.firstTime, period) - window.first);
    setRange (window, newBars);
}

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

void CK_Data::fetchAhead()
{
    if (earlierExist && firstIndex < margin + 2 * barCount)
        requestEarlier (std::max (bars.size(), fewestRequested));
}

void CK_Data::loadBackTo (int64_t time)
{
    neededFrom = std::min (neededFrom, time);
    if (earlierExist && ! bars.isEmpty() && bars.get().front().time > neededFrom)
        requestEarlier (std::max (bars.size(), fewestRequested));
}

// ---------------------------------------------------------------------------------------------------------------------
// The range on show

void CK_Data::setConfiguredBarCount (int count)
{
    configuredBarCount = count;
    zoom.addStep (count);
}

bool CK_Data::scrollBy (int count)
{
    if (bars.isEmpty() || count == 0)
        return false;

    auto window = getRange();
    waiting = Waiting::nothing;
    if (count > 0)
    {
        window.last = std::min (lastIndex + count, bars.size() - 1);
        window.first = std::max (firstIndex, window.last - barCount + 1);
    }
    else
    {
        const int missing = -count - firstIndex;
        if (missing > 0 && earlierExist)                 // as far as there are bars, the rest when they have come
        {
            count = -firstIndex;
            waiting = Waiting::scroll;
            waitingLeft = missing;
        }
        window.first = std::max (0, firstIndex + count);
        window.last = window.first + lastIndex - firstIndex;                     // a full screen, also at the first bar of all
    }

    const bool moves = window.first != firstIndex || window.last != lastIndex;
    if (moves)
        setRange (window, rangeMoved);
    if (count <= 0)
        fetchAhead();
    return moves;
}

bool CK_Data::zoomIn()
{
    auto window = getRange();
    if (bars.isEmpty() || ! zoom.zoomIn (window, bars.size()))
        return false;
    waiting = Waiting::nothing;
    setRange (window, rangeMoved);
    return true;
}

bool CK_Data::zoomOut()
{
    if (bars.isEmpty())
        return false;
    if (earlierExist && ! zoom.hasWindows() && bars.size() < zoom.nextStep (barCount))
    {
        waiting = Waiting::zoom;
        requestEarlier (zoom.nextStep (barCount) - bars.size() + margin);
        return true;
    }
    auto window = getRange();
    if (! zoom.zoomOut (window, bars.size(), configuredBarCount))
        return false;
    setRange (window, rangeMoved);
    return true;
}

void CK_Data::widenVisible (int left, int right)
{
    if (bars.isEmpty() || getRange().size() < barCount)
        return;
    if (left > firstIndex && earlierExist)
    {
        waiting = Waiting::widen;
        waitingLeft = left;
        waitingRight = right;
        return requestEarlier (std::max (left + margin, fewestRequested));
    }

    auto window = getRange();
    window.first = std::max (0, firstIndex - left);
    window.last = std::min (bars.size() - 1, lastIndex + right);
    window.count = window.size();
    if (anchorOffset >= 0)
        window.anchor = anchorOffset + firstIndex - window.first;
    setRange (window, rangeMoved);
}

void CK_Data::zoomToSlots (int first, int last)
{
    auto window = getRange();
    if (! bars.isEmpty() && zoom.zoomToSlots (window, first, last, bars.size()))
        setRange (window, rangeMoved);
}

// What the user asked for before its bars were there.
void CK_Data::finishWaiting()
{
    auto window = getRange();
    switch (std::exchange (waiting, Waiting::nothing))
    {
        case Waiting::nothing: break;
        case Waiting::zoom:
            if (zoom.zoomOut (window, bars.size(), configuredBarCount))
                setRange (window, zoomedOut);
            break;
        case Waiting::scroll:
            window.first = std::max (0, firstIndex - waitingLeft);
            window.last = std::min (bars.size() - 1, window.first + std::max (barCount, 1) - 1);
            setRange (window, scrolledBack);
            fetchAhead();
            break;
        case Waiting::widen:
            window.first = std::max (0, firstIndex - waitingLeft);
            window.last = std::min (bars.size() - 1, lastIndex + waitingRight);
            window.count = window.size();
            setRange (window, widened);
            break;
    }
}

void CK_Data::setRange (const BarWindow& window, int event)
{
    firstIndex = window.first;
    lastIndex = window.last;
    anchorOffset = window.anchor;
    setBarCount (window.count);
    shown = { getBarTime (firstIndex), lastIndex == bars.size() - 1 };
    findExtremes();
    changed.call (event);
}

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
    if (highestIndex >= 0 && highest <= lowest)          // a flat line stands in the middle
    {
        highest += 0.2 * std::abs (highest);
        lowest -= 0.2 * std::abs (lowest);
    }
    if (common != nullptr)
        common->reset (highest, lowest, getValue (firstIndex, "ShouPanJia"));
}

juce::Range<double> CK_Data::getMaxMin() const
{
    if (common != nullptr)
        return common->getRange();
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
