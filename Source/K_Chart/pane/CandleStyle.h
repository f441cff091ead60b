// The dialog that chooses how falling and rising candles are drawn.
#pragma once

#include <optional>

#include "K_Chart/pane/ChartView.h"
#include "widgets/Dialogs.h"

class KStyleSet final : public CBaseMessageComponent
{
public:
    explicit KStyleSet (CandleStyles styles);

    CandleStyles getStyles() const;

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    class Preview final : public juce::Component         // random candles, the same ones for each choice
    {
    public:
        Preview();
        void paint (juce::Graphics&) override;
        CandleStyles styles;

    private:
        struct Candle { float open, close; };            // how far below the top they stand, as parts of the height
        std::vector<Candle> candles;
    };

    juce::Label fallingLabel, risingLabel, previewTitle;
    juce::ComboBox fallingStyle, risingStyle;
    Preview preview;
};

std::optional<CandleStyles> askCandleStyles (CandleStyles styles);               // none: cancelled
