#include "selection/ResultHead.h"

#include "constants/Literals.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int margin = 11, captionWidth = 100, sentenceX = 14, rightMargin = 20, noticeGap = 20;
}

CBasicSelectStockHead::CBasicSelectStockHead (ListKind itsKind) : kind (itsKind), font (makeYaHeiFont (17.5f)) {}

bool CBasicSelectStockHead::showsSummary() const { return kind == ListKind::oneKey; }
bool CBasicSelectStockHead::showsCount() const { return kind == ListKind::conditions || isTimeOnRight(); }

bool CBasicSelectStockHead::isTimeOnRight() const
{
    return kind == ListKind::featureIndicator || kind == ListKind::fundsRevealed || kind == ListKind::contested || kind == ListKind::holdings
        || kind == ListKind::marginTrading;
}

void CBasicSelectStockHead::setCaption (const juce::String& text)
{
    caption = text;
    resized();
}

void CBasicSelectStockHead::setCount (int newCount)
{
    count = newCount;
    resized();
}

void CBasicSelectStockHead::setUpdateTime (const juce::String& time)
{
    updateTime = time;
    resized();
}

void CBasicSelectStockHead::setNotice (const juce::String& text)
{
    notice = text;
    resized();
}

void CBasicSelectStockHead::setShowFundsTop (bool show)
{
    fundsTop = nullptr;
    if (show)
    {
        fundsTop = std::make_unique<CToggleButton> ("资金Top"_s);
        fundsTop->setFont (font);
        fundsTop->onClick = [this] { runCallback (onFundsTopChanged, isFundsTopOn()); };
        addAndMakeVisible (*fundsTop);
        lookAndFeelChanged();
    }
    resized();
}

void CBasicSelectStockHead::setFundsTop (bool on)
{
    if (fundsTop != nullptr)
        fundsTop->setToggleState (on, juce::dontSendNotification);
}

void CBasicSelectStockHead::setHistoryButton (const juce::String& text, std::function<void()> onClick)
{
    history = nullptr;
    if (onClick != nullptr)
    {
        history = std::make_unique<CHvButton> (text);
        history->styleAsAction();
        history->setFont (font);
        history->onClick = std::move (onClick);
        addAndMakeVisible (*history);
    }
    resized();
}

void CBasicSelectStockHead::setHistoryButtonVisible (bool visible)
{
    if (history != nullptr)
        history->setVisible (visible);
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

//======================================================================================================================
void CBasicSelectStockHead::resized()
{
    texts.clear();
    int x = showsCount() ? margin : sentenceX;
    const auto add = [&] (const juce::String& text)
    {
        texts.push_back ({ text, x });
        x += getTextWidth (font, text) + 1;
    };

    if (caption.isNotEmpty())
    {
        add (caption);
        x = juce::jmax (x + margin, captionWidth);
    }
    if (showsCount())
        add ("选股结果："_s + juce::String (count) + "只"_s);
    if (fundsTop != nullptr)
    {
        fundsTop->setBounds (x + 60, 0, fundsTop->getSuitWidth(), getHeight());
        x = fundsTop->getRight();
    }
    for (auto& link : links)
    {
        link->setBounds (x + noticeGap, 0, getTextWidth (font, link->getButtonText()) + 2, getHeight());
        x = link->getRight();
    }
    if (showsSummary())
        add ("共有"_s + juce::String (count) + "只符合条件的股票，"_s);

    int right = getWidth() - rightMargin;
    if (history != nullptr && history->isVisible())
    {
        const int width = getTextWidth (font, history->getButtonText()) + 20;
        history->setBounds (right - width, 0, width, getHeight());
        right -= width + 10;
    }
    if (updateTime.isNotEmpty())
    {
        const auto text = updateTime + "更新"_s;
        if (isTimeOnRight())
            texts.push_back ({ text, right - getTextWidth (font, text) - 1 });
        else
            add (text);
    }
    if (notice.isNotEmpty())
    {
        x += noticeGap;
        add (notice);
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
    if (fundsTop != nullptr)
        fundsTop->setColour (juce::ToggleButton::textColourId, getSkinColour (skin::selection::text));
}
