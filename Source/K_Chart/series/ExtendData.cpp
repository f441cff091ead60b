#include "K_Chart/series/ExtendData.h"

#include <span>
#include <dvex/ldqk.h>
#include <dvex/lookups.h>
#include <dvex/series.h>

#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/DataFeeds.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "constants/Labels.h"

namespace
{
constexpr int stockConnect = 3;                          // what v1::ObjInfo::connect is for its shares

int64_t dayOf (const v1::HisQuote& bar) { return getBeijingDayNumber (bar.time); }

// Reads a date such as "2024-01-05", perhaps with a time behind it. The result counts days since 1970; -1: there is no date.
int64_t readDay (const juce::var& object, const juce::Identifier& key)
{
    const auto text = readText (object, key).trim();
    const int year = text.substring (0, 4).getIntValue();
    const int month = text.substring (5, 7).getIntValue();
    const int day = text.substring (8, 10).getIntValue();
    const bool isDate = text.length() >= 10 && year >= 1970 && month >= 1 && month <= 12 && day >= 1 && day <= 31;
    if (! isDate)
        return -1;
    constexpr int64_t millisecondsPerDay = 86'400'000;
    return juce::Time (year, month - 1, day, 0, 0, 0, 0, /*useLocalTime*/ false).toMilliseconds() / millisecondsPerDay;
}

// The server writes missing figures as the smallest double, shortened.
double readFigure (const juce::var& object, const juce::Identifier& key)
{
    const double value = readDouble (object, key, invalidValue);
    return std::isfinite (value) && value > -1.797693e308 ? value : invalidValue;
}

// Finds the published figure for the day of each bar in the chart. A day without a figure gets the value `onOtherDays`.
// Days after the last figure get no value, because theirs may not be published yet.
DayValues alignDays (const Bars& bars, const FiguresByDay& figures, double onOtherDays)
{
    DayValues result;
    if (bars.empty() || figures.empty())
        return result;
    result.values.assign (bars.size(), invalidValue);

    // Bars and figures are both sorted by day, so a single pass through both is enough.
    const auto lastDay = figures.rbegin()->first;
    auto next = figures.begin();
    for (size_t i = 0; i < bars.size(); ++i)
    {
        const auto day = dayOf (bars[i]);
        if (day > lastDay)
            break;
        while (next->first < day)
            ++next;

        // The result begins with the first day that has a figure, as noted by setFigure(). Earlier values are ignored.
        const auto& [dayOfFigure, figure] = *next;
        if (dayOfFigure == day)
            result.setFigure (static_cast<int> (i), figure);
        else
            result.values[i] = onOtherDays;
    }
    return result;
}
}

// Copies these values, one for each day of a chart, into the array from which the chart draws a line.
void DayValues::writeTo (CDataArray& array) const
{
    array.values = values;
    array.size = static_cast<int> (values.size());

    // The index of the first day that has a value. -1: there is none.
    array.firstValid = firstValid;
}

// Asks the library for the figures of a security, unless they were asked for already.
void ExtendReader::request (const juce::String& newCode)
{
    if (newCode.isEmpty() || newCode == code)
        return;
    code = newCode;
    clear();
    ask();
}

void CExtend_MTrading::ask()
{
    question.ask ([asked = code.toStdString()] (JsonCallback callback) { dvex::getMarginTrading (asked, std::move (callback)); });
}

// Takes over figures about margin trading, which means buying shares on credit. For each day, they say how much money
// was borrowed to buy a share, less what was paid back (`netBuying`), and how much was still owed (`balance`).
void CExtend_MTrading::answerArrived (const juce::var& answer)
{
    // A record without a date has the day -1, and is left out.
    Published newFigures;
    for (const auto& record : readElements (answer, "data"))
        if (const auto day = readDay (record, "tdDate"); day >= 0)
        {
            // The name of this field is misleading: it says "sell", but holds the purchases.
            newFigures.netBuying[day] = readDouble (record, "netMarginTradingSellAmt");
            newFigures.balance[day] = readDouble (record, "marginTradingBalance");
        }

    // After an empty answer, the former figures stay.
    if (! newFigures.balance.empty())
        published = std::move (newFigures);
    changed.call();
}

