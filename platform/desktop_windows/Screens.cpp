#include "platform/desktop_windows/Screens.h"

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

void findScreens()
{
    auto& screens = const_cast<juce::Displays&> (juce::Desktop::getInstance().getDisplays());
    screens.refresh();
    for (auto& screen : screens.displays)
        screen.verticalFrequencyHz = 60;                 // the toolkit would paint 100 times a second, more than most can show
}

static juce::Component::SafePointer<juce::Component> mainWindow;

void setMainWindow (juce::Component& window) { mainWindow = &window; }
juce::Component* getMainWindow() { return mainWindow != nullptr ? mainWindow.getComponent() : juce::TopLevelWindow::getTopLevelWindow (0); }

const juce::Displays::Display* getMainScreen()
{
    const auto& displays = juce::Desktop::getInstance().getDisplays();
    const auto* main = getMainWindow();
    return main != nullptr ? displays.getDisplayForRect (main->getBounds()) : displays.getPrimaryDisplay();
}

juce::Rectangle<int> fromPixels (juce::Rectangle<int> area)
{
    return (area.toFloat() / juce::Desktop::getInstance().getGlobalScaleFactor()).toNearestInt();
}

juce::Rectangle<int> getWorkArea()
{
    const auto* screen = getMainScreen();
    if (screen == nullptr)
        return {};
    const auto free = getNumbers (DefaultRootWindow (getDisplay()), "_NET_WORKAREA", XA_CARDINAL);               // four for each virtual desktop
    if (free.size() < 4)
        return screen->totalArea;
    const auto part = screen->totalArea.getIntersection (fromPixels (juce::Rectangle<unsigned long> (free[0], free[1], free[2], free[3]).toNearestInt()));
    return part.isEmpty() ? screen->totalArea : part;
}

void moveToMainScreen (juce::Component& window)
{
    const auto* from = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    const auto* to = getMainScreen();
    const auto centre = window.getBounds().getCentre();
    if (from != nullptr && to != nullptr && from != to && from->totalArea.contains (centre))
        window.setCentrePosition (centre + to->userArea.getCentre() - from->userArea.getCentre());
}

}
