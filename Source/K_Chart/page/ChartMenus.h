// The entries of the chart's menus. Context menu and title buttons share them and their ids; a family's entries count from
// its first id.
#pragma once

#include "QZ_Common/PopupMenu.h"

namespace chartMenu
{
enum Id
{
    minuteView = 1, companyData = 2, drawLines = 10, candleStyle = 11, overlaySecurity = 15, rangeStatistics = 17, zoomToRange = 18, moreIndicators = 19,
    adjustModes = 300, paneCounts = 400, periods = 500, indicators = 600, indicatorActions = 700, coordinateTypes = 1200,
    addToGroup = 1300, removeFromGroup = 1400, overlays = 1600
};

constexpr int familySize = 100;
constexpr bool isIn (int id, Id family) { return id >= family && id < family + familySize; }

void addItem (CBuryPopupMenu& menu, int id, const juce::String& text, const juce::String& shortcut, bool ticked = false);

// Each ticks the entry that counts now.
void addAdjustModes (CBuryPopupMenu& menu, int current);
void addPaneCounts (CBuryPopupMenu& menu, int current);
void addPeriods (CBuryPopupMenu& menu, int current);
void addCoordinateTypes (CBuryPopupMenu& menu, int current);
void addOverlays (CBuryPopupMenu& menu, const juce::StringArray& names);         // to take away; none: nothing
}
