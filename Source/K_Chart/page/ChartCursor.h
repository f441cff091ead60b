// Where the user looks: the mouse with its labels on the axes, or the cross-hair with the window of its bar's figures. The
// cross-hair stands on a bar and keeps it, however the chart moves under it. The minutes of a past day open from its bar.
#pragma once

#include "K_Chart/indicators/TitleLegend.h"
#include "K_Chart/page/BarInfoWindow.h"
#include "K_Chart/page/ChartIndicators.h"
#include "K_Chart/page/MinuteDialog.h"
#include "K_Chart/pane/CrossHair.h"
#include "K_Chart/pane/TimeAxis.h"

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
    void mouseLeft();

    bool isCrossHairOn() const { return crossHair.isVisible(); }
    bool isOnCandles() const;                            // the cross-hair is on them, not on an indicator below
    static constexpr int atMouse = -1;
    void showCrossHair (int slot = atMouse);             // on the bar in that slot
    void hideCrossHair();
    void moveCrossHair (int bars);                       // at the edge the chart scrolls by so many
    bool keyPressed (const juce::KeyPress& key);         // Left, Right, Home and End

    void openMinutes (int slot);
    void openMinutes() { openMinutes (data.getAnchorOffset()); }                 // under the cross-hair
    void closeMinutes() { minutes.close(); }
    bool hasMinutes() const { return minutes.isOpen(); }

private:
    bool hasLabelsFor (juce::Point<int> mouse) const;    // on the panes or the time axis
    int getLastSlot() const;
    int findSlot (juce::Point<float> position) const;
    juce::Point<float> getPosition() const;              // of the cross-hair
    // On the bar's close after a key, else over the bar at the height of the position. No such bar: at the position.
    void standOn (int slot, juce::Point<float> position);
    void showLabels (juce::Point<float> position);       // and the legends' values there
    void showAxisLabels (juce::Point<float> position);
    void hideLabels();

    juce::Component& page;
    const Parts chart;
    CK_Data& data;
    CQZ_Reticle_XVernier crossHair;
    CQZ_ReticleView barWindow;
    MinuteDlgManager minutes;
    bool isAtMouse = true;                               // else the keys set the cross-hair on a bar's close
    bool showsLabels = false;
};
