// Where the program's windows stand. The toolkit asks for old places again, and the window manager moves a window about while it opens.
#pragma once

#include <map>
#include <optional>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class WindowPlaces final : private juce::Timer
{
public:
    void addSizeLimits (juce::ComponentPeer& peer, XSizeHints& hints);
    void toolkitMoves (Window window, juce::Rectangle<int> bounds);
    void toolkitMaximises (Window window, bool maximised);
    void willOpen (Window window);
    void opened (Window window);
    void windowChanged (Window window);
    void closed (Window window) { places.erase (window); }
    void screensChanged();                               // or the panels on them

    const juce::Point<int>* findWantedPosition (Window window) const;            // of a window that is opening; nullptr: the present place counts

private:
    struct Place
    {
        // The window manager will open the window, and maximise it if the program wants that.
        void beginOpening() { isOpening = true; isMaximisingPending = wasLastSeenMaximised = shouldBeMaximised; }
        bool noteIfMaximisedHasChanged (bool isNowMaximised);

        juce::Point<int> wantedPosition;                 // by the program
        bool isOpening = false;
        bool mustIgnoreNextBounds = false;               // after maximising a window, the toolkit sends its old bounds once
        bool shouldBeMaximised = false;                  // as the program wants it
        bool wasLastSeenMaximised = false;               // noteIfMaximisedHasChanged() compares the window with this
        bool isMaximisingPending = false;                // the window opens, and the window manager hasn't maximised it yet
        std::optional<juce::Point<int>> userPosition;    // where it stood before the screens changed
        juce::Point<int> restoredPosition;               // where it came to stand after that
    };

    void moveOrMaximise (Window window, juce::Rectangle<int> bounds);
    void setMaximised (Window window, bool shouldBeMaximised);
    void tellToolkit (Window window, bool isMaximised);  // before the toolkit sees the new size
    bool doesToolkitTellFormerBounds (const Place& place) const { return place.mustIgnoreNextBounds || isTellingToolkit; }
    bool mayToolkitTellFormerSize (const juce::ComponentPeer& window, const Place& place) const;
    bool willFillScreen (juce::ComponentPeer& window, const XSizeHints& bounds);
    void addSmallestSize (juce::ComponentPeer& peer, XSizeHints& hints);
    template <typename Action> void forEachUnmaximised (Action action);
    void rememberPositions();
    void restorePositions();
    void timerCallback() override;

    std::map<Window, Place> places;
    bool isTellingToolkit = false;                       // what the window manager has done
    bool mustRestoreAgain = false;                       // the positions, after a change of the screens

    JUCE_DECLARE_WEAK_REFERENCEABLE (WindowPlaces)
};

}
