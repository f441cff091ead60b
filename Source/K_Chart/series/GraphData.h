// Base of everything a chart draws: bars of a security, or lines of an indicator. Views and axes read a series through it and never change it.
#pragma once

#include <dvex/records.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include "K_Chart/series/VisibleRange.h"
#include "QZ_Common/CallbackList.h"
#include "formula/Results.h"

class CGraphBasicData                                    // indices count from the oldest bar
{
public:
    // What `changed` tells its listeners: whether only other bars than before are on show, or the bars themselves are others.
    enum Event { rangeMoved, barsChanged };

    CGraphBasicData() = default;
    virtual ~CGraphBasicData() = default;

    virtual void setCode (const juce::String& code);     // empty: the former code stays
    virtual void setPeriod (int newPeriod) { period = newPeriod; }
    virtual void reset();                                // no range on show; code, period and bar count stay

    juce::String getCode() const { return code; }
    juce::String getName() const { return juce::String (security.name); }
    const v1::ObjInfo& getSecurity() const { return security; }
    int getPeriod() const { return period; }

    virtual int size() const { return shown.last + 1; }
    virtual int getFirstIndex() const { return shown.first; }                    // first bar on show
    virtual int getLastIndex() const { return shown.last; }
    virtual int getBarCount() const { return shown.barCapacity; }
    void setBarCount (int count) { shown.barCapacity = count; }
    virtual int getAnchorOffset() const { return shown.crossHairSlot; }
    virtual bool isShowingNewest() const { return true; }
    virtual bool isShowingOldest() const { return false; }
    virtual bool getSeriesFlag() const { return false; }                         // true: no data

    virtual juce::Range<double> getMaxMin() const { return {}; }                 // of the bars on show; empty: none
    virtual int getDecimal() const { return security.getDecimal(); }
    virtual double getValue (int /*index*/, const juce::String& /*key*/) const { return invalidValue; }

    CallbackList<int> changed;                           // an Event

protected:
    juce::String code;
    v1::ObjInfo security;
    int period = 0;
    BarWindow shown;                                     // the bars on show

    JUCE_DECLARE_NON_COPYABLE (CGraphBasicData)
};
