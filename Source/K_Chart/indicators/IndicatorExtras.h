// The indicators that need more than bars. Their formulas say how the figures are drawn; where these come from, and how they
// get into the outputs, stands here.
#pragma once

#include <memory>

#include "K_Chart/series/ExtendData.h"
#include "formula/FormulaRunner.h"

class CK_Data;

class IndicatorExtras
{
public:
    IndicatorExtras (std::shared_ptr<ExtendReader> source, std::function<void()> onChanged);
    virtual ~IndicatorExtras() = default;

    void request (const juce::String& code) { reader->request (code); }
    void reload()                           { reader->reload(); }
    bool isAnswered() const                 { return reader->isAnswered(); }

    virtual void setValuationDays (int /*days*/) {}                  // how many days valuations look back
    virtual juce::String getIndustryName() const { return {}; }      // takes the place of "INDUST" in the names of lines

    virtual void writeIntoBars (Bars&) const {}                      // before the formula runs
    virtual ExtraSeries getSeries (const Bars&) const { return {}; } // for the formula's run
    virtual bool writeIntoOutputs (CResults& outputs, const Bars& bars) const = 0;       // after the formula has run; false: no bar got a value

private:
    std::shared_ptr<ExtendReader> reader;
    CallbackHandle changes;
};

// Null for an indicator that needs none of them.
std::unique_ptr<IndicatorExtras> makeIndicatorExtras (const std::string& indicator, CK_Data& bars, std::function<void()> onChanged);
