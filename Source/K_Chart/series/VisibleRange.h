// How the range of bars on show moves when the user zooms: steps, the way back from a zoomed span, and the bar that stays
// in its place.
#pragma once

#include <vector>

struct BarWindow
{
    int first = 0, last = -1;
    int count = 0;                                       // bars that fit
    int anchor = -1;                                     // the bar to keep in place, from the first; -1 none

    int size() const { return last - first + 1; }
};

class CalcKRang
{
public:
    void addStep (int count);
    int nextStep (int count) const;                      // bars on show after zooming out from so many
    void clearWindows() { windowsToReturnTo.clear(); }
    void moveWindows (int bars);                         // so many came in front
    bool hasWindows() const { return ! windowsToReturnTo.empty(); }

    // Each changes the window; False: the window stays.
    bool zoomIn (BarWindow& window, int barsHeld);
    bool zoomOut (BarWindow& window, int barsHeld, int configuredCount);
    bool zoomToSlots (BarWindow& window, int first, int last, int barsHeld);

private:
    static BarWindow narrower (const BarWindow& window, int count, int barsHeld);
    static BarWindow wider (const BarWindow& window, int count, int barsHeld);

    std::vector<int> steps { 10, 20, 30, 50, 80, 130, 210, 340, 550, 890, 1440, 2330, 3770, 6100, 9870, 15970, 25840, 41810 };
    std::vector<BarWindow> windowsToReturnTo;            // one for each span that the user has zoomed to
};
