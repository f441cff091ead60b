// Valuation, northbound holdings, margin trading and forecasts of one security.
#include <dvex/series.h>

#include "market/ShareFigures.h"
#include "services/Service.h"

using service::dataAnswer, service::ForLog, service::Library, service::newestFirst;

// The price-earnings ratio tells how many times the yearly profit of a company one pays for its shares. This answers
// with the ratio of a share on each of the latest `count` days, the newest first.
void dvex::QZdata_getPE (const std::string& code, int count, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getPE", ForLog { code, std::to_string (count) }, std::move (callback), [=] (Library& library)
    {
        // "ttmpe" is the ratio to the profit of the last twelve months.
        const auto makeRecord = [] (const market::DayFigure& ratio)
        {
            return json::Object { { "tdDate", market::dateText (ratio.day) }, { "ttmpe", ratio.value } };
        };
        return dataAnswer (newestFirst (library.exchange.figures().priceEarnings (code, count), makeRecord));
    });
}

// The price-earnings ratio tells how many times the yearly profit of a company one pays for its shares. This answers
// with the median ratio of an industry on each of the latest `count` days, the newest first.
void dvex::QZdata_getMedianPE (const std::string& blockShortCode, int count, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getMedianPE", ForLog { blockShortCode, std::to_string (count) }, std::move (callback), [=] (Library& library)
    {
        const auto makeRecord = [] (const market::DayFigure& median)
        {
            return json::Object { { "tdDate", market::dateText (median.day) }, { "medianTtmpe", median.value } };
        };

        // The request names the industry by its short code, but the exchange wants the full one.
        for (const auto* industry : library.exchange.sectorsOfType (v1::eBlockType::industry))
        {
            const auto* info = library.exchange.find (industry->code);
            if (info != nullptr && info->shortCode == blockShortCode)
                return dataAnswer (newestFirst (library.exchange.figures().medianPriceEarnings (industry->code, count), makeRecord));
        }

        // There is no industry with this code.
        return dataAnswer (json::Array());
    });
}

// Answers with how many shares of a company foreign investors held on each day, the newest day first. Their trade is
// called "northbound", as it comes from Hong Kong.
void dvex::QZdata_getHodingVol (const std::string& code, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getHodingVol", ForLog { code }, std::move (callback), [=] (Library& library)
    {
        // The ratio is their part of the shares that can be traded, in percent.
        const auto makeRecord = [] (const market::DayHolding& entry)
        {
            return json::Object { { "unix_time", entry.day }, { "holding_vol", entry.shares }, { "holding_ratio", entry.percent } };
        };
        return dataAnswer (json::Object { { "holdings", newestFirst (library.exchange.figures().northbound (code), makeRecord) } });
    });
}

// In margin trading, investors buy shares with borrowed money. This answers with how much more they borrowed for a
// share than they paid back on each day (the net buying), and with how much they still owed then (the balance).
void dvex::QZdata_getMTSSWithStock (const std::string& code, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getMTSSWithStock", ForLog { code }, std::move (callback), [=] (Library& library)
    {
        // The field netMarginTradingSellAmt has a misleading name: it holds the net buying.
        const auto makeRecord = [] (const market::DayMargin& entry)
        {
            return json::Object { { "tdDate", market::dateText (entry.day) }, { "netMarginTradingSellAmt", entry.netBuying },
                                  { "marginTradingBalance", entry.balance } };
        };
        return dataAnswer (newestFirst (library.exchange.figures().marginTrading (code), makeRecord));
    });
}

// Answers with a company's profit and income of each year: the published results (nianbao), and
// what was forecast (yuce).
void dvex::QZdata_getForecastData (const std::string& code, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getForecastData", ForLog { code }, std::move (callback), [=] (Library& library)
    {
        // The keys are abbreviated Chinese: the last day of the year (sj), profit (jlr), income (zysr), day of
        // publication (dt). A forecast names the last day of the year before the one that it is about.
        const auto makeRecord = [] (const market::YearFigures& entry)
        {
            return json::Object { { "sj", market::dateText (entry.lastDay) }, { "jlr", entry.profit }, { "zysr", entry.income },
                                  { "dt", market::dateText (entry.published) } };
        };
        const auto& figures = library.exchange.figures();
        return json::Object { { "nianbao", newestFirst (figures.yearlyResults (code), makeRecord) },
                              { "yuce", newestFirst (figures.forecasts (code), makeRecord) } }.text();
    });
}
