// What the grid of figures says: each of its labels with the value of the quote, its number form and what its colour stands for.
#pragma once

#include "stock/StockInfoData.h"
#include "widgets/SkinColourIds.h"

struct StockFigure
{
    juce::String text {};                                // empty: no such label
    int colour = skin::window::flat;
};

StockFigure getStockFigure (const juce::String& label, const v1::Dyna& quote, const v1::ObjInfo& security, bool hasFiguresOfToday);

int getPriceDecimals (const v1::ObjInfo& security);
int getSharesPerLot (const v1::ObjInfo& security);       // a lot (手) is the unit of trade, mostly 100 shares

int getColourOfChange (double change, int colourOfNoChange = skin::window::flat);
juce::String getTextForMissingValue();                   // in place of a value that isn't there