// The purchases on credit and the debts on each bar's day. On a day without a record there were none.
CExtend_MTrading::Aligned CExtend_MTrading::align (const Bars& bars) const
{
    return { alignDays (bars, published.netBuying, 0.0), alignDays (bars, published.balance, 0.0) };
}

void CForecast_F10::ask()
{
    question.ask ([asked = code.toStdString()] (JsonCallback callback) { dvex::QZdata_getForecastData (asked, std::move (callback)); });
}

// Reads what a company earned in past years, or forecasts of what it will earn. The answer has a list of each kind,
// and `list` is the name of the wanted one. Each entry names a finished year, and a forecast is for the year after it.
std::vector<CForecast_F10::Report> CForecast_F10::readReports (const juce::var& answer, const char* list)
{
    std::vector<Report> reports;
    for (const auto& entry : readElements (answer, list))
    {
        // The keys are abbreviated Chinese.
        const auto endOfFinishedYear = readDay (entry, "sj"), publicationDay = readDay (entry, "dt");
        const Figures figures { .income = readFigure (entry, "zysr"), .profit = readFigure (entry, "jlr") };

        // readDay() returns -1 if there is no date.
        const bool hasDates = endOfFinishedYear >= 0 && publicationDay >= 0;
        if (hasDates)
            reports.push_back ({ endOfFinishedYear, publicationDay, figures });
    }
    return reports;
}

// By how many percent a figure of a company, such as its profit, has grown. From a loss to a profit or back, there is
// no such number. An unknown figure is `invalidValue`, which is lower than all others.
static double getGrowth (double value, double formerValue)
{
    const bool areKnown = value > invalidValue && formerValue > invalidValue;
    const bool haveSameSign = (value < 0) == (formerValue < 0);
    const bool areComparable = haveSameSign && formerValue != 0.0;
    return areKnown && areComparable ? (value - formerValue) / std::abs (formerValue) * 100.0 : invalidValue;
}

// Takes over what a company is expected to earn, and calculates by how much this is more than in the year before. The
// answer has two lists with Chinese names: "nianbao" are the yearly results so far, and "yuce" are the forecasts.
void CForecast_F10::answerArrived (const juce::var& answer)
{
    // After an empty answer, the former figures stay.
    if (answer.isObject())
    {
        clear();
        const auto results = readReports (answer, "nianbao");
        for (const auto& forecast : readReports (answer, "yuce"))
        {
            // A forecast names the last finished year, and is about the year after it.
            const auto yearBefore = findFigures (results, forecast.endOfFinishedYear);

            // The chart shows a forecast at the day on which it was published.
            const auto day = forecast.publicationDay;
            forecasts.income[day] = forecast.figures.income;
            forecasts.profit[day] = forecast.figures.profit;
            growth.income[day] = getGrowth (forecast.figures.income, yearBefore.income);
            growth.profit[day] = getGrowth (forecast.figures.profit, yearBefore.profit);
        }
    }
    changed.call();
}

// A company's results of a year, as last published.
CForecast_F10::Figures CForecast_F10::findFigures (const std::vector<Report>& newestFirst, int64_t endOfYear)
{
    const auto found = std::ranges::find (newestFirst, endOfYear, &Report::endOfFinishedYear);
    return found != newestFirst.end() ? found->figures : Figures();
}

// Puts income and profit on the bars of their days. All other bars have no value.
CForecast_F10::Aligned CForecast_F10::alignPublished (const Bars& bars, const Published& published)
{
    return { alignDays (bars, published.income, invalidValue), alignDays (bars, published.profit, invalidValue) };
}

CForecast_F10::Aligned CForecast_F10::align (const Bars& bars) const       { return alignPublished (bars, forecasts); }
CForecast_F10::Aligned CForecast_F10::alignGrowth (const Bars& bars) const { return alignPublished (bars, growth); }

