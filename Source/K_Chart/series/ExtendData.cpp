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

// Copies the values, one for each bar, into the array from which a line or a drawing is painted.
void DayValues::writeTo (CDataArray& array) const
{
    array.values = values;
    array.size = static_cast<int> (values.size());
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

// Reads the purchases on credit, which the library calls "...SellAmt", and the debts. After an empty answer, the former figures stay.
void CExtend_MTrading::answerArrived (const juce::var& answer)
{
    Published newFigures;
    for (const auto& entry : readElements (answer, "data"))
        if (const auto day = readDay (entry, "tdDate"); day >= 0)
        {
            newFigures.netBuying[day] = readDouble (entry, "netMarginTradingSellAmt");
            newFigures.balance[day] = readDouble (entry, "marginTradingBalance");
        }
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

// By how many percent a figure grows. There is no such number between a profit and a loss.
static double getGrowth (double value, double formerValue)
{
    const bool areKnown = value > invalidValue && formerValue > invalidValue && formerValue != 0.0;
    const bool haveSameSign = (value < 0) == (formerValue < 0);
    return areKnown && haveSameSign ? (value - formerValue) / std::abs (formerValue) * 100.0 : invalidValue;
}

// Reads the yearly results of a company and the forecasts for it, and compares each forecast with the results of the year before.
void CForecast_F10::answerArrived (const juce::var& answer)
{
    if (answer.isObject())
    {
        clear();
        const auto results = readReports (answer, "nianbao");
        for (const auto& forecast : readReports (answer, "yuce"))
        {
            const auto yearBefore = findFigures (results, forecast.endOfFinishedYear);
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

// The indicator 轮动乾坤 shows which kinds of buyers a share had on each day. The server tells when there are new results.
CExtend_LDQK::CExtend_LDQK()
{
    newResults = rotationFeed().subscribe ([this] (const std::string& json, const std::string&)
    {
        const bool isAboutBuyers = parsePush (json).path.contains ("zijin_bs");
        if (isAboutBuyers)
            newestDay.askAgain();
    });
    // While the connection was interrupted, the server may have told of new results.
    resumptions = rotationFeed().resumed.subscribe ([this] { newestDay.askAgain(); });
}

// The library has the results of past days and those of the newest day apart.
void CExtend_LDQK::ask()
{
    question.ask ([asked = code.toStdString()] (JsonCallback callback) { fundRotation::getHistoryResult (asked, std::move (callback)); });
    newestDay.ask ([asked = code.toStdString()] (JsonCallback callback) { fundRotation::getNewestResult (asked, std::move (callback)); });
}

// Reads which kinds of buyers a share had on a day. The server tells them as the bits of a number. A record without a date is left out.
static void readBuyers (const juce::var& record, FiguresByDay& buyersByDay)
{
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

// The kinds of buyers that a share had on each bar's day. Each bit of a value stands for one kind.
DayValues CExtend_LDQK::align (const Bars& bars) const
{
    auto buyersByDay = pastBuyers;
    for (const auto& [day, buyers] : newestBuyers)
        buyersByDay[day] = buyers;
    return alignDays (bars, buyersByDay, 0.0);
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

// Reads a share's or an industry's ratio of price to earnings for each day. After an empty answer, the former ratios stay.
void CExtend_Valuation::ratiosArrived (FiguresByDay& ratios, const juce::var& answer, const char* nameOfRatio)
{
    FiguresByDay newRatios;
    for (const auto& entry : readElements (answer, "data"))
        if (const auto day = readDay (entry, "tdDate"); day >= 0)
            newRatios[day] = readFigure (entry, nameOfRatio);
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

// The published price-earnings ratios of a share, without those of days on which it wasn't traded.
static std::vector<DayRatio> ratiosOfTradedDays (const FiguresByDay& published, const Bars& bars)
{
    std::vector<DayRatio> ratios;
    if (bars.empty())
        return ratios;
    for (const auto& [day, ratio] : published)
        if (! isDayWithoutTrade (day, bars))
            ratios.push_back ({ day, ratio });
    return ratios;
}

// The price-earnings ratio after a change of the price, such as 0.1, a rise by ten percent.
static double changeRatio (double ratio, double change) { return ratio > invalidValue ? ratio * (1.0 + change) : invalidValue; }

static double getPriceChange (const v1::HisQuote& bar) { return bar.previousClose > 0 ? (bar.close - bar.previousClose) / bar.previousClose : 0.0; }

// Adds estimated price-earnings ratios for the newest days, whose ratios aren't published yet. They change as much as the price of the share.
static void addEstimatedRatios (std::vector<DayRatio>& ratios, const Bars& bars)
{
    auto [lastPublishedDay, ratio] = ratios.back();
    for (auto bar = std::ranges::upper_bound (bars, lastPublishedDay, {}, dayOf); bar != bars.end(); ++bar)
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

// The price-earnings ratios that were usual in an industry on these days.
static std::vector<double> findIndustryRatiosOnSameDays (const FiguresByDay& published, std::span<const DayRatio> days)
{
    std::vector<double> ratios;
    if (! published.empty())
        for (const auto& entry : days)
            ratios.push_back (latestRatio (published, entry.day));
    return ratios;
}

static std::vector<double> withoutDays (std::span<const DayRatio> days)
{
    std::vector<double> ratios;
    for (const auto& entry : days)
        ratios.push_back (entry.ratio);
    return ratios;
}

// Before an industry's ratio of today is published, the last one in the list is still that of an earlier day.
// This changes it by as many percent as the industry's prices have changed today.
static void estimateToday (std::vector<double>& industryRatios, double priceChangeToday)
{
    if (! industryRatios.empty())
        industryRatios.back() = changeRatio (industryRatios.back(), priceChangeToday);
}

// Returns the price-earnings ratios of a share (its price, divided by what the company earns per share), and those of
// its industry, for the newest `dayCount` days of trading. If today's ratios aren't published yet, they are estimated.
CExtend_Valuation::Series CExtend_Valuation::align (const Bars& bars) const
{
    auto ratios = ratiosOfTradedDays (shareRatios, bars);
    if (ratios.empty())
        return {};

    // Estimate the share's ratios of the newest days from its price, if these ratios aren't published yet.
    addEstimatedRatios (ratios, bars);

    // For a day without a published ratio, the industry gets the last ratio published before.
    const auto newestRatios = std::span (ratios).last (std::min (ratios.size(), (size_t) dayCount));
    Series result { .share = withoutDays (newestRatios), .industry = findIndustryRatiosOnSameDays (industryRatios, newestRatios) };

    // If the share has no published ratio of today, the industry's ratio of today is estimated, too: the ratio changes
    // by as many percent as the prices of the industry have changed today.
    const bool isShareRatioOfTodayPublished = shareRatios.contains (dayOf (bars.back()));
    if (! isShareRatioOfTodayPublished)
        estimateToday (result.industry, industryChangeToday);
    return result;
}

// The lowest and the middle of the ratios above 0. The middle of two ratios is their mean, and a single ratio has no middle.
CExtend_Valuation::Levels CExtend_Valuation::findLevels (std::vector<double> ratios)
{
    std::erase_if (ratios, [] (double ratio) { return ratio <= 0; });
    std::sort (ratios.begin(), ratios.end());
    Levels levels;
    if (! ratios.empty())
        levels.low = ratios.front();
    if (ratios.size() == 2)
        levels.middle = (ratios[0] + ratios[1]) / 2.0;
    else if (ratios.size() > 2)
        levels.middle = ratios[ratios.size() / 2];
    return levels;
}

// Asks how many of the shares are held by northbound investors, who buy them from Hong Kong. They can only buy shares of the Stock Connect.
void CExtend_Northbound::ask()
{
    if (findSecurity (code).checkLuGuTong (stockConnect))
        question.ask ([asked = code.toStdString()] (JsonCallback callback) { dvex::getNorthboundHoldings (asked, std::move (callback)); });
    else
        question.cancel();
}

// Reads the number of shares held on each day. After an empty answer, the former numbers stay.
void CExtend_Northbound::answerArrived (const juce::var& answer)
{
    FiguresByDay newHoldings;
    for (const auto& entry : readElements (readNested (answer, "data"), "holdings"))
        newHoldings[getBeijingDayNumber (readInt64 (entry, "unix_time"))] = readFigure (entry, "holding_vol");
    if (! newHoldings.empty())
        holdings = std::move (newHoldings);
    changed.call();
}

// How many shares investors from Hong Kong held on each bar's day. If a day has no record, they held as many as on the day before.
DayValues CExtend_Northbound::align (const Bars& bars) const
{
    constexpr double noRecord = std::numeric_limits<double>::quiet_NaN();
    auto held = alignDays (bars, holdings, noRecord);
    for (size_t i = 0; i < held.values.size(); ++i)
        if (std::isnan (held.values[i]))
            held.values[i] = i > 0 ? held.values[i - 1] : invalidValue;
    return held;
}

// Several indicators of a chart share the reader of their figures. It is created for the first of them, and deleted with the last.
template <typename Reader> static std::shared_ptr<Reader> getOrCreate (std::weak_ptr<Reader>& held)
{
    auto reader = held.lock();
    if (reader == nullptr)
        held = reader = std::make_shared<Reader>();
    return reader;
}

std::shared_ptr<CForecast_F10> CK_Data::getForecastData()         { return getOrCreate (forecast); }
std::shared_ptr<CExtend_MTrading> CK_Data::getMarginTradingData() { return getOrCreate (marginTrading); }
