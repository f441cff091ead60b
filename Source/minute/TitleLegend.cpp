#include "minute/TitleLegend.h"

#include "minute/IndicatorPane.h"
#include "shell/framework/WatchLists.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextRun.h"

constexpr int borderWidth = 1, gapAfterLastButton = 1;

// Writes the security's name, and then the figures at the cross-hair. Each caption is followed by its value.
void M_Title_Legend::paint (juce::Graphics& g)
{
    const auto titleFont = makeYaHeiFont (17.0f), font = makeYaHeiFont (15.0f);
    auto area = getLocalBounds().toFloat();
    drawTextAndAdvance (g, "  " + title, titleFont, findColour (skin::minute::paneTitle), area);
    area.translate (0, (font.getHeight() - titleFont.getHeight()) / 2);          // the upper ends of both fonts are level
    drawTextAndAdvance (g, " 分时走势"_s, font, findColour (skin::minute::legendText), area);
    for (size_t i = 0; i < items.size(); ++i)
    {
        const bool isCaption = i % 2 == 0;
        const auto text = isCaption ? "   " + items[i].text : items[i].text;
        drawTextAndAdvance (g, text, font, findColour (items[i].colourId), area);
    }
}

M_Title_Button::M_Title_Button (Listener& listener)
{
    overlayButton.setText ("叠加"_s);
    minusButton.setText ("-");
    plusButton.setText ("+");
    breakthroughButton.setText ("分时冲关"_s);
    showInWatchList (false);

    myStockButton.onClick = [&] { listener.toggleMyStock(); };
    overlayButton.onClick = [&] { listener.showOverlayMenu (overlayButton); };
    minusButton.onClick = [&] { listener.stepDays (-1); };
    plusButton.onClick = [&] { listener.stepDays (1); };
    breakthroughButton.onClick = [&] { listener.toggleBreakthrough(); };
    for (auto* button : std::initializer_list<titleButton*> { &myStockButton, &overlayButton, &minusButton, &plusButton, &breakthroughButton })
        addAndMakeVisible (button);
    refreshRights();
}

// Hides buttons whose feature is missing, or that the account's rights don't list.
void M_Title_Button::refreshRights()
{
    const auto& watchLists = getWatchLists();
    myStockButton.setVisible (watchLists.addStocks != nullptr && watchLists.removeStocks != nullptr && watchLists.isInGroup != nullptr);
    overlayButton.setVisible (watchLists.showStockSelectDialog != nullptr);
    breakthroughButton.setVisible (isIndicatorListed (breakthroughIndicator));
    resized();
}

// The visible buttons from right to left, each with its width.
std::vector<std::pair<titleButton*, int>> M_Title_Button::getVisibleButtons()
{
    std::vector<std::pair<titleButton*, int>> buttons { { &myStockButton, 55 }, { &overlayButton, 40 }, { &minusButton, 30 },
                                                         { &plusButton, 30 }, { &breakthroughButton, 64 } };
    std::erase_if (buttons, [] (const auto& entry) { return ! entry.first->isVisible(); });
    return buttons;
}

int M_Title_Button::getPreferredWidth()
{
    const auto buttons = getVisibleButtons();
    int width = gapAfterLastButton;
    for (const auto& [button, buttonWidth] : buttons)
        width += buttonWidth;
    const int numSharedBorders = (int) buttons.size() - 1;
    return width - numSharedBorders * borderWidth;
}

// Puts the buttons side by side, from the right. Neighbours share the border between them.
void M_Title_Button::resized()
{
    int right = getWidth() - gapAfterLastButton;
    for (const auto& [button, width] : getVisibleButtons())
    {
        button->setBounds (right - width, 0, width, getHeight());
        right -= width - borderWidth;
    }
}

void M_Title_Button::paint (juce::Graphics& g) { g.fillAll (findColour (skin::tabBar::background)); }
