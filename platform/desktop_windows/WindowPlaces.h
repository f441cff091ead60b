// Where the program's windows stand. The toolkit takes each place that it reads for the wanted one and writes it back; the window manager
// moves a window about while it opens, and sees to all that is maximised.
#pragma once

#include <map>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class WindowPlaces
{
public:
    void addLimits (juce::ComponentPeer& peer, XSizeHints& place);               // the sizes between which the user may resize the window
    bool willMove (Window window, juce::Rectangle<int> bounds);                  // false: the window manager sees to it
    void willMaximise (Window window, bool maximised);
    void willOpen (Window window);
    void opened (Window window);
    void stateChanged (Window window);
    void closed (Window window) { places.erase (window); }

    const juce::Point<int>* findWanted (Window window) const;                    // of a window that is opening; nullptr: the present place counts

private:
    struct Place
    {
        juce::Point<int> position;
        bool isOpening = false, ignoresNextMove = false;
        bool isMaximised = false, wasMaximised = false;  // as the program wants it; as the window manager told it last
        bool isAwaited = false;                          // it opens maximised, and hasn't been seen so yet
    };

    std::map<Window, Place> places;
    bool isFollowing = false;
};

void returnToScreens();                                  // after a screen has changed

}
