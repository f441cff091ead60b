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

CK_Data::CK_Data (CCalc_MaxMinValue* rangeOfPricePane) : pricePaneRange (rangeOfPricePane) { period = dayBars; }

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
    barsLoadedAnew.clear();
    zoom.clearWindows();
    CGraphBasicData::reset();
    findPriceRange();
}

// Begins to load the bars of the chosen security, and to follow its trades. `count` is the number of bars that fit into the chart. False: the
// market data library doesn't know the security.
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

// The market data library sends the newest bars at first and after each trade. If they don't continue those held, all bars are loaded anew.
void CK_Data::liveBarsArrived (const HeldBars::Bars& newest)
{
    if (newest.empty())
        return;
    if (isLoadingAnew() || ! bars.areContinuedBy (newest, period))
        return loadAnew (newest);
    changeBars ([&] { bars.addNewest (newest, period); });
}

// Loads all bars anew, for instance because a dividend has changed all adjusted prices. The former bars stay on show until earlier ones have come.
void CK_Data::loadAnew (const HeldBars::Bars& newest)
{
    const bool haveChangedAgain = isLoadingAnew() && ! barsLoadedAnew.areContinuedBy (newest, period);
    if (haveChangedAgain)
        return barsLoadedAnew.clear();                   // the next live bars begin once more
    barsLoadedAnew.addNewest (newest, period);
    requestEarlierBars();
}

// Takes the answer to requestEarlierBars().
void CK_Data::earlierBarsArrived (const HeldBars::Bars& earlier, dvex::getter_indicator status)
{
    isWaitingForEarlier = false;
    const bool isOldestReached = status == dvex::getter_indicator::complete;
    const bool hasRequestFailed = status != dvex::getter_indicator::data && ! isOldestReached;
    if (hasRequestFailed)
    {
        postponedMove = nullptr;                         // the user's next step asks again
        return;
    }

    earlierBarsExist = ! isOldestReached;
    if (isLoadingAnew())
        addToBarsLoadedAnew (earlier);
    else
        addEarlierBars (earlier);
}

// Puts earlier bars in front of those held. The same bars stay on show, unless the user has scrolled or zoomed out and waits for the earlier ones.
void CK_Data::addEarlierBars (const HeldBars::Bars& earlier)
{
    const int count = bars.addEarlier (earlier, period);
    shown.first += count;                                // the same bars have higher indices now
    shown.last += count;
    findExtremes();
    zoom.earlierBarsAdded (count);

    if (postponedMove != nullptr)
        finishPostponedMove();
    else if (count > 0)
        changed.call (Event::barsChanged);
    loadBackTo (earliestNeededTime);                     // the user may have drawn something at still earlier bars
}

// Puts earlier bars in front of those that were loaded anew. Once these reach back to the first bar on show, they replace the former bars.
void CK_Data::addToBarsLoadedAnew (const HeldBars::Bars& earlier)
{
    barsLoadedAnew.addEarlier (earlier, period);
    const bool reachFirstOnShow = barsLoadedAnew.get().front().time <= getBarTime (shown.first);
    if (! reachFirstOnShow && earlierBarsExist)
        return requestEarlierBars();

    zoom.clearWindows();                                 // their bars have other indices now
    changeBars ([this] { bars = std::exchange (barsLoadedAnew, {}); });
    finishPostponedMove();
}

// Adds or replaces bars. A chart that showed the newest bar shows the new one. Any other chart goes on showing the same days.
void CK_Data::changeBars (const std::function<void()>& addOrReplace)
{
    const bool wasNewestOnShow = isShowingNewest();
    const auto firstTimeOnShow = getBarTime (shown.first);
    addOrReplace();

    auto window = shown;
    window.first = std::max (bars.indexCovering (firstTimeOnShow, period), 0);   // the same day may have another index now
    window.last = std::min (window.first + shown.size(), bars.size()) - 1;
    if (wasNewestOnShow)
        window.show (std::max (bars.size() - shown.barCapacity, 0), bars.size() - 1);
    showBars (window, Event::barsChanged);
}

