#include "K_Chart/series/ExtendData.h"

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
constexpr int64_t secondsPerDay = 86400;
constexpr int stockConnect = 3;                          // what v1::ObjInfo::connect is for its shares

// Days since 1970; -1: no date. Texts are "2024-01-05", perhaps with a time behind it.
int64_t readDay (const juce::var& object, const juce::Identifier& key)
{
    const auto text = readText (object, key).trim();
    const int year = text.substring (0, 4).getIntValue(), month = text.substring (5, 7).getIntValue(), date = text.substring (8, 10).getIntValue();
    if (text.length() < 10 || ! juce::isPositiveAndBelow (month - 1, 12) || ! juce::isPositiveAndBelow (date - 1, 31) || year < 1970)
        return -1;
    return juce::Time (year, month - 1, date, 0, 0, 0, 0, /*useLocalTime*/ false).toMilliseconds() / 1000 / secondsPerDay;
}

// The server writes missing figures as the smallest double, shortened.
double readFigure (const juce::var& object, const juce::Identifier& key)
{
    const double value = readDouble (object, key, invalidValue);
    return std::isfinite (value) && value > -1.797693e308 ? value : invalidValue;
}

// One value for each bar. valueOf gets the record of the bar's day, or null, and whether the bar is later than all records.
template <typename Record, typename Value> DayValues alignDays (const Bars& bars, const std::map<int64_t, Record>& records, Value valueOf)
{
    DayValues result;
    if (bars.empty() || records.empty())
        return result;

    result.values.assign (bars.size(), invalidValue);
    auto record = records.lower_bound (getBeijingDayNumber (bars.front().time));
    for (size_t i = 0; i < bars.size(); ++i)
    {
        const auto barDay = getBeijingDayNumber (bars[i].time);
        while (record != records.end() && record->first < barDay)
            ++record;
        const bool isAfterAllRecords = record == records.end();
        const bool hasRecord = ! isAfterAllRecords && record->first == barDay;
        result.values[i] = valueOf (hasRecord ? &record->second : nullptr, isAfterAllRecords);
        if (hasRecord && result.firstValid < 0)
            result.firstValid = static_cast<int> (i);
    }
    return result;
}
}

// Makes these values, one for each bar, an output line of a formula or an argument of its drawings.
void DayValues::writeTo (CDataArray& array) const
{
    array.values = values;
    array.size = static_cast<int> (values.size());
    array.firstValid = firstValid;
}

//======================================================================================================================
// Asks the library for the figures of a security, unless they were asked for already.
void ExtendReader::request (const juce::String& newCode)
{
    if (newCode.isEmpty() || newCode == code)
        return;
    code = newCode;
    clear();
    ask();
}

//======================================================================================================================
void CExtend_MTrading::ask()
{
    question.ask ([asked = code.toStdString()] (JsonCallback callback) { dvex::getMarginTrading (asked, std::move (callback)); });
}

// The margin trading of each day. The library calls net buying netMarginTradingSellAmt. An empty answer changes nothing.
void CExtend_MTrading::take (const juce::var& answer)
{
    std::map<int64_t, Record> arrived;
    for (const auto& entry : readElements (answer, "data"))
        if (const auto date = readDay (entry, "tdDate"); date >= 0)
            arrived[date] = { readDouble (entry, "netMarginTradingSellAmt"), readDouble (entry, "marginTradingBalance") };
    if (! arrived.empty())
        records = std::move (arrived);
    changed.call();
}

// The margin trading on each bar's day. A day without a record had none. After the last record, figures aren't published yet.
CExtend_MTrading::Aligned CExtend_MTrading::align (const Bars& bars) const
{
    const auto values = [&] (double Record::* field)
    {
        return alignDays (bars, records, [field] (const Record* record, bool isAfterAllRecords)
        {
            if (record != nullptr)
                return record->*field;
            return isAfterAllRecords ? invalidValue : 0.0;
        });
    };
    return { values (&Record::netBuying), values (&Record::balance) };
}

