// A small market for formulas: bars by code and period, and a store of its own.
#pragma once

#include "formula/FormulaRunner.h"
#include "formula/FormulaStore.h"

#include <gtest/gtest.h>

constexpr int64_t firstDay = 1514908800;              // 2018-01-03 00:00 Beijing
constexpr int64_t oneDay = 86400;

inline v1::HisQuote makeBar (int64_t time, double open, double high, double low, double close, int64_t volume)
{
    v1::HisQuote bar;
    bar.time = time;
    bar.open = open;
    bar.high = high;
    bar.low = low;
    bar.close = close;
    bar.volume = volume;
    bar.amount = close * static_cast<double> (volume);
    return bar;
}

// The ten days that most expected values here belong to.
inline std::vector<v1::HisQuote> getTenDays()
{
    constexpr double prices[][5] { { 10.0, 10.3, 9.9, 10.2, 1000 }, { 10.2, 10.6, 10.1, 10.5, 1500 }, { 10.5, 10.8, 10.3, 10.4, 1200 },
        { 10.4, 10.5, 10.0, 10.1, 900 }, { 10.1, 10.7, 10.0, 10.6, 1800 }, { 10.6, 11.1, 10.5, 11.0, 2200 }, { 11.0, 11.3, 10.8, 10.9, 1600 },
        { 10.9, 11.0, 10.5, 10.7, 1300 }, { 10.7, 11.2, 10.6, 11.2, 2000 }, { 11.2, 11.6, 11.1, 11.5, 2500 } };
    std::vector<v1::HisQuote> bars;
    for (const auto& day : prices)
        bars.push_back (makeBar (firstDay + static_cast<int64_t> (bars.size()) * oneDay,
                                 day[0], day[1], day[2], day[3], static_cast<int64_t> (day[4])));
    return bars;
}

// A wandering price, always the same one.
inline std::vector<v1::HisQuote> makeDays (int count, double start = 10)
{
    std::vector<v1::HisQuote> bars;
    double close = start;
    for (int i = 0; i < count; ++i)
    {
        const double open = close, change = std::sin (i * 0.7) * 0.3 + std::cos (i * 0.13) * 0.2;
        close = std::max (open + change, 1.0);
        bars.push_back (makeBar (firstDay + i * oneDay, open, std::max (open, close) + 0.1, std::min (open, close) - 0.1, close, 1000 + i % 7 * 100));
        auto& bar = bars.back();
        bar.superLargeIn = 500 + i % 5;
        bar.superLargeOut = 400 + i % 3;
        bar.largeIn = bar.mediumIn = bar.smallIn = 300 + i % 4;
        bar.largeOut = bar.mediumOut = bar.smallOut = 300;
    }
    return bars;
}

class Market : public CFormulaExecuter
{
public:
    explicit Market (std::vector<v1::HisQuote> bars = getTenDays()) : CFormulaExecuter (&store) { series[{ "SH600000", 5 }] = std::move (bars); }

    std::vector<v1::HisQuote> getBarSeries (const std::string& code, int period) override
    {
        ++requests;
        return series[{ code, period }];
    }
    SecurityRecord getSecurityInfo (const std::string& code) override { return { code, "浦发银行", "SH000001", code == "SZ000001" ? 77.0 : 10000.0 }; }
    ExtraSeries getExtraSeries (const std::string&) override { return extra; }
    double getSystemValue (int type) override { return type * 10; }
    void onResults (const CFormula&, const CResults& newResults) override
    {
        results = newResults;
        ++answers;
    }

    std::shared_ptr<CFormula> compile (const std::string& name, const std::string& source, int type = 0)
    {
        auto formula = makeFormula (type);
        formula->setName (name);
        formula->setSource (source);
        error = formula->checkSource (&store);
        return formula;
    }

    void add (const std::string& name, const std::string& source)
    {
        store.addFormula (compile (name, source));
        EXPECT_EQ (error.code, 0) << name;
    }

    // Gives the error code of compiling or running.
    int evaluate (const std::string& source, int type = 0, int period = 5)
    {
        const auto formula = compile ("TEST", source, type);
        results.clear();
        if (error.isError())
            return error.code;
        run (formula, "SH600000", period);
        return getResultCode();
    }

    const CDataArray& line (size_t index = 0) const { return *results.at (index).line->data; }

    std::map<std::pair<std::string, int>, std::vector<v1::HisQuote>> series;
    ExtraSeries extra;
    CFormulaMgr store { "Formula" };
    CResults results;
    FormulaError error;
    int answers = 0, requests = 0;
};