// Asks the market data library for so many bars that are earlier than those loaded. Until it has answered, nothing more is asked for.
void CK_Data::requestEarlierBars (int count)
{
    const auto& loaded = isLoadingAnew() ? barsLoadedAnew : bars;
    if (isWaitingForEarlier || loaded.isEmpty())
        return;

    isWaitingForEarlier = true;
    auto takeAnswer = [requestNumber = earlierRequest.startNew()] (CK_Data& self, const norvek::GluedK& answer, dvex::getter_indicator status)
    {
        if (self.earlierRequest.isLatest (requestNumber))        // else the chart has another security or period by now
            self.earlierBarsArrived (self.convert (answer), status);
    };
    const auto oldestTime = loaded.get().front().time;
    IKStock::GetKline ({ code.toStdString(), period }, static_cast<unsigned> (count), oldestTime, toMessageThread (*this, takeAnswer));
}

// Asks for as many earlier bars as the chart has already, but at least 600. So few requests lead back to the very first bar.
void CK_Data::requestEarlierBars() { requestEarlierBars (std::max (bars.size(), 600)); }

// Asks for earlier bars before the user has scrolled back to the oldest one held.
void CK_Data::requestBarsInAdvance()
{
    const int barsOnTwoPages = 2 * shown.barCapacity;
    if (earlierBarsExist && shown.first < barsInReserve + barsOnTwoPages)
        requestEarlierBars();
}

// Loads bars until they reach back to this time, at which the user may have drawn something.
void CK_Data::loadBackTo (int64_t time)
{
    earliestNeededTime = std::min (earliestNeededTime, time);
    if (earlierBarsExist && ! bars.isEmpty() && bars.get().front().time > earliestNeededTime)
        requestEarlierBars();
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
    postponedMove = nullptr;                             // the user no longer waits for earlier bars
    return count > 0 ? scrollToNewer (count) : scrollToOlder (-count);
}

// False: the newest bar is on show already.
bool CK_Data::scrollToNewer (int distance)
{
    if (isShowingNewest())
        return false;
    auto window = shown;
    window.last = std::min (shown.last + distance, bars.size() - 1);
    const int firstInFullChart = window.last - shown.barCapacity + 1;
    window.first = std::max (shown.first, firstInFullChart);                     // a chart with free room fills it first
    showBars (window, Event::rangeMoved);
    return true;
}

// Scrolls back as far as bars are held. If earlier ones exist, the chart scrolls on when they have come. False: the oldest bar held is on show.
bool CK_Data::scrollToOlder (int distance)
{
    const int possibleDistance = std::min (distance, shown.first);
    const int missingBars = distance - possibleDistance;         // so many of the wanted ones aren't loaded yet
    if (missingBars > 0 && earlierBarsExist)
        postponedMove = [this, missingBars] { finishScrolling (missingBars); };

    if (possibleDistance > 0)
    {
        auto window = shown;
        window.first -= possibleDistance;
        window.last -= possibleDistance;
        showBars (window, Event::rangeMoved);
    }
    requestBarsInAdvance();
    return possibleDistance > 0;
}

// Earlier bars have come: the chart scrolls the rest of the way that the user wanted.
void CK_Data::finishScrolling (int distance)
{
    auto window = shown;
    window.first = std::max (shown.first - distance, 0);
    window.last = std::min (window.first + shown.barCapacity, bars.size()) - 1;
    showBars (window, Event::barsChanged);
    requestBarsInAdvance();
}

// Shows fewer bars. False: there are only a few on show already.
bool CK_Data::zoomIn()
{
    auto window = shown;
    if (! zoom.zoomIn (window, bars.size()))
        return false;
    postponedMove = nullptr;                             // the user no longer waits for earlier bars
    showBars (window, Event::rangeMoved);
    return true;
}