//======================================================================================================================
void CForecast_F10::ask()
{
    question.ask ([asked = code.toStdString()] (JsonCallback callback) { dvex::QZdata_getForecastData (asked, std::move (callback)); });
}

void CForecast_F10::clear()
{
    forecasts.clear();
    yearlyResults.clear();
}

// The answer has the yearly results of a company, and forecasts of the next ones.
void CForecast_F10::take (const juce::var& answer)
{
    if (! answer.isObject())
        return changed.call();

    // The exchange's names are abbreviated Chinese. A year is given by its last day.
    constexpr auto incomeKey = "zysr", profitKey = "jlr", yearKey = "sj", publishedKey = "dt", annualReports = "nianbao", forecastList = "yuce";
    clear();
    const auto forEachRecord = [&] (const char* list, auto store)
    {
        for (const auto& entry : readElements (answer, list))
        {
            const auto year = readDay (entry, yearKey), published = readDay (entry, publishedKey);
            if (year >= 0 && published >= 0)
                store (published, Record { { readFigure (entry, incomeKey), readFigure (entry, profitKey) }, year });
        }
    };
    // The newest report comes first. If a year has two, emplace keeps the newer one.
    forEachRecord (annualReports, [this] (int64_t, const Record& record) { yearlyResults.emplace (record.baseYear, record); });
    forEachRecord (forecastList, [this] (int64_t published, const Record& record) { forecasts[published] = record; });
    changed.call();
}

// Income and profit on the days on which a forecast was published. figuresOf computes them from the forecast.
CForecast_F10::Aligned CForecast_F10::alignFigures (const Bars& bars, const std::function<Figures (const Record&)>& figuresOf) const
{
    const auto values = [&] (double Figures::* figure)
    {
        return alignDays (bars, forecasts, [&] (const Record* record, bool)
        {
            return record != nullptr ? figuresOf (*record).*figure : invalidValue;
        });
    };
    return { values (&Figures::income), values (&Figures::profit) };
}

// The income and profit that are forecast, on the days on which a forecast was published.
CForecast_F10::Aligned CForecast_F10::align (const Bars& bars) const
{
    return alignFigures (bars, [] (const Record& forecast) { return forecast.figures; });
}

// By how many percent income and profit will grow, on the days of a forecast. Between a profit and a loss there is no such number.
CForecast_F10::Aligned CForecast_F10::alignGrowth (const Bars& bars) const
{
    const auto growth = [] (double value, double base)
    {
        const bool areKnown = value > invalidValue && base > invalidValue && base != 0.0;
        const bool haveSameSign = (value < 0) == (base < 0);
        return areKnown && haveSameSign ? (value - base) / std::abs (base) * 100.0 : invalidValue;
    };
    return alignFigures (bars, [&] (const Record& forecast)
    {
        const auto found = yearlyResults.find (forecast.baseYear);
        if (found == yearlyResults.end())
            return Figures();
        const auto& base = found->second.figures;
        return Figures { growth (forecast.figures.income, base.income), growth (forecast.figures.profit, base.profit) };
    });
}

//======================================================================================================================
// 轮动乾坤: which kinds of buyers a share had on each day, as flags. The library has the history and the newest day apart.
CExtend_LDQK::CExtend_LDQK()
    : history ([this] (const juce::var& answer)
      {
          flags.clear();
          for (const auto& entry : readElements (answer, "data"))
              if (const auto date = readDay (entry, "dt"); date >= 0)
                  flags[date] = readInt (entry, "flag");
          changed.call();
      }),
      newest ([this] (const juce::var& answer)
      {
          if (const auto record = readNested (answer, "data"); readDay (record, "dt") >= 0)
              newestFlags[readDay (record, "dt")] = readInt (record, "flag");
          changed.call();
      })
{
    newerFlagsExist = rotationFeed().subscribe ([this] (const std::string& json, const std::string&)
    {
        const bool isAboutFlags = parsePush (json).path.contains ("zijin_bs");
        if (isAboutFlags)
            newest.askAgain();
    });
    resumptions = rotationFeed().resumed.subscribe ([this] { newest.askAgain(); }); // messages may have been lost before
}

