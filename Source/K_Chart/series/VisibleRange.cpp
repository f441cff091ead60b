#include "K_Chart/series/VisibleRange.h"

#include <algorithm>

namespace
{
// Makes room for so many bars, and fills it, beginning at the wanted bar. If too few bars follow that one, earlier bars are shown, too.
void showBarsFrom (BarWindow& window, int wantedFirst, int capacity, int numLoaded)
{
    window.barCapacity = capacity;
    const int count = std::min (capacity, numLoaded);
    const int first = std::clamp (wantedFirst, 0, numLoaded - count);
    window.show (first, first + count - 1);
}

// Finds the first bar to show when the user zooms to so many bars, and the middle of the chart stays.
int findFirstAroundMiddle (const BarWindow& window, int count)
{
    const int newLast = window.last - (window.size() - count) / 2;
    return newLast - count + 1;
}

// Finds the first bar to show when the user zooms in to so many bars around the cross-hair.
int findFirstAroundCrossHair (const BarWindow& window, int count)
{
    const int barsLeftOfMiddle = (count - 1) / 2;
    const int wantedFirst = window.getBarUnderCrossHair() - barsLeftOfMiddle;
    const int lastPossibleFirst = window.last - count + 1;
    return std::max (window.first, std::min (wantedFirst, lastPossibleFirst));
}

// Finds the first bar to show when the user zooms in to so many bars: those around the cross-hair, the newest ones, or those in the middle.
int findFirstBarForZoomIn (const BarWindow& window, int count, int numLoaded)
{
    const bool hasCrossHair = window.crossHairSlot >= 0, isNewestOnShow = window.last == numLoaded - 1;
    if (hasCrossHair)
        return findFirstAroundCrossHair (window, count);
    if (isNewestOnShow)
        return numLoaded - count;
    return findFirstAroundMiddle (window, count);
}
}

// Shows other bars. The cross-hair stays on its bar.
void BarWindow::show (int newFirst, int newLast)
{
    const bool isCrossHairOnBar = crossHairSlot >= 0 && size() > 0;
    if (isCrossHairOnBar)
        crossHairSlot -= newFirst - first;
    first = newFirst;
    last = newLast;
}

// How many bars fit into the chart after zooming out, if so many fit now. At the largest step, the number stays the same.
int CalcKRang::nextStep (int count) const
{
    const auto next = steps.upper_bound (count);
    return next != steps.end() ? *next : count;
}

// Keeps the bars to which the user can return, after so many others were put in front of them.
void CalcKRang::earlierBarsAdded (int count)
{
    for (auto& window : windowsToReturnTo)
        window = window.movedBy (count);
}

// Shows fewer bars in a chart. Each bar holds the prices of a day, or of another period. Returns
// false if there are only a few on show already.
bool CalcKRang::zoomIn (BarWindow& window, int numLoaded)
{
    // The steps are the numbers of bars at which zooming stops: 10, 20, 30, 50 ...
    const int smallestStep = *steps.begin();
    if (window.size() <= smallestStep)
        return false;

    // The capacity is how many bars fit into the chart.
    const int newCapacity = previousStep (window.barCapacity);
    const int first = findFirstBarForZoomIn (window, newCapacity, numLoaded);
    showBarsFrom (window, first, newCapacity, numLoaded);

    // If the user had marked some bars and zoomed to them, zooming out would have led
    // back. Now it goes by the steps again.
    clearWindows();
    return true;
}

// Zooms out, so that the chart has room for more bars (days, for instance). Returns false if the chart has room enough.
bool CalcKRang::zoomOut (BarWindow& window, int numLoaded, int usualBarCount)
{
    // The chart has room enough if a part of it stays empty beside all bars, and if the usual number of bars would fit.
    const bool hasEmptyPart = window.barCapacity > numLoaded;
    const bool hasUsualRoom = window.barCapacity >= usualBarCount;
    if (hasEmptyPart && hasUsualRoom)
        return false;

    // If the user has zoomed in to bars that he had marked, zooming out leads back to what was on show before.
    if (windowsToReturnTo.empty())
        showMoreBars (window, numLoaded);
    else
        undoZoomToMarkedBars (window);
    return true;
}

void CalcKRang::showMoreBars (BarWindow& window, int numLoaded) const
{
    const int count = nextStep (window.barCapacity);
    showBarsFrom (window, findFirstAroundMiddle (window, count), count, numLoaded);
}

// Shows the same bars as before the user zoomed to those that he had marked.
void CalcKRang::undoZoomToMarkedBars (BarWindow& window)
{
    const auto former = windowsToReturnTo.back();
    windowsToReturnTo.pop_back();
    window.barCapacity = former.barCapacity;
    window.show (former.first, former.last);
}

// Zooms a price chart to the bars that the user has marked with the mouse. A bar stands for one period, such as a day,
// and `window` says which bars are on show. If these are only ten or fewer, nothing changes: then it returns false.
bool CalcKRang::zoomToMarkedBars (BarWindow& window, int firstMarked, int lastMarked)
{
    constexpr int fewestOnShow = 10;
    if (window.size() <= fewestOnShow)
        return false;

    // When the user zooms out, he returns to the bars that are on show now.
    windowsToReturnTo.push_back (window);

    // If fewer than ten bars are marked, some of their neighbours are shown, too.
    const int count = std::max (lastMarked - firstMarked + 1, fewestOnShow);

    // The marked bars are counted from the first one on show, and those of `window` from the first one of all.
    const int wantedFirst = window.first + firstMarked, lastPossibleFirst = window.last - count + 1;
    const int newFirst = std::min (wantedFirst, lastPossibleFirst);
    window.fillChartWith (newFirst, newFirst + count - 1);
    return true;
}
