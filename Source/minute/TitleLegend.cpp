#include "minute/TitleLegend.h"

#include "minute/IndicatorPane.h"
#include "shell/framework/WatchLists.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextRun.h"

constexpr int borderWidth = 1;                           // of the buttons

void M_Title_Legend::setTitle (const juce::String& name)
{
    title = name;
    repaint();
}

void M_Title_Legend::setItems (std::vector<LegendEntry> newItems)
{
    items = std::move (newItems);
    repaint();
}

// The security's name, and then the figures at the cross-hair: captions and values by turns.
void M_Title_Legend::paint (juce::Graphics& g)
{
    const auto titleFont = makeYaHeiFont (17.0f), font = makeYaHeiFont (15.0f);
    auto area = getLocalBounds().toFloat();
    drawTextAndAdvance (g, "  " + title, titleFont, findColour (skin::minute::paneTitle), area);
    area.translate (0, (font.getHeight() - titleFont.getHeight()) / 2);          // the upper ends of both fonts are level
    drawTextAndAdvance (g, " 分时走势"_s, font, findColour (skin::minute::legendText), area);
    for (size_t i = 0; i < items.size(); ++i)
    {
        const char* gapBeforeCaption = i % 2 == 0 ? "   " : "";
        drawTextAndAdvance (g, gapBeforeCaption + items[i].text, font, findColour (items[i].colourId), area);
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
        addChildComponent (button);
    refreshRights();
}

// Hides buttons whose feature is missing, or that the account's rights don't list.
void M_Title_Button::refreshRights()
{
    const auto& watchLists = getWatchLists();
    myStockButton.setVisible (watchLists.addStocks && watchLists.removeStocks && watchLists.isInGroup);
    overlayButton.setVisible (watchLists.showStockSelectDialog != nullptr);
    minusButton.setVisible (true);
    plusButton.setVisible (true);
    breakthroughButton.setVisible (isIndicatorListed (breakthroughIndicator));
    resized();
}

// The visible buttons from right to left, each with its width.
std::vector<std::pair<titleButton*, int>> M_Title_Button::getButtons()
{
    std::vector<std::pair<titleButton*, int>> buttons { { &myStockButton, 55 }, { &overlayButton, 40 }, { &minusButton, 30 },
                                                         { &plusButton, 30 }, { &breakthroughButton, 64 } };
    std::erase_if (buttons, [] (const auto& entry) { return ! entry.first->isVisible(); });
    return buttons;
}

int M_Title_Button::getPreferredWidth() const
{
    int width = 2 * borderWidth;                         // at the left of the first button, and a gap behind the last one
    for (const auto& [button, ownWidth] : const_cast<M_Title_Button*> (this)->getButtons())
        width += ownWidth - borderWidth;
    return width;
}

// Neighbours share the border between them, so each button reaches a pixel to the left, over the one beside it.
void M_Title_Button::resized()
{
    auto area = getLocalBounds().withTrimmedRight (borderWidth);
    for (const auto& [button, width] : getButtons())
        button->setBounds (area.removeFromRight (width - borderWidth).withTrimmedLeft (-borderWidth));
}

void M_Title_Button::paint (juce::Graphics& g) { g.fillAll (findColour (skin::tabBar::background)); }
