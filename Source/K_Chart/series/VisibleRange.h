// How the range of bars on show changes when the user zooms in and out.
#pragma once

#include <set>
#include <vector>

struct BarWindow
{
    int first = 0, last = -1;                            // indices of the bars on show
    int barCapacity = 0;                                 // how many bars fit into the chart
    int crossHairSlot = -1;                              // where the cross-hair is, counted from the first bar on show; below 0: nowhere

    int size() const { return last - first + 1; }
    int getBarUnderCrossHair() const { return first + crossHairSlot; }
    BarWindow movedBy (int count) const { return { first + count, last + count, barCapacity, crossHairSlot }; }
    void show (int newFirst, int newLast);
    void showNewest (int numLoaded) { show (std::max (numLoaded - barCapacity, 0), numLoaded - 1); }
    bool hasAllBars() const { return size() < barCapacity; }                     // the chart isn't full then
    void fillChartWith (int newFirst, int newLast) { show (newFirst, newLast); barCapacity = size(); }
};

class CalcKRang
{
public:
    void addStep (int count) { steps.insert (count); }   // zooming then stops at this number of bars, too
    int nextStep (int count) const;
    void clearWindows() { windowsToReturnTo.clear(); }                           // zooming out then shows the next larger number of bars
    void earlierBarsAdded (int count);
    // How many more bars must be loaded before the user can zoom out.
    int countMissingBars (int barCapacity, int numLoaded) const { return windowsToReturnTo.empty() ? nextStep (barCapacity) - numLoaded : 0; }

    // Each changes the window. False: the window stays as it is.
    bool zoomIn (BarWindow& window, int numLoaded);
    bool zoomOut (BarWindow& window, int numLoaded, int usualBarCount);
    bool zoomToMarkedBars (BarWindow& window, int firstMarked, int lastMarked);

private:
    void showMoreBars (BarWindow& window, int numLoaded) const;
    void undoZoomToMarkedBars (BarWindow& window);
    int previousStep (int count) const { return *std::prev (steps.lower_bound (count)); }
    std::set<int> steps { 10, 20, 30, 50, 80, 130, 210, 340, 550, 890, 1440, 2330, 3770, 6100, 9870, 15970, 25840, 41810 };
    std::vector<BarWindow> windowsToReturnTo;            // from before the user zoomed to bars that he had marked
};
