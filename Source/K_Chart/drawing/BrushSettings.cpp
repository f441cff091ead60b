#include "K_Chart/drawing/BrushSettings.h"

#include "K_Chart/drawing/Brush.h"
#include "K_Chart/drawing/StyleControls.h"
#include "constants/Labels.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
const juce::Colour textColour (0xff333333);

class Set_Brush final : public juce::Component
{
public:
    explicit Set_Brush (Brush& edited) : brush (&edited), before (edited.getStyle()), style (before)
    {
        for (auto* label : { &colourLabel, &widthLabel })
        {
            label->setFont (makeYaHeiFont (18.0f));
            label->setColour (juce::Label::textColourId, textColour);
            addAndMakeVisible (*label);
        }
        colour.setColour (juce::Colour (style.colour));
        colour.onColour = [this] (juce::Colour chosen)
        {
            style.colour = chosen.getARGB();
            show (style);
        };
        addAndMakeVisible (colour);
        for (size_t i = 0; i < widths.size(); ++i)
        {
            auto& width = widths[i];
            width.setButtonText (LineWidthNames[i]);
            width.setRadioGroupId (34567);
            width.setColour (juce::ToggleButton::textColourId, textColour);
            width.setColour (juce::ToggleButton::tickColourId, textColour);
            width.setToggleState (juce::roundToInt (style.thick) == (int) i + 1, juce::dontSendNotification);
            width.onClick = [this, i]
            {
                if (widths[i].getToggleState())
                    style.thick = (float) i + 1;
                show (style);
            };
            addAndMakeVisible (width);
        }
        styleDialogButtons (ok, cancel, 18);
        ok.onClick = [this]
        {
            confirmed = true;
            endDialog (*this, dialogOk);
        };
        cancel.onClick = [this] { endDialog (*this, dialogCancel); };
        addAndMakeVisible (ok);
        addAndMakeVisible (cancel);
        setSize (300, 170);
    }

    ~Set_Brush() override
    {
        if (! confirmed)
            show (before);
    }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colour (0xfffafafa)); }

    void resized() override
    {
        constexpr int row = 30, left = 20, gap = 10, labelWidth = 60;
        colourLabel.setBounds (left, 30, labelWidth, row);
        colour.setBounds (left + labelWidth + gap, 30, row, row);
        widthLabel.setBounds (left, 80, labelWidth, row);
        for (int i = 0; i < (int) widths.size(); ++i)
            widths[(size_t) i].setBounds (left + labelWidth + gap + 60 * i, 80, 60, row);
        ok.setBounds (getWidth() - 170, getHeight() - 40, 70, row);
        cancel.setBounds (getWidth() - 90, getHeight() - 40, 70, row);
    }

private:
    void show (const LineOption& shown)
    {
        if (brush != nullptr)
            brush->setStyle (shown);
    }

    const SafePointer<Brush> brush;                      // the brush goes when its palette is closed
    const LineOption before;
    LineOption style;
    juce::Label colourLabel { {}, "颜  色"_s }, widthLabel { {}, "粗  细"_s };
    ColorButton colour;
    std::array<juce::ToggleButton, 3> widths;
    CHvButton ok { "确 定"_s }, cancel { "取 消"_s };
    bool confirmed = false;
};
}

void showBrushSettings (Brush& brush)
{
    Set_Brush settings (brush);
    runComponentInDialog (settings, "画线设置"_s, { 300, 200 });
}
