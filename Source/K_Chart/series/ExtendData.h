// What the market data library knows of a security beyond its bars: valuation, northbound holdings, margin trading, forecasts
// and rotation. A reader asks once per security, keeps the answer, and lines it up with the bars of the chart day by day.
#pragma once

#include <map>

#include <dvex/records.h>

#include "QZ_Common/CallbackList.h"
#include "QZ_Common/LibraryQuestion.h"
#include "QZ_Common/LiveObject.h"
#include "formula/Results.h"

class ExtendReader
{
public:
    virtual ~ExtendReader() = default;

    void request (const juce::String& newCode);          // another security: drops what is held and asks
    virtual void reload() { question.askAgain(); }       // after the connection came back or another day began
    bool isAnswered() const { return question.isAnswered(); }

    CallbackList<> changed;                              // after a change of the data held

protected:
    virtual void clear() = 0;
    virtual void ask() = 0;
    virtual void answerArrived (const juce::var& answer) = 0;

    juce::String code;
    LibraryQuestion question { [this] (const juce::var& answer) { answerArrived (answer); } };
};

// One value per bar, from firstValid on. Bars before the first record of the answer have none.
struct DayValues
{
    std::vector<double> values;
    int firstValid = -1;                                 // -1: no bar got a value

    void setFigure (int bar, double figure) { values[(size_t) bar] = figure; firstValid = firstValid < 0 ? bar : firstValid; }
    void writeTo (CDataArray& array) const;
};

using Bars = std::vector<v1::HisQuote>;
using FiguresByDay = std::map<int64_t, double>;          // days since 1970

class CExtend_MTrading final : public ExtendReader       // 融资净买, 融资余额
{
public:
    struct Aligned { DayValues netBuying, balance; };
    Aligned align (const Bars& bars) const;              // a day without trade: 0; after the last one published: none

private:
    struct Published { FiguresByDay netBuying, balance; };
    void clear() override { published = {}; }
    void ask() override;
    void answerArrived (const juce::var& answer) override;

    Published published;
};

class CForecast_F10 final : public ExtendReader          // 预期业绩, 预期同比
{
public:
    struct Aligned { DayValues income, profit; };
    Aligned align (const Bars& bars) const;              // on the days of publication only
    Aligned alignGrowth (const Bars& bars) const;        // in percent of the last finished year; none between a profit and a loss

private:
    struct Figures { double income = invalidValue, profit = invalidValue; };
    struct Report { int64_t endOfFinishedYear, publicationDay; Figures figures; };       // days since 1970

    void clear() override { forecasts = {}; growth = {}; }
    void ask() override;
    void answerArrived (const juce::var& answer) override;
    static std::vector<Report> readReports (const juce::var& answer, const char* list);
    static Figures findFigures (const std::vector<Report>& newestFirst, int64_t endOfYear);
    struct Published { FiguresByDay income, profit; };
    static Aligned alignPublished (const Bars& bars, const Published& published);

    Published forecasts, growth;                         // growth: in percent
};

class CExtend_LDQK final : public ExtendReader           // 轮动乾坤
{
public:
    CExtend_LDQK();

    DayValues align (const Bars& bars) const;            // the kinds of buyers as bits

    void reload() override { question.askAgain(); newestDay.askAgain(); }

private:
    void clear() override { pastBuyers.clear(); newestBuyers.clear(); }
    void ask() override;
    void answerArrived (const juce::var& history) override;
    void newestDayArrived (const juce::var& answer);

    FiguresByDay pastBuyers, newestBuyers;               // kinds of buyers as bits
    LibraryQuestion newestDay { [this] (const juce::var& answer) { newestDayArrived (answer); } };
    CallbackHandle newResults, resumptions;
};

// 估值顶底, 估值方位: the price-earnings ratios of a share and the medians of its industry, to the newest bar.
class CExtend_Valuation final : public ExtendReader
{
public:
    int dayCount = 240;                                  // that the indicators look back

    struct Series { std::vector<double> share, industry; };
    Series align (const Bars& bars) const;               // the newest `dayCount`, ending with the newest bar. Empty: no data
    struct Levels
    {
        double low = invalidValue, middle = invalidValue;
        double getHigh() const { return middle > invalidValue ? 2 * middle - low : invalidValue; }   // as far above the middle as `low` is below it
    };
    static Levels findLevels (std::vector<double> ratios);           // of those above 0
    juce::String getIndustryName() const { return industryName; }

    void reload() override { question.askAgain(); industryQuestion.askAgain(); }

private:
    void clear() override;
    void ask() override;
    void answerArrived (const juce::var& answer) override { ratiosArrived (shareRatios, answer, "ttmpe"); }
    void ratiosArrived (FiguresByDay& ratios, const juce::var& answer, const char* nameOfRatio);

    FiguresByDay shareRatios, industryRatios;
    juce::String industryName;
    double industryChangeToday = 0;                      // of its prices
    std::unique_ptr<LiveObject<IFullQuoteStock>> industryQuote;
    LibraryQuestion industryQuestion { [this] (const juce::var& answer) { ratiosArrived (industryRatios, answer, "medianTtmpe"); } };
};

class CExtend_Northbound final : public ExtendReader     // 北向净买, 北向持股
{
public:
    DayValues align (const Bars& bars) const;            // shares held; days between two records keep the former one

private:
    void clear() override { holdings.clear(); }
    void ask() override;
    void answerArrived (const juce::var& answer) override;

    FiguresByDay holdings;
};
