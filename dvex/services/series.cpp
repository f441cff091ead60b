// Valuation, northbound holdings, margin trading and forecasts of one security.
#include <dvex/series.h>

#include "market/ShareFigures.h"
#include "services/Service.h"

using service::dataAnswer, service::ForLog, service::Library, service::newestFirst;

// The ratio of price to profit of a share on each of the latest `count` days.
void dvex::QZdata_getPE (const std::string& code, int count, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getPE", ForLog { code, std::to_string (count) }, std::move (callback), [=] (Library& library)
    {
        return dataAnswer (newestFirst (library.exchange.figures().priceEarnings (code, count), [] (const market::DayFigure& entry)
                                        { return json::Object { { "tdDate", market::dateText (entry.day) }, { "ttmpe", entry.value } }; }));
    });
}

// The median ratio of price to profit in an industry on each of the latest `count` days.
void dvex::QZdata_getMedianPE (const std::string& blockShortCode, int count, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getMedianPE", ForLog { blockShortCode, std::to_string (count) }, std::move (callback), [=] (Library& library)
    {
        const auto write = [] (const market::DayFigure& median)
                           { return json::Object { { "tdDate", market::dateText (median.day) }, { "medianTtmpe", median.value } }; };
        for (const auto* industry : library.exchange.sectorsOfType (v1::eBlockType::industry))
        {
            const auto* info = library.exchange.find (industry->code);
            if (info != nullptr && info->shortCode == blockShortCode)
                return dataAnswer (newestFirst (library.exchange.figures().medianPriceEarnings (industry->code, count), write));
        }
        return dataAnswer (json::Array());               // There is no industry with this code.
    });
}

// How many shares of a company northbound investors, who trade from Hong Kong, held on each day.
void dvex::QZdata_getHodingVol (const std::string& code, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getHodingVol", ForLog { code }, std::move (callback), [=] (Library& library)
    {
        const auto write = [] (const market::DayHolding& entry)
        {
            return json::Object { { "unix_time", entry.day }, { "holding_vol", entry.shares }, { "holding_ratio", entry.percent } };
        };
        return dataAnswer (json::Object { { "holdings", newestFirst (library.exchange.figures().northbound (code), write) } });
    });
}

// Margin trading: what was bought on credit on each day, and the debt that was left.
void dvex::QZdata_getMTSSWithStock (const std::string& code, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getMTSSWithStock", ForLog { code }, std::move (callback), [=] (Library& library)
    {
        // The field netMarginTradingSellAmt has a misleading name: it holds the net buying.
        return dataAnswer (newestFirst (library.exchange.figures().marginTrading (code), [] (const market::DayMargin& entry)
        {
            return json::Object { { "tdDate", market::dateText (entry.day) }, { "netMarginTradingSellAmt", entry.netBuying },
                                  { "marginTradingBalance", entry.balance } };
        }));
    });
}

// A company's profit (jlr) and income (zysr) of each year: the published results (nianbao) and the forecasts (yuce).
void dvex::QZdata_getForecastData (const std::string& code, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getForecastData", ForLog { code }, std::move (callback), [=] (Library& library)
    {
        const auto write = [] (const market::YearFigures& entry)
        {
            return json::Object { { "sj", market::dateText (entry.lastDay) }, { "jlr", entry.profit }, { "zysr", entry.income },
                                  { "dt", market::dateText (entry.published) } };
        };
        const auto& figures = library.exchange.figures();
        return json::Object { { "nianbao", newestFirst (figures.yearlyResults (code), write) },
                              { "yuce", newestFirst (figures.forecasts (code), write) } }.text();
    });
}