// Gets the data for the indicator 轮动乾坤, which shows what kinds of buyers a share had on each day.
// Whenever the server may have new results, the newest day is asked for again.
CExtend_LDQK::CExtend_LDQK()
{
    // The server tells of new results, but doesn't send them. "zijin_bs" stands for those about buyers.
    newResults = rotationFeed().subscribe ([this] (const std::string& json, const std::string&)
    {
        const bool isAboutBuyers = parsePush (json).path.contains ("zijin_bs");
        if (isAboutBuyers)
            newestDay.askAgain();
    });

    // While the connection was interrupted, such a message may have been missed.
    resumptions = rotationFeed().resumed.subscribe ([this] { newestDay.askAgain(); });
}

// The library has the results of past days and those of the newest day apart.
void CExtend_LDQK::ask()
{
    question.ask ([asked = code.toStdString()] (JsonCallback callback) { fundRotation::getHistoryResult (asked, std::move (callback)); });
    newestDay.ask ([asked = code.toStdString()] (JsonCallback callback) { fundRotation::getNewestResult (asked, std::move (callback)); });
}

// Notes which kinds of buyers, such as funds or the company's own executives, bought a share on a day. Each kind is a
// bit of the number "flag".
static void readBuyers (const juce::var& record, FiguresByDay& buyersByDay)
{
    // A record without a date has the day -1, and is left out.
    const auto day = readDay (record, "dt");
    if (day >= 0)
        buyersByDay[day] = readInt (record, "flag");
}

void CExtend_LDQK::answerArrived (const juce::var& history)
{
    pastBuyers.clear();
    for (const auto& record : readElements (history, "data"))
        readBuyers (record, pastBuyers);
    changed.call();
}

void CExtend_LDQK::newestDayArrived (const juce::var& answer)
{
    readBuyers (readNested (answer, "data"), newestBuyers);
    changed.call();
}

// Tells which kinds of investors bought a share on each day of a chart. A day's value is a
// number in which each bit stands for one kind.
DayValues CExtend_LDQK::align (const Bars& bars) const
{
    // Past days and the newest day come in separate answers. If both have the same day, the newest result counts.
    auto buyersByDay = pastBuyers;
    for (const auto& [day, buyers] : newestBuyers)
        buyersByDay[day] = buyers;

    // On a day without a record, no such investors bought.
    constexpr double noBuyers = 0.0;
    return alignDays (bars, buyersByDay, noBuyers);
}

// Asks for the price-earnings ratios of a share on past days: its price, divided by what the company earns per share.
// Also asks for the usual ratios in the company's industry, and follows how the prices of the industry change today.
void CExtend_Valuation::ask()
{
    // Only A shares, the usual kind of shares in China, have such ratios.
    if (! findSecurity (code).checkType (aShare))
        return;

    // The indicators look back three years at most, which are some 720 days of trading.
    constexpr int numDays = 800;

    // Ask for the ratios of the share. `question` sends this request, again if it fails, and receives the answer.
    const auto share = code.toStdString();
    question.ask ([share] (JsonCallback callback) { dvex::QZdata_getPE (share, numDays, std::move (callback)); });

    // Find the industry of the share.
    const auto industry = dvex::QZdata_getIndustryBlockWithObj (share);
    industryName = juce::String (industry.name);

    // Ask for the ratios of the industry. The request needs its short code, which an unknown industry doesn't have.
    const auto shortCode = findSecurity (juce::String (industry.code)).shortCode;
    if (shortCode.empty())
        return;
    industryQuestion.ask ([shortCode] (JsonCallback callback) { dvex::QZdata_getMedianPE (shortCode, numDays, std::move (callback)); });

    // Follow how much the industry's prices change today. Until its ratio of today is published, the ratio is estimated
    // from this change.
    industryQuote = std::make_unique<LiveObject<IFullQuoteStock>> (industry.code, [this] (const auto& message)
    {
        industryChangeToday = IFullQuoteStock::to_dyna (message).changePercent / 100.0;
    });
}

void CExtend_Valuation::clear()
{
    question.cancel();
    industryQuestion.cancel();
    industryQuote = nullptr;
    industryChangeToday = 0;
    industryName.clear();
    shareRatios.clear();
    industryRatios.clear();
}

