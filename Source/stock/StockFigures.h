// What the grid of figures says: each of its labels with the value of the quote, its number form and what its colour stands for.
#pragma once

#include "stock/StockInfoData.h"
#include "widgets/SkinColourIds.h"

enum class FigureTone { flat, rise, fall, amount };

struct StockFigure
{
    juce::String text {};                                // empty: no such label
    FigureTone tone = FigureTone::flat;
};

StockFigure getStockFigure (const juce::String& label, const v1::Dyna& quote, const v1::ObjInfo& security, bool isBlank);

int getColourOfChange (double change, int colourOfNoChange = skin::window::flat);
juce::String getTextForMissingValue();                   // in place of a value that isn't there
