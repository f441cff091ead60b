#include "K_Chart/pane/CandleStyle.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr juce::uint32 ground = 0xfffafafa, textColour = 0xff333333, frameColour = 0xff808080;
constexpr int border = 15, rowHeight = 30, previewWidth = 160, labelWidth = 50;
constexpr int numCandles = 7, leftOfCandles = 6, candleStep = 18, candleWidth = 12, wickLength = 12;
}

// The preview has random candles, and at least one that falls and one that rises.
KStyleSet::Preview::Preview()
{
    candles = { { .open = 0.2f, .close = 0.8f }, { .open = 0.7f, .close = 0.1f } };        // counted from the top
    auto& random = juce::Random::getSystemRandom();
    while (candles.size() < numCandles)
        candles.push_back ({ random.nextFloat(), random.nextFloat() });
}

// Draws the candles from left to right. Their open and close are given as parts of the height, counted from the top.
void KStyleSet::Preview::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    const auto height = static_cast<float> (getHeight() - 2 * border);
    int x = leftOfCandles;
    for (const auto& [open, close] : candles)
    {
        const bool isFalling = open < close;             // the close stands lower on screen
        const int top = border + static_cast<int> (std::min (open, close) * height);
        const int bottom = border + static_cast<int> (std::max (open, close) * height);
        const juce::Rectangle<int> body (x, top, candleWidth, std::max (bottom - top, 1));
        g.setColour (findColour (isFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        if (styles.isOutlined (isFalling))
            g.drawRect (body);
        else
            g.fillRect (body);
        g.fillRect (x + candleWidth / 2, top - wickLength, 1, wickLength);
        g.fillRect (x + candleWidth / 2, bottom, 1, wickLength);
        x += candleStep;
    }
    g.setColour (juce::Colour (frameColour));
    g.drawRect (getLocalBounds());
}

// The user chooses a style for falling candles (阴线) and one for rising candles (阳线): outlined or filled. The preview follows every choice.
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
        box->addItem ("空心线"_s, CandleStyles::outlined);
        box->addItem ("实心线"_s, CandleStyles::filled);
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