CExtend_LDQK::~CExtend_LDQK() = default;

void CExtend_LDQK::ask()
{
    history.ask ([asked = code.toStdString()] (JsonCallback callback) { fundRotation::getHistoryResult (asked, std::move (callback)); });
    newest.ask ([asked = code.toStdString()] (JsonCallback callback) { fundRotation::getNewestResult (asked, std::move (callback)); });
}

void CExtend_LDQK::reload()
{
    history.askAgain();
    newest.askAgain();
}

void CExtend_LDQK::clear()
{
    flags.clear();
    newestFlags.clear();
}

// The kinds of buyers of each bar's day, as flags; 0 without any.
DayValues CExtend_LDQK::align (const Bars& bars) const
{
    auto all = newestFlags;                              // on days that both have, the newest count
    all.insert (flags.begin(), flags.end());
    return alignDays (bars, all, [] (const int* flag, bool) { return flag != nullptr ? *flag : 0.0; });
}

//======================================================================================================================
// Asks for the price-earnings ratios of a share and its industry, and follows the industry's change of today. Only A shares have them.
void CExtend_Valuation::ask()
{
    const auto share = code.toStdString();
    if (! findSecurity (code).checkType (aShare))
        return;
    shareQuestion.ask ([share] (JsonCallback callback) { dvex::QZdata_getPE (share, heldDays, std::move (callback)); });

    const auto industry = dvex::QZdata_getIndustryBlockWithObj (share);
    industryName = juce::String (industry.name);
    const auto block = findSecurity (juce::String (industry.code));
    if (block.shortCode.empty())
        return;
    industryQuestion.ask ([asked = block.shortCode] (JsonCallback callback) { dvex::QZdata_getMedianPE (asked, heldDays, std::move (callback)); });
    industryQuote = std::make_unique<LiveObject<IFullQuoteStock>> (industry.code, [this] (const auto& message)
    {
        industryChange = IFullQuoteStock::to_dyna (message).changePercent / 100.0;
    });
}

void CExtend_Valuation::clear()
{
    shareQuestion.cancel();
    industryQuestion.cancel();
    industryQuote = nullptr;
    industryChange = 0;
    industryName.clear();
    shareRatios.clear();
    industryRatios.clear();
}

void CExtend_Valuation::reload()
{
    shareQuestion.askAgain();
    industryQuestion.askAgain();
}

// The answer has a price-earnings ratio for each day, under the key. An empty answer changes nothing.
void CExtend_Valuation::take (Ratios& ratios, const juce::var& answer, const char* key)
{
    Ratios arrived;
    for (const auto& entry : readElements (answer, "data"))
        if (const auto date = readDay (entry, "tdDate"); date >= 0)
            arrived[date] = readFigure (entry, key);
    if (! arrived.empty())
        ratios = std::move (arrived);
    changed.call();
}

struct DayRatio { int64_t day; double ratio; };

static int64_t dayOf (const v1::HisQuote& bar) { return getBeijingDayNumber (bar.time); }

// Without days of a suspension: they have ratios, but no bars. Before the chart's first bar nobody can tell them apart, so all are taken.
static std::vector<DayRatio> ratiosOfTradedDays (const std::map<int64_t, double>& published, const Bars& bars)
{
    std::vector<DayRatio> ratios;
    if (bars.empty())
        return ratios;
    for (const auto& [day, ratio] : published)
        if (day < dayOf (bars.front()) || std::ranges::binary_search (bars, day, {}, dayOf))
            ratios.push_back ({ day, ratio });
    return ratios;
}

// Ratios are published after the close. On bars after the last published one, the ratio changes as the price does.
static void followPrices (std::vector<DayRatio>& ratios, const Bars& bars)
{
    for (auto bar = std::ranges::upper_bound (bars, ratios.back().day, {}, dayOf); bar != bars.end(); ++bar)
    {
        const double former = ratios.back().ratio;
        const double change = bar->previousClose > 0 ? (bar->close - bar->previousClose) / bar->previousClose : 0.0;
        ratios.push_back ({ dayOf (*bar), former > invalidValue ? former * (1.0 + change) : invalidValue });
    }
}

