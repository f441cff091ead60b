#include "K_Chart/series/VisibleRange.h"

#include <algorithm>

namespace
{
// Makes room for so many bars, and fills it, beginning at the wanted bar. If too few bars follow that one, earlier bars are shown, too.
void showBarsFrom (BarWindow& window, int wantedFirst, int capacity, int barsHeld)
{
    window.barCapacity = capacity;
    const int count = std::min (capacity, barsHeld);
    const int first = std::clamp (wantedFirst, 0, barsHeld - count);
    window.show (first, first + count - 1);
}

// Finds the first bar to show when the user zooms to so many bars, and the middle of the chart stays.
int findFirstAroundMiddle (const BarWindow& window, int count)
{
    const int barsToHide = window.size() - count;        // below 0: so many more are shown
    const int hiddenOnRight = barsToHide / 2;
    const int hiddenOnLeft = barsToHide - hiddenOnRight;
    return window.first + hiddenOnLeft;
}

// Finds the first bar to show when the user zooms in to so many bars. The bar under the cross-hair comes as close to the middle as the bars on
// show allow. Without a cross-hair, the newest bar stays at the right edge, and any other range keeps its middle.
int findFirstBarForZoomIn (const BarWindow& window, int count, int barsHeld)
{
    const int firstIfLastStays = window.last - count + 1;
    if (window.crossHairSlot >= 0)
    {
        const int barUnderCrossHair = window.first + window.crossHairSlot;
        const int barsLeftOfMiddle = (count - 1) / 2;
        const int firstIfCentred = barUnderCrossHair - barsLeftOfMiddle;
        return std::max (window.first, std::min (firstIfCentred, firstIfLastStays));
    }
    const bool isNewestOnShow = window.last == barsHeld - 1;
    return isNewestOnShow ? firstIfLastStays : findFirstAroundMiddle (window, count);
}
}

// Shows other bars. The cross-hair stays on its bar, which is in another slot now. If the bar leaves the chart on the left, the slot gets below 0:
// there is no cross-hair any more.
void BarWindow::show (int newFirst, int newLast)
{
    const bool isCrossHairOnBar = crossHairSlot >= 0 && size() > 0;
    if (isCrossHairOnBar)
        crossHairSlot += first - newFirst;
    first = newFirst;
    last = newLast;
}

// How many bars fit into the chart after zooming out, if so many fit now. At the largest step, the number stays the same.
int CalcKRang::nextStep (int count) const
{
    const auto next = steps.upper_bound (count);
    return next != steps.end() ? *next : count;
}

// So many earlier bars were put in front of those held. The bars to which zooming out leads back have higher indices now.
void CalcKRang::earlierBarsAdded (int count)
{
    for (auto& window : windowsToReturnTo)
    {
        window.first += count;
        window.last += count;
    }
}

// Shows fewer bars: the next smaller step, for instance 50 in place of 80. False: no more bars are on show than the smallest step has.
bool CalcKRang::zoomIn (BarWindow& window, int barsHeld)
{
    const int smallestStep = *steps.begin();
    if (window.size() <= smallestStep)
        return false;
    const int nextSmallerStep = *std::prev (steps.lower_bound (window.barCapacity));
    showBarsFrom (window, findFirstBarForZoomIn (window, nextSmallerStep, barsHeld), nextSmallerStep, barsHeld);
    clearWindows();                                      // zooming out no longer leads back to what was on show before
    return true;
}

// Shows more bars: the former ones if the user had zoomed to marked bars, or else the next larger number. False: all bars are on show already, and
// the chart has at least as much room as when it was opened (for configuredBarCount bars).
bool CalcKRang::zoomOut (BarWindow& window, int barsHeld, int configuredBarCount)
{
    const bool areAllOnShow = window.barCapacity > barsHeld;
    const bool isAsWideAsAtFirst = window.barCapacity >= configuredBarCount;
    if (areAllOnShow && isAsWideAsAtFirst)
        return false;

    if (leadsBack())
    {
        const auto former = windowsToReturnTo.back();
        windowsToReturnTo.pop_back();
        window.barCapacity = former.barCapacity;
        window.show (former.first, former.last);
        return true;
    }
    const int nextLargerStep = nextStep (window.barCapacity);
    showBarsFrom (window, findFirstAroundMiddle (window, nextLargerStep), nextLargerStep, barsHeld);
    return true;
}

// Shows only the bars that the user has marked, but at least ten. `firstSlot` and `lastSlot` count them from the first bar on show. Zooming out leads
// back. False: the chart shows no more than ten bars anyway.
bool CalcKRang::zoomToSlots (BarWindow& window, int firstSlot, int lastSlot)
{
    constexpr int fewestOnShow = 10;
    if (window.size() <= fewestOnShow)
        return false;

    windowsToReturnTo.push_back (window);
    const int count = std::max (lastSlot - firstSlot + 1, fewestOnShow);
    const int lastSlotWithRoom = window.size() - count;  // if fewer than ten bars follow the first marked one, some before it are shown, too
    const int first = window.first + std::min (firstSlot, lastSlotWithRoom);
    window.barCapacity = count;
    window.show (first, first + count - 1);
    return true;
}
