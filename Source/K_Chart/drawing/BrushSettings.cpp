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
    explicit Set_Brush (Brush& edited) : brush (&edited), style (edited.getStyle())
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
            restyleBrush();
        };
        addAndMakeVisible (colour);
        for (size_t i = 0; i < widths.size(); ++i)
        {
            auto& width = widths[i];
            width.setButtonText (LineWidthNames[i]);
            width.setRadioGroupId (34567);
            width.setColour (juce::ToggleButton::textColourId, textColour);
            width.setColour (juce::ToggleButton::tickColourId, textColour);
            const int pixels = (int) i + 1;
            width.setToggleState (juce::roundToInt (style.thick) == pixels, juce::dontSendNotification);
            width.onClick = [this, &width, pixels]
            {
                if (width.getToggleState())
                    style.thick = (float) pixels;
                restyleBrush();
            };
            addAndMakeVisible (width);
        }
        addDialogButtons (*this, ok, cancel, 18);
        setSize (300, 170);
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
    void restyleBrush()
    {
        if (brush != nullptr)
            brush->setStyle (style);
    }

    const SafePointer<Brush> brush;                      // the brush goes when its palette is closed
    LineOption style;
    juce::Label colourLabel { {}, "颜  色"_s }, widthLabel { {}, "粗  细"_s };
    ColorButton colour;
    std::array<juce::ToggleButton, 3> widths;
    CHvButton ok { "确 定"_s }, cancel { "取 消"_s };
};
}

// The strokes of the brush follow while the user tries. Unless he confirms, they get back the style that they had.
void showBrushSettings (Brush& brush)
{
    const auto formerStyle = brush.getStyle();
    const juce::Component::SafePointer<Brush> edited (&brush);                   // the brush goes when its palette is closed
    Set_Brush settings (brush);
    const bool isConfirmed = runComponentInDialog (settings, "画线设置"_s, { 300, 200 }) == dialogOk;
    if (! isConfirmed && edited != nullptr)
        edited->setStyle (formerStyle);
}
