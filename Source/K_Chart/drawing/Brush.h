// The free-hand brush: scribbles over the chart that last as long as the brush is open. It begins red and thin each time.
#pragma once

#include "K_Chart/drawing/LineData.h"

class Brush final : public juce::Component
{
public:
    Brush();
    ~Brush() override;

    const LineOption& getStyle() const { return style; }
    void setStyle (const LineOption& newStyle) { style = newStyle; repaint(); }
    void setColour (juce::uint32 argb) { style.colour = argb; repaint(); }
    void setThickness (float thick) { style.thick = thick; repaint(); }
    void setErasing (bool shouldErase);
    void clearStrokes() { strokes.clear(); repaint(); }

    std::function<void()> onErased;                      // one stroke is gone, and the brush draws again

    void mouseMove (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;
    void mouseUp (const juce::MouseEvent& event) override;
    void lookAndFeelChanged() override { updateCursor (false); }
    void paint (juce::Graphics& g) override;

private:
    std::optional<size_t> findStroke (juce::Point<float> place) const;
    void eraseStrokeAt (juce::Point<float> place);
    void updateCursor (bool isOverStroke);
    float getStrokeWidth() const { return style.thick * 2; }                     // twice that of a line with the same setting

    LineOption style;
    std::vector<juce::Path> strokes;
    bool isErasing = false, isDrawing = false;
};

void letUserChangeStyle (Brush& brush);                  // modal

// Three widths and six colours beside the palette.
class CSetBrush final : public juce::Component
{
public:
    explicit CSetBrush (Brush& brush);
    ~CSetBrush() override;

    void showStyle();                                    // after the brush got another style elsewhere

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    class WidthButton;
    struct ColourLook;

    std::vector<std::unique_ptr<WidthButton>> widthButtons;
    std::unique_ptr<ColourLook> look;
    juce::ComboBox colours;
};
