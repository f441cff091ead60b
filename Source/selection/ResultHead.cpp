#include "selection/ResultHead.h"

#include "constants/Literals.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int margin = 11, captionWidth = 100, sentenceX = 14, rightMargin = 20, gap = 20, orderSwitchGap = 60;
}

CBasicSelectStockHead::CBasicSelectStockHead (ListKind itsKind) : kind (itsKind), font (makeYaHeiFont (17.5f)) {}

// These lists tell the number of shares as a title: "选股结果：12只". Strategies tell none.
bool CBasicSelectStockHead::showsCountAsTitle() const { return kind == ListKind::conditions || isTimeOnRight(); }

// In these lists, the update time stands at the right end of the strip; in others, behind the texts at the left.
bool CBasicSelectStockHead::isTimeOnRight() const
{
    return kind == ListKind::featureIndicator || kind == ListKind::fundsRevealed || kind == ListKind::contested || kind == ListKind::holdings
        || kind == ListKind::marginTrading;
}

// Adds or removes the switch 资金Top. While it is on, the list below begins with the shares that were bought for the most
// money.
void CBasicSelectStockHead::setShowFundsTop (bool show)
{
    orderSwitch = nullptr;
    if (show)
    {
        orderSwitch = std::make_unique<CToggleButton> ("资金Top"_s);
        orderSwitch->setFont (font);
        orderSwitch->onClick = [this] { runCallback (onFundsTopChanged, areLargestPurchasesFirst()); };
        addAndMakeVisible (*orderSwitch);
        lookAndFeelChanged();                            // gives the switch its colour
    }
    resized();
}

void CBasicSelectStockHead::setLargestPurchasesFirst (bool on)
{
    if (orderSwitch != nullptr)
        orderSwitch->setToggleState (on, juce::dontSendNotification);
}

// Puts the button that opens past results at the right end.
void CBasicSelectStockHead::setHistoryButton (const juce::String& text, std::function<void()> onClick)
{
    historyButton = std::make_unique<CHvButton> (text);
    historyButton->styleAsAction();
    historyButton->setFont (font);
    historyButton->onClick = std::move (onClick);
    addAndMakeVisible (*historyButton);
    resized();
}

void CBasicSelectStockHead::setHistoryButtonVisible (bool visible)
{
    if (historyButton != nullptr)
        historyButton->setVisible (visible);
    resized();
}

void CBasicSelectStockHead::addLink (const juce::String& text, std::function<void()> onClick)
{
    auto& link = *links.emplace_back (std::make_unique<CFormulaHyperlinkButton> (text));
    link.setFont (makeYaHeiFont (font.getHeight(), juce::Font::underlined));
    link.onClick = std::move (onClick);
    addAndMakeVisible (link);
    lookAndFeelChanged();
    resized();
}

// Lays out the strip. Texts, switch and links follow each other from the left; the button for past results stands at the right end.
void CBasicSelectStockHead::resized()
{
    texts.clear();
    int x = showsCountAsTitle() ? margin : sentenceX;
    const auto addText = [&] (const juce::String& text)
    {
        texts.push_back ({ text, x });
        x += getTextWidth (font, text) + 1;
    };

    if (caption.isNotEmpty())
    {
        addText (caption);
        x = juce::jmax (x + margin, captionWidth);
    }
    if (showsCountAsTitle())
        addText ("选股结果："_s + juce::String (count) + "只"_s);
    if (orderSwitch != nullptr)
    {
        orderSwitch->setBounds (x + orderSwitchGap, 0, orderSwitch->getSuitWidth(), getHeight());
        x = orderSwitch->getRight();
    }
    for (auto& link : links)
    {
        link->setBounds (x + gap, 0, getTextWidth (font, link->getButtonText()) + 2, getHeight());
        x = link->getRight();
    }
    if (kind == ListKind::signalCombination)
        addText ("共有"_s + juce::String (count) + "只符合条件的股票，"_s);

    int freeRight = getWidth() - rightMargin;
    if (historyButton != nullptr && historyButton->isVisible())
    {
        const int buttonWidth = getTextWidth (font, historyButton->getButtonText()) + 20;
        historyButton->setBounds (freeRight - buttonWidth, 0, buttonWidth, getHeight());
        freeRight -= buttonWidth + 10;
    }

    if (updateTime.isNotEmpty())
    {
        const auto text = updateTime + "更新"_s;
        if (isTimeOnRight())
            texts.push_back ({ text, freeRight - getTextWidth (font, text) - 1 });
        else
            addText (text);
    }
    if (notice.isNotEmpty())
    {
        x += gap;
        addText (notice);
    }
    repaint();
}

void CBasicSelectStockHead::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::tabBar::tab));
    g.setFont (font);
    g.setColour (findColour (skin::selection::optionText));
    for (const auto& [text, x] : texts)
        drawText (g, text, getLocalBounds().withTrimmedLeft (x), juce::Justification::centredLeft);
}

void CBasicSelectStockHead::lookAndFeelChanged()
{
    for (auto& link : links)
        link->setColour (juce::HyperlinkButton::textColourId, getSkinColour (skin::selection::text));
    if (orderSwitch != nullptr)
        orderSwitch->setColour (juce::ToggleButton::textColourId, getSkinColour (skin::selection::text));
}
