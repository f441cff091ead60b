#include "stock/DayPanels.h"

#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

DayPanel::DayPanel (const PanelContext& context, DayData& shownData, OpenPage open)
    : StockPanel (context), data (shownData), openFullPage (open)
{
    setWantsKeyboardFocus (true);
}

// The wheel moves through the list. At the list's ends it scrolls the column in which this panel stands.
void DayPanel::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    bool hasMoved = false;
    if (wheel.deltaY > 0)
        hasMoved = data.shownRows.pageUp();
    else if (wheel.deltaY < 0)
        hasMoved = data.shownRows.pageDown();

    if (hasMoved)
        repaint();
    else
        StockPanel::mouseWheelMove (event, wheel);
}

// Opens the list of this panel again, as a page that fills the window.
void DayPanel::openAsFullPage()
{
    if (! isFullPage() && params.code.isNotEmpty())
        openFullPage ({ .sender = getComponentName(), .params = params });
}

// The arrow keys turn the pages of the list. Return opens the list as a full page, where Page Up and Page Down show another security.
bool DayPanel::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    bool hasMoved = false;
    if (key == Key (Key::upKey))
        hasMoved = data.shownRows.pageUp();
    else if (key == Key (Key::downKey))
        hasMoved = data.shownRows.pageDown();
    else if (key == Key (Key::returnKey))
        openAsFullPage();
    else if (isFullPage() && (key == Key (Key::pageUpKey) || key == Key (Key::pageDownKey)))
        showNeighbouringSecurity (key == Key (Key::pageUpKey) ? -1 : 1);
    else
        return false;

    if (hasMoved)
        repaint();
    return true;
}

// Where the rows of a narrow list stand: they are aligned with those of the order book above.
juce::Rectangle<float> DayPanel::getListArea() const
{
    return getLocalBounds().toFloat().withTrimmedLeft (5).withTrimmedRight (15).withTrimmedTop (5);
}

// Draws the security's name and code at the top of a full page, and returns the area below them.
juce::Rectangle<float> DayPanel::drawPageTitle (juce::Graphics& g) const
{
    constexpr float titleHeight = 30, gapBelowTitle = 2;
    drawFrame (g, skin::stockPage::frame);

    auto area = getLocalBounds().toFloat();
    const auto titleBar = area.removeFromTop (titleHeight);
    g.setColour (getSkinColour (skin::stockPage::titleBar));
    g.fillRect (titleBar);

    const auto& security = data.getSecurity();
    g.setColour (getSkinColour (skin::stockPage::title));
    g.setFont (makeYaHeiFont (20.0f, juce::Font::bold));
    drawText (g, juce::String (security.name + "  " + security.shortCode), titleBar, juce::Justification::centred);
    return area.withTrimmedTop (gapBelowTitle);
}

void DayPanel::drawNumber (juce::Graphics& g, const juce::String& number, int colourId, juce::Rectangle<float> cell)
{
    g.setColour (getSkinColour (colourId));
    drawText (g, number, cell, juce::Justification::centredRight);
}

// Draws the title of one column of a full page. There is a margin at both sides of the text.
void DayPanel::drawColumnTitle (juce::Graphics& g, const juce::String& title, juce::Rectangle<float> cell, float margin,
                                juce::Justification justification)
{
    g.setColour (getSkinColour (skin::stockPage::header));
    g.fillRect (cell);
    g.setColour (getSkinColour (skin::stockPage::headerText));
    drawText (g, title, cell.reduced (margin, 0), justification);
}
