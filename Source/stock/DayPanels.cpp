#include "stock/DayPanels.h"

#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

DayPanel::DayPanel (const PanelContext& context, DayData& shownData, OpenPage open)
    : StockPanel (context), data (shownData), openFullPage (open)
{
    setWantsKeyboardFocus (true);
}

void DayPanel::resized() { data.window.setRoom (getRoom()); }

//======================================================================================================================
bool DayPanel::turnPage (bool up)
{
    const bool turns = up ? data.window.pageUp() : data.window.pageDown();
    if (turns)
        repaint();
    return turns;
}

void DayPanel::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (wheel.deltaY == 0 || ! turnPage (wheel.deltaY > 0))
        StockPanel::mouseWheelMove (event, wheel);       // the column around it scrolls
}

void DayPanel::mouseDoubleClick (const juce::MouseEvent&) { openPage(); }

void DayPanel::openPage()
{
    if (! isFullPage() && params.code.isNotEmpty())
        openFullPage ({ .sender = getComponentName(), .params = params });
}

bool DayPanel::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    if (key == Key (Key::upKey) || key == Key (Key::downKey))
        turnPage (key.getKeyCode() == Key::upKey);
    else if (key == Key (Key::returnKey))
        openPage();
    else if (isFullPage() && (key == Key (Key::pageUpKey) || key == Key (Key::pageDownKey)))
        step (key.getKeyCode() == Key::pageUpKey ? -1 : 1);
    else
        return false;
    return true;
}

//======================================================================================================================
juce::Rectangle<float> DayPanel::drawPageTitle (juce::Graphics& g) const
{
    drawFrame (g, skin::stockPage::frame);

    auto area = getLocalBounds().toFloat();
    const auto title = area.removeFromTop (30);
    const auto& security = data.getSecurity();
    g.setColour (getSkinColour (skin::stockPage::titleBar));
    g.fillRect (title);
    g.setColour (getSkinColour (skin::stockPage::title));
    g.setFont (makeYaHeiFont (20.0f, juce::Font::bold));
    drawText (g, juce::String (security.name + "  " + security.shortCode), title, juce::Justification::centred);
    return area.withTrimmedTop (2);
}
