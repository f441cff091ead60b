#include "K_Chart/pane/CandleStyle.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr juce::uint32 ground = 0xfffafafa, textColour = 0xff333333, frameColour = 0xff808080;
constexpr int border = 15, rowHeight = 30, previewWidth = 160, labelWidth = 50;
constexpr int numCandles = 7, firstCandle = 6, candleStep = 18, candleWidth = 12, wick = 12;
}

KStyleSet::Preview::Preview()
{
    candles = { { 0.2f, 0.8f }, { 0.7f, 0.1f } };        // a falling and a rising one at least
    auto& random = juce::Random::getSystemRandom();
    while (candles.size() < numCandles)
        candles.push_back ({ random.nextFloat(), random.nextFloat() });
}

void KStyleSet::Preview::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    const auto height = static_cast<float> (getHeight() - 2 * border);
    int x = firstCandle;
    for (const auto& [open, close] : candles)
    {
        const bool isFalling = open < close;             // both count from the top, so the close is lower on screen
        const int top = border + static_cast<int> (std::min (open, close) * height);
        const int bottom = border + static_cast<int> (std::max (open, close) * height);
        const juce::Rectangle<int> body (x, top, candleWidth, std::max (bottom - top, 1));
        g.setColour (findColour (isFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        if (styles.isOutlined (isFalling))
            g.drawRect (body);
        else
            g.fillRect (body);
        g.fillRect (x + candleWidth / 2, top - wick, 1, wick);
        g.fillRect (x + candleWidth / 2, bottom, 1, wick);
        x += candleStep;
    }
    g.setColour (juce::Colour (frameColour));
    g.drawRect (getLocalBounds());
}

// Falling and rising candles have a list of styles each. The preview follows every choice.
KStyleSet::KStyleSet (CandleStyles styles) : CBaseMessageComponent (PanelButtons::okAndCancel)
{
    for (auto [label, text] : { std::pair (&fallingLabel, "阴 线"_s), std::pair (&risingLabel, "阳 线"_s), std::pair (&previewTitle, "图效预览"_s) })
    {
        label->setText (text, juce::dontSendNotification);
        label->setFont (makeYaHeiFont (18.0f));
        label->setColour (juce::Label::textColourId, juce::Colour (textColour));
        addAndMakeVisible (label);
    }
    for (auto [box, style] : { std::pair (&fallingStyle, styles.falling), std::pair (&risingStyle, styles.rising) })
    {
        box->addItemList ({ "空心线"_s, "实心线"_s }, CandleStyles::outlined);
        box->setSelectedId (style, juce::dontSendNotification);
        box->onChange = [this]
        {
            preview.styles = getStyles();
            preview.repaint();
        };
        addAndMakeVisible (box);
    }
    preview.styles = styles;
    addAndMakeVisible (preview);
    resized();
}

CandleStyles KStyleSet::getStyles() const { return { fallingStyle.getSelectedId(), risingStyle.getSelectedId() }; }

void KStyleSet::paint (juce::Graphics& g) { g.fillAll (juce::Colour (ground)); }

void KStyleSet::resized()
{
    CBaseMessageComponent::resized();
    auto area = getLocalBounds().reduced (border);
    auto left = area.removeFromLeft (previewWidth);
    previewTitle.setBounds (left.removeFromTop (rowHeight));
    preview.setBounds (left);

    area.removeFromLeft (10);
    for (auto [label, box] : { std::pair (&fallingLabel, &fallingStyle), std::pair (&risingLabel, &risingStyle) })
    {
        area.removeFromTop (rowHeight / 2);
        auto row = area.removeFromTop (rowHeight);
        label->setBounds (row.removeFromLeft (labelWidth));
        box->setBounds (row.reduced (0, 3));
    }
}

std::optional<CandleStyles> askCandleStyles (CandleStyles styles)
{
    KStyleSet panel (styles);
    return runComponentInDialog (panel, "风格设置"_s, { 360, 230 }) == dialogOk ? std::optional (panel.getStyles()) : std::nullopt;
}
