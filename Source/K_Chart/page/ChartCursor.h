// Where the user looks: the mouse with its labels on the axes, or the cross-hair, which stays on its bar and shows its figures.
#pragma once

#include "K_Chart/indicators/TitleLegend.h"
#include "K_Chart/page/BarInfoWindow.h"
#include "K_Chart/page/ChartIndicators.h"
#include "K_Chart/page/MinuteDialog.h"
#include "K_Chart/pane/CrossHair.h"
#include "K_Chart/pane/TimeAxis.h"

constexpr int newsMarksHeight = 18;                      // of the marks of days with news, at the top of the candles

class ChartCursor final
{
public:
    struct Parts
    {
        CK_MainBlock& pricePane;
        const ChartIndicators& indicators;
        Title_Legend& legend;
        CX_Coordinate& timeAxis;
    };
    ChartCursor (juce::Component& page, const Parts& parts);                     // positions are in the page's coordinates

    void setArea (juce::Rectangle<int> panes);
    juce::Rectangle<int> getArea() const { return crossHair.getBounds(); }
    void toFront();                                      // over panes that were added
    void chartMoved();                                   // after a change of the bars, their range or scale

    void mouseMoved (juce::Point<int> position);
    void mouseLeft() { if (! isCrossHairOn()) hideAxisLabels(); }

    bool isCrossHairOn() const { return crossHair.isVisible(); }
    bool isCrossHairOnCandles() const;                   // not on an indicator below
    void showCrossHair();                                // on the bar under the mouse
    void hideCrossHair();
    void moveCrossHair (int numBars);                    // below 0: to the left
    bool keyPressed (const juce::KeyPress& key);         // Left, Right, Home and End

    // The window with the minutes of a past day
    void openMinuteWindow (int slot);
    void openMinutesUnderCrossHair() { openMinuteWindow (getCrossHairSlot()); }
    void closeMinuteWindow() { minuteWindow.close(); }
    bool isMinuteWindowOpen() const { return minuteWindow.isOpen(); }

private:
    // Slots count the bars on show from the left, beginning with 0.
    int getCrossHairSlot() const { return bars.getAnchorOffset(); }              // below 0: there is no cross-hair
    int getLastSlot() const;                             // -1 without bars
    int stopAtEdge (int slot) const;                     // the nearest slot on show
    int findSlotAt (juce::Point<float> position) const;
    int findBarOfCrossHair() const;
    int findOpenDay() const;
    juce::Point<float> getCrossHairPosition() const;
    juce::Point<float> findPlaceOnBar (int slot, juce::Point<float> mouse) const;

    void showCrossHairOn (int slot);                     // by a key: on the close of its bar
    void openCrossHair (int slot, juce::Point<float> position);
    void placeCrossHair (int slot, juce::Point<float> position);
    void stepCrossHair (int numBars);
    bool showCrossHairOnDayOfMinuteWindow();
    void showCrossHairAtEdge (bool isRightEdge);
    void updateAxisLabels (juce::Point<int> mouse);
    void showAxisLabels (juce::Point<float> positionOnPage);
    void hideLabelsOfOtherPanes (juce::Point<float> position);
    void hideAxisLabels();
    void updateLegends();

    juce::Component& page;
    const Parts chart;
    CK_Data& bars;
    CQZ_Reticle_XVernier crossHair;
    CQZ_ReticleView barInfoWindow;
    MinuteDlgManager minuteWindow;
    bool isCrossHairMovedByMouse = true;                 // else by keys, from close to close
    bool areAxisLabelsOn = false;
};
