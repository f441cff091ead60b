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
// Shows older trades or lower prices. Returns false if the list begins on this page.
bool DayPanel::showPageAbove()
{
    const bool hasMoved = data.window.pageUp();
    if (hasMoved)
        repaint();
    return hasMoved;
}

// Shows newer trades or higher prices. Returns false if the list ends on this page.
bool DayPanel::showPageBelow()
{
    const bool hasMoved = data.window.pageDown();
    if (hasMoved)
        repaint();
    return hasMoved;
}

// The wheel turns the pages of the list. At the list's ends it scrolls the column in which this panel stands.
void DayPanel::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const bool hasMoved = wheel.deltaY > 0 ? showPageAbove() : wheel.deltaY < 0 && showPageBelow();
    if (! hasMoved)
        StockPanel::mouseWheelMove (event, wheel);
}

void DayPanel::mouseDoubleClick (const juce::MouseEvent&) { openPage(); }

// Opens the same list as a page of its own.
void DayPanel::openPage()
{
    if (! isFullPage() && params.code.isNotEmpty())
        openFullPage ({ .sender = getComponentName(), .params = params });
}

// Arrow keys turn the pages of the list. Page Up and Page Down lead to the previous and next security.
bool DayPanel::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    if (key == Key (Key::upKey))
        showPageAbove();
    else if (key == Key (Key::downKey))
        showPageBelow();
    else if (key == Key (Key::returnKey))
        openPage();
    else if (isFullPage() && key == Key (Key::pageUpKey))
        showPreviousSecurity();
    else if (isFullPage() && key == Key (Key::pageDownKey))
        showNextSecurity();
    else
        return false;
    return true;
}

//======================================================================================================================
// Draws the security's name and code at the top of a full page, and returns the area below them.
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