// Shows more bars: the former ones if the user had zoomed to marked bars, or else the next larger number. If too few are held for that, the chart
// zooms out when earlier ones have come. False: all bars are on show already.
bool CK_Data::zoomOut()
{
    if (bars.isEmpty())
        return false;

    const bool returnsToFormerBars = zoom.leadsBack();
    const int missingBars = returnsToFormerBars ? 0 : zoom.nextStep (shown.barCapacity) - bars.size();
    if (missingBars > 0 && earlierBarsExist)
    {
        postponedMove = [this] { zoomOutOverHeldBars (Event::barsChanged); };
        requestEarlierBars (missingBars + barsInReserve);
        return true;
    }
    return zoomOutOverHeldBars (Event::rangeMoved);
}

// Shows more of the bars that are held. `event` tells the chart whether some of them have just been loaded.
bool CK_Data::zoomOutOverHeldBars (Event event)
{
    auto window = shown;
    const bool hasChanged = zoom.zoomOut (window, bars.size(), configuredBarCount);
    if (hasChanged)
        showBars (window, event);
    return hasChanged;
}

// Shows so many more bars to the left and to the right of those on show.
void CK_Data::widenVisible (int left, int right)
{
    const bool hasFreeRoom = shown.size() < shown.barCapacity;
    if (hasFreeRoom)                                     // all bars are on show already
        return;
    auto window = shown;
    window.show (std::max (shown.first - left, 0), std::min (shown.last + right, bars.size() - 1));
    window.barCapacity = window.size();
    showBars (window, Event::rangeMoved);
}

// Shows only the bars that the user has marked. They are counted from the first bar on show.
void CK_Data::zoomToSlots (int firstSlot, int lastSlot)
{
    auto window = shown;
    if (zoom.zoomToSlots (window, firstSlot, lastSlot))
        showBars (window, Event::rangeMoved);
}

// The user has scrolled or zoomed out beyond the oldest bar held. Now that earlier bars have come, the chart follows.
void CK_Data::finishPostponedMove()
{
    const auto move = std::exchange (postponedMove, nullptr);
    if (move != nullptr)
        move();
}

// Shows these bars, and tells the chart so.
void CK_Data::showBars (const BarWindow& window, Event event)
{
    shown = window;
    findPriceRange();
    changed.call (event);
}

// Finds the range of the prices on show, and tells it to the price pane. There, changes in percent count from the first close on show.
void CK_Data::findPriceRange()
{
    findExtremes();
    const v1::HisQuote noBar;
    const double highest = getBar (highestIndex).value_or (noBar).high;
    const double lowest = getBar (lowestIndex).value_or (noBar).low;
    const double firstClose = getBar (shown.first).value_or (noBar).close;

    // If the price never changed, the range would have no height. It gets a fifth of the price above and below.
    const bool isPriceConstant = highestIndex >= 0 && highest <= lowest;
    const double room = isPriceConstant ? 0.2 * std::abs (highest) : 0;
    priceRange = { lowest - room, highest + room };
    if (pricePaneRange != nullptr)
        pricePaneRange->reset (highest + room, lowest - room, firstClose);
}

// Finds the bars with the highest and the lowest price on show.
void CK_Data::findExtremes()
{
    highestIndex = lowestIndex = -1;
    double highest = invalidValue, lowest = DBL_MAX;
    for (int i = shown.first; i <= shown.last; ++i)
    {
        const auto& bar = bars.get()[static_cast<size_t> (i)];
        const bool hasPrices = bar.high > invalidValue && bar.low > invalidValue;
        if (hasPrices && bar.high > highest)
        {
            highest = bar.high;
            highestIndex = i;
        }
        if (hasPrices && bar.low < lowest)
        {
            lowest = bar.low;
            lowestIndex = i;
        }
    }
}

// The prices from the bottom to the top of the pane. Indicators over the candles may need more room than the candles.
juce::Range<double> CK_Data::getMaxMin() const { return pricePaneRange != nullptr ? pricePaneRange->getRange() : priceRange; }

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
