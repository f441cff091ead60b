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
    // Makes the controls for the colour and width of the free-hand brush, with which the user draws on a chart. What he
    // has drawn shows each choice at once.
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

        // Choosing a width turns off the others of its group.
        constexpr int groupOfWidths = 1;
        for (size_t i = 0; i < widths.size(); ++i)
        {
            auto& button = widths[i];
            const int thickness = (int) i + 1;
            button.setButtonText (LineWidthNames[i]);
            button.setRadioGroupId (groupOfWidths);
            button.setColour (juce::ToggleButton::textColourId, textColour);
            button.setColour (juce::ToggleButton::tickColourId, textColour);
            button.setToggleState (juce::roundToInt (style.thick) == thickness, juce::dontSendNotification);
            button.onClick = [this, &button, thickness]
            {
                // The toolkit also calls this for the width that was turned off.
                if (button.getToggleState())
                    style.thick = (float) thickness;
                restyleBrush();
            };
            addAndMakeVisible (button);
        }
        constexpr float fontHeight = 18;
        addDialogButtons (*this, ok, cancel, fontHeight);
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

// Opens a window in which the user chooses the colour and width of the brush, with which he draws on the chart by hand.
// What he has drawn shows each choice at once, and goes back to its former style if he cancels.
void letUserChangeStyle (Brush& brush)
{
    const auto formerStyle = brush.getStyle();

    // The user may close the brush while the window is open. This pointer is null then.
    const juce::Component::SafePointer<Brush> brushIfStillOpen (&brush);
    Set_Brush settings (brush);
    const bool isConfirmed = runComponentInDialog (settings, "画线设置"_s, { 300, 200 }) == dialogOk;
    if (! isConfirmed && brushIfStillOpen != nullptr)
        brushIfStillOpen->setStyle (formerStyle);
}
