// Draws one picture. Shapes are path texts as SVG knows them ("M4 4 L12 12"), in the pixels of the finished picture.
#pragma once

#include <functional>
#include <map>

#include <juce_gui_basics/juce_gui_basics.h>

#include "PictureList.h"
#include "constants/Literals.h"

enum class PictureSkin { dark, light };

class Canvas
{
public:
    Canvas (const PictureSize& size, PictureSkin skin, int scale);

    const juce::Image& getImage() const { return image; }

    // Colours: those of the skin, and the few that are the same in both.
    juce::Colour choose (juce::uint32 dark, juce::uint32 light) const;
    juce::Colour ink() const;                            // the one colour of a line picture, by its state
    juce::Colour quiet() const { return choose (0xff5a6274, 0xffb4b4b4); }
    juce::Colour accent() const { return choose (0xff169dff, 0xff0078ff); }
    juce::Colour rise() const { return choose (0xffff2d4b, 0xffff2242); }
    juce::Colour fall() const { return choose (0xff01d56a, 0xff379637); }

    static constexpr float lineWidth = 1.5f;

    void line (const juce::String& shape, juce::Colour, float width = lineWidth);
    void line (const juce::String& shape) { line (shape, ink()); }
    void dashes (const juce::String& shape, juce::Colour, float dash, float gap, float width = lineWidth);
    void fill (const juce::String& shape, const juce::FillType&);
    void disc (float centreX, float centreY, float radius, juce::Colour);
    void ring (float centreX, float centreY, float radius, juce::Colour, float width = lineWidth);
    void plate (juce::Rectangle<float> area, float corner, const juce::FillType&);
    void frame (juce::Rectangle<float> area, float corner, juce::Colour, float width = lineWidth);   // inside the area

    // One line of text, its visible part centred in the area.
    void text (const juce::String& line, juce::Rectangle<float> area, float height, juce::Colour, bool bold = false);

    juce::Rectangle<float> bounds() const { return whole; }

    // Whatever is drawn by the function is moved, turned (in degrees around the picture's middle) or scaled.
    void transformed (const juce::AffineTransform&, const std::function<void()>& draw);
    void turned (float degrees, const std::function<void()>& draw);
    void spare (float centreX, float centreY, float radius, const std::function<void()>& draw);     // leaves a round gap

    juce::Graphics& graphics() { return g; }

    const PictureState state;
    const PictureSkin skin;
    const juce::String words;                            // the text of the picture

private:
    const juce::Rectangle<float> whole;
    juce::Image image;
    juce::Graphics g;
};

using Drawings = std::map<juce::String, std::function<void (Canvas&)>>;

// The drawings by name, one file per group.
Drawings windowDrawings();
Drawings controlDrawings();
Drawings messageDrawings();
Drawings sceneDrawings();
Drawings positionDrawings();
Drawings chartDrawings();
Drawings toolDrawings();

juce::String number (double value);                      // for path texts