// Takes over the price-earnings ratios of a share or of its industry, one for each day. Such a ratio is the price of a
// share, divided by what the company earns for each share in a year. It tells how dear the share is.
void CExtend_Valuation::ratiosArrived (FiguresByDay& ratios, const juce::var& answer, const char* nameOfRatio)
{
    // A record without a date has the day -1, and is left out.
    FiguresByDay newRatios;
    for (const auto& record : readElements (answer, "data"))
        if (const auto day = readDay (record, "tdDate"); day >= 0)
            newRatios[day] = readFigure (record, nameOfRatio);

    // After an empty answer, the former ratios stay.
    if (! newRatios.empty())
        ratios = std::move (newRatios);
    changed.call();
}

struct DayRatio { int64_t day; double ratio; };

// Whether the chart has no bar for a day because the share wasn't traded.
static bool isDayWithoutTrade (int64_t day, const Bars& bars)
{
    const bool isBeforeChart = day < dayOf (bars.front());
    return ! isBeforeChart && ! std::ranges::binary_search (bars, day, {}, dayOf);
}

// Picks out the published price-earnings ratios of a share, but leaves out days on which it wasn't traded. Such a ratio
// compares the price of a share with the yearly earnings of the company.
static std::vector<DayRatio> ratiosOfTradedDays (const FiguresByDay& published, const Bars& bars)
{
    std::vector<DayRatio> ratios;
    if (bars.empty())
        return ratios;

    // There is a bar for each day on which the share was traded. Days before the first bar count as traded, too.
    for (const auto& [day, ratio] : published)
        if (! isDayWithoutTrade (day, bars))
            ratios.push_back ({ day, ratio });
    return ratios;
}

// The price-earnings ratio after a change of the price, such as 0.1, a rise by ten percent.
static double changeRatio (double ratio, double change) { return ratio > invalidValue ? ratio * (1.0 + change) : invalidValue; }

static double getPriceChange (const v1::HisQuote& bar) { return bar.previousClose > 0 ? (bar.close - bar.previousClose) / bar.previousClose : 0.0; }

// Estimates the price-earnings ratios of a share (its price, divided by the profit) for the newest days, as long as
// they aren't published. The profit counts as unchanged, so the ratio rises and falls like the price.
static void addEstimatedRatios (std::vector<DayRatio>& ratios, const Bars& bars)
{
    // Each bar holds the prices of one day. Begin with the first day after the last published ratio.
    auto [lastPublishedDay, ratio] = ratios.back();
    const auto firstUnpublished = std::ranges::upper_bound (bars, lastPublishedDay, {}, dayOf);
    for (auto bar = firstUnpublished; bar != bars.end(); ++bar)
    {
        ratio = changeRatio (ratio, getPriceChange (*bar));
        ratios.push_back ({ dayOf (*bar), ratio });
    }
}

// The ratio of a day, or of the last day before it that has one.
static double latestRatio (const FiguresByDay& published, int64_t day)
{
    const auto firstLater = published.upper_bound (day);
    return firstLater != published.begin() ? std::prev (firstLater)->second : invalidValue;
}

// Finds the price-earnings ratio that was usual in an industry on each of these days. Such a ratio compares the
// price of a share with the yearly earnings of the company.
static std::vector<double> findIndustryRatiosOnSameDays (const FiguresByDay& published, std::span<const DayRatio> days)
{
    // If no ratio was published for a day, the last one before it counts.
    std::vector<double> ratios;
    if (! published.empty())
        for (const auto& entry : days)
            ratios.push_back (latestRatio (published, entry.day));
    return ratios;
}

// Returns the price-earnings ratios of a share (its price, divided by what the company earns per share), and those of
// its industry, for the newest `dayCount` days of trading. If today's ratios aren't published yet, they are estimated.
CExtend_Valuation::Series CExtend_Valuation::align (const Bars& bars) const
{
    auto ratios = ratiosOfTradedDays (shareRatios, bars);
    if (ratios.empty())
        return {};

    // Estimate the share's missing ratios from its prices, also that of today.
    addEstimatedRatios (ratios, bars);

    // Take the newest ratios of the share, and those of the industry on the same days.
    Series result;
    const auto numRatios = std::min (ratios.size(), (size_t) dayCount);
    const auto newestRatios = std::span (ratios).last (numRatios);
    for (const auto& entry : newestRatios)
        result.share.push_back (entry.ratio);
    result.industry = findIndustryRatiosOnSameDays (industryRatios, newestRatios);

    // Today's ratios of the share and the industry are published together. Until then, findIndustryRatiosOnSameDays()
    // repeats the industry's last ratio for today. Change this copy by as many percent as the industry's prices today.
    const bool isTodayPublished = shareRatios.contains (dayOf (bars.back()));
    if (! isTodayPublished && ! result.industry.empty())
        result.industry.back() = changeRatio (result.industry.back(), industryChangeToday);
    return result;
}

