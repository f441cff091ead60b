// Figures that are published for each day, such as valuations. An indicator's formula can't compute them from bars, but says how they are drawn.
#pragma once

#include <memory>

#include "K_Chart/series/ExtendData.h"
#include "formula/FormulaRunner.h"

class CK_Data;

class PublishedFigures
{
public:
    PublishedFigures (std::shared_ptr<ExtendReader> source, std::function<void()> onChanged);
    virtual ~PublishedFigures() = default;

    void request (const juce::String& code) { reader->request (code); }
    void reload()                           { reader->reload(); }
    bool isLoaded() const                   { return reader->isAnswered(); }

    virtual void setValuationDays (int /*days*/) {}                  // how many days valuations look back
    virtual juce::String getIndustryName() const { return {}; }      // takes the place of "INDUST" in the names of lines

    virtual void writeIntoBars (Bars&) const {}                      // before the formula runs
    virtual ExtraSeries getSeries (const Bars&) const { return {}; } // for the formula's run
    virtual bool updateOutputs (CResults& outputs, const Bars& bars) const = 0;       // after the formula has run; false: no bar got a value

protected:
    const std::shared_ptr<ExtendReader> reader;

private:
    CallbackHandle changes;
};

// The arguments that STICKLINE (condition, price, other price) and DRAWICON (condition, price, icon) keep as series.
enum { conditionArgument = 0, priceArgument = 1, otherPriceArgument = 2, iconArgument = 2 };

std::vector<FormulaDraw*> findDrawings (const CResults& outputs);    // such as sticks and icons

std::unique_ptr<PublishedFigures> makePublishedFigures (const std::string& indicator, CK_Data& bars, std::function<void()> onChanged);
