// The window 画线设置 while the free-hand brush is open: its colour and width.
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
    // Controls for the colour and width of the free-hand brush, whose strokes show each choice at once.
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
        constexpr int groupOfWidths = 1;                 // choosing a width turns off the others of its group
        for (size_t i = 0; i < widths.size(); ++i)
        {
            auto& width = widths[i];
            const int pixels = (int) i + 1;
            width.setButtonText (LineWidthNames[i]);
            width.setRadioGroupId (groupOfWidths);
            width.setColour (juce::ToggleButton::textColourId, textColour);
            width.setColour (juce::ToggleButton::tickColourId, textColour);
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
        constexpr int firstRow = 30, secondRow = 80, left = 20, afterLabels = 90, height = 30;
        colourLabel.setBounds (left, firstRow, 60, height);
        colour.setBounds (afterLabels, firstRow, height, height);
        widthLabel.setBounds (left, secondRow, 60, height);
        for (int i = 0; i < (int) widths.size(); ++i)
            widths[(size_t) i].setBounds (afterLabels + 60 * i, secondRow, 60, height);
        ok.setBounds (getWidth() - 170, getHeight() - 40, 70, height);
        cancel.setBounds (getWidth() - 90, getHeight() - 40, 70, height);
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

// Lets the user choose the colour and width of the brush. The strokes show each choice at once, and go back to their former style if he cancels.
void letUserChangeStyle (Brush& brush)
{
    const auto formerStyle = brush.getStyle();
    const juce::Component::SafePointer<Brush> edited (&brush);                   // the user may close the palette with its brush meanwhile
    Set_Brush settings (brush);
    const bool isConfirmed = runComponentInDialog (settings, "画线设置"_s, { 300, 200 }) == dialogOk;
    if (! isConfirmed && edited != nullptr)
        edited->setStyle (formerStyle);
}