// Finds which price-earnings ratio is low for a share, and which is usual. This ratio is the price, divided by the
// profit. So the user can see whether the share is cheap or dear now, compared with its own past.
CExtend_Valuation::Levels CExtend_Valuation::findLevels (std::vector<double> ratios)
{
    // A ratio below 0 means a loss, and doesn't count.
    std::erase_if (ratios, [] (double ratio) { return ratio <= 0; });
    std::sort (ratios.begin(), ratios.end());
    Levels levels;
    if (! ratios.empty())
        levels.low = ratios.front();

    // The usual ratio is the one in the middle of the sorted list. Two ratios have their mean there, and a single one
    // has no middle.
    if (ratios.size() == 2)
        levels.middle = (ratios[0] + ratios[1]) / 2.0;
    else if (ratios.size() > 2)
        levels.middle = ratios[ratios.size() / 2];
    return levels;
}

// Asks how many shares of a company are held by northbound investors, who buy them from Hong Kong. They can only buy
// the shares on a certain list, the Stock Connect, whose Chinese name is LuGuTong.
void CExtend_Northbound::ask()
{
    // For other securities, there is nothing to ask. An answer about the former one may be on its way, and is ignored.
    const bool isOnList = findSecurity (code).checkLuGuTong (stockConnect);
    if (! isOnList)
        return question.cancel();
    question.ask ([askedCode = code.toStdString()] (JsonCallback callback) { dvex::getNorthboundHoldings (askedCode, std::move (callback)); });
}

// Reads from an answer of the exchange how many shares of a company were held by investors from Hong Kong, day by day.
void CExtend_Northbound::answerArrived (const juce::var& answer)
{
    FiguresByDay newHoldings;
    for (const auto& entry : readElements (readNested (answer, "data"), "holdings"))
    {
        const auto day = getBeijingDayNumber (readInt64 (entry, "unix_time"));
        newHoldings[day] = readFigure (entry, "holding_vol");
    }

    // After an empty answer, the former numbers stay.
    if (! newHoldings.empty())
        holdings = std::move (newHoldings);

    // The chart wants to know of an empty answer, too: it may have to say that there are no numbers.
    changed.call();
}

// Finds how many shares of a company northbound investors, who buy from Hong Kong, held on each day in the chart. Each
// of the `bars` stands for a day. If a day has no record, they held as many as on the day before.
DayValues CExtend_Northbound::align (const Bars& bars) const
{
    // Mark days without a record by NaN ("not a number"), except those after the last record: they stay unknown.
    constexpr double noRecord = std::numeric_limits<double>::quiet_NaN();
    auto held = alignDays (bars, holdings, noRecord);

    // The marked days take over the number of the day before. Before the first record, the number is unknown.
    for (size_t day = 0; day < held.values.size(); ++day)
        if (std::isnan (held.values[day]))
            held.values[day] = day > 0 ? held.values[day - 1] : invalidValue;
    return held;
}

// Several indicators of a chart need the same figures, so they share the reader that loads them. It is created for the
// first indicator, and deleted with the last one: `remembered` finds it again, but doesn't keep it alive.
template <typename Reader> static std::shared_ptr<Reader> getOrCreate (std::weak_ptr<Reader>& remembered)
{
    auto reader = remembered.lock();
    if (reader == nullptr)
        remembered = reader = std::make_shared<Reader>();
    return reader;
}

std::shared_ptr<CForecast_F10> CK_Data::getForecastData()         { return getOrCreate (forecast); }
std::shared_ptr<CExtend_MTrading> CK_Data::getMarginTradingData() { return getOrCreate (marginTrading); }