// The ratio of a day, or of the last day before it that has one.
static double latestRatio (const std::map<int64_t, double>& published, int64_t day)
{
    const auto firstLater = published.upper_bound (day);
    return firstLater != published.begin() ? std::prev (firstLater)->second : invalidValue;
}

// The newest price-earnings ratios of the share, and the medians of its industry on the same days. Both go on to the newest bar.
CExtend_Valuation::Series CExtend_Valuation::align (const Bars& bars) const
{
    auto ratios = ratiosOfTradedDays (shareRatios, bars);
    if (ratios.empty())
        return {};
    const auto lastPublished = ratios.back().day;
    followPrices (ratios, bars);
    const auto newest = ratios.back().day;
    if (const auto surplus = std::ssize (ratios) - days; surplus > 0)
        ratios.erase (ratios.begin(), ratios.begin() + surplus);

    Series result;
    for (const auto& [day, ratio] : ratios)
    {
        result.share.push_back (ratio);
        if (industryRatios.empty())
            continue;
        const double median = latestRatio (industryRatios, day);
        // Today's median isn't published yet: it follows the prices of the industry.
        const bool isOfToday = day == newest && day > lastPublished;
        result.industry.push_back (isOfToday && median > invalidValue ? median * (1.0 + industryChange) : median);
    }
    return result;
}

// The lowest price-earnings ratio, and the one in the middle of all. Shares that make a loss have a negative ratio, which says nothing.
CExtend_Valuation::Levels CExtend_Valuation::findLevels (std::vector<double> ratios)
{
    std::erase_if (ratios, [] (double ratio) { return ratio <= 0; });
    std::sort (ratios.begin(), ratios.end());

    Levels levels;
    if (! ratios.empty())
        levels.low = ratios.front();
    if (ratios.size() == 2)                              // neither is in the middle
        levels.middle = (ratios[0] + ratios[1]) / 2.0;
    else if (ratios.size() > 2)
        levels.middle = ratios[ratios.size() / 2];       // of an even number: the upper one of the two in the middle
    return levels;
}

//======================================================================================================================
void CExtend_Northbound::ask()
{
    if (findSecurity (code).checkLuGuTong (stockConnect))
        question.ask ([asked = code.toStdString()] (JsonCallback callback) { dvex::getNorthboundHoldings (asked, std::move (callback)); });
    else
        question.cancel();
}

void CExtend_Northbound::take (const juce::var& answer)
{
    std::map<int64_t, double> arrived;
    for (const auto& entry : readElements (readNested (answer, "data"), "holdings"))
        arrived[getBeijingDayNumber (readInt64 (entry, "unix_time"))] = readFigure (entry, "holding_vol");
    if (! arrived.empty())
        holdings = std::move (arrived);
    changed.call();
}

// How many shares northbound investors held on each bar's day. Days between two records keep the former one, later days have none yet.
DayValues CExtend_Northbound::align (const Bars& bars) const
{
    double latestHolding = invalidValue;
    return alignDays (bars, holdings, [&latestHolding] (const double* holding, bool isAfterAllRecords)
    {
        if (holding != nullptr)
            latestHolding = *holding;
        else if (isAfterAllRecords)
            latestHolding = invalidValue;
        return latestHolding;
    });
}

//======================================================================================================================
// Several indicators of a chart use the same figures. The first one creates their reader, which ends with the last one.
template <typename Reader> static std::shared_ptr<Reader> getOrCreate (std::weak_ptr<Reader>& held)
{
    auto reader = held.lock();
    if (reader == nullptr)
    {
        reader = std::make_shared<Reader>();
        held = reader;
    }
    return reader;
}

std::shared_ptr<CForecast_F10> CK_Data::getForecastData()         { return getOrCreate (forecast); }
std::shared_ptr<CExtend_MTrading> CK_Data::getMarginTradingData() { return getOrCreate (marginTrading); }
