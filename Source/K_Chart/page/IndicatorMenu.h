// What the chart's menus offer for the indicators of one pane: notes, parameters, source, and others in its place.
#pragma once

#include "K_Chart/page/IndicatorChooser.h"
#include "QZ_Common/PopupMenu.h"

class IndicatorMenu final
{
public:
    IndicatorMenu (CK_MainBlock& mainPane, ChartIndicators& shown, IndicatorChooser& indicatorChooser)
        : pricePane (mainPane), indicators (shown), chooser (indicatorChooser) {}

    void setPane (int clicked) { pane = clicked; }       // whose indicators are meant
    bool isLineSelected() const;                         // the user clicked the line of an indicator there

    void addActions (PopupMenu& menu) const;
    void addSubMenus (PopupMenu& menu);                  // the actions and the other indicators
    void choose (int id);

    void editParameters (const juce::StringArray& names);

private:
    juce::String getShownIndicator() const;
    void actionChosen (int action);
    void setCommon (CFormula& formula, bool isCommon);

    CK_MainBlock& pricePane;
    ChartIndicators& indicators;
    IndicatorChooser& chooser;
    int pane = ChartIndicators::candles;
    juce::StringArray choices;                           // other indicators that the latest menu offered

    JUCE_DECLARE_WEAK_REFERENCEABLE (IndicatorMenu)
};
