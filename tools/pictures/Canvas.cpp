#include "Canvas.h"

namespace
{
// JUCE's font scan skips collections, so the face is made of the file itself.
juce::Typeface::Ptr loadFace()
{
    juce::MemoryBlock bytes;
    const juce::File file ("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
    if (! file.loadFileAsData (bytes))
    {
        std::cerr << "Missing font (package fonts-wqy-microhei): " << file.getFullPathName() << std::endl;
        std::exit (1);
    }
    return juce::Typeface::createSystemTypefaceFor (bytes.getData(), bytes.getSize());
}

juce::PathStrokeType rounded (float width)
{
    return { width, juce::PathStrokeType::curved, juce::PathStrokeType::rounded };
}
}

Canvas::Canvas (const PictureSize& size, PictureSkin pictureSkin, int scale)
    : state (size.state)
    , skin (pictureSkin)
    , words (juce::String::fromUTF8 (size.text))
    , whole (0, 0, (float) size.width, (float) size.height)
    , image (juce::Image::ARGB, size.width * scale, size.height * scale, true, juce::SoftwareImageType())
    , g (image)
{
    g.addTransform (juce::AffineTransform::scale ((float) scale));
}

juce::Colour Canvas::choose (juce::uint32 dark, juce::uint32 light) const
{
    return juce::Colour (skin == PictureSkin::dark ? dark : light);
}

juce::Colour Canvas::ink() const
{
    switch (state)
    {
    case PictureState::dim: return quiet();
    case PictureState::over:
    case PictureState::on: return accent();
    case PictureState::down: return accent().darker (0.25f);
    case PictureState::paper: return juce::Colour (0xff808080);
    case PictureState::normal: break;
    }
    return choose (0xffa0a7b9, 0xff808080);
}

void Canvas::line (const juce::String& shape, juce::Colour colour, float width)
{
    g.setColour (colour);
    g.strokePath (juce::Drawable::parseSVGPath (shape), rounded (width));
}

void Canvas::dashes (const juce::String& shape, juce::Colour colour, float dash, float gap, float width)
{
    const float lengths[]{ dash, gap };
    juce::Path dashed;
    juce::PathStrokeType (width).createDashedStroke (dashed, juce::Drawable::parseSVGPath (shape), lengths, 2);
    g.setColour (colour);
    g.fillPath (dashed);
}

void Canvas::fill (const juce::String& shape, const juce::FillType& type)
{
    g.setFillType (type);
    g.fillPath (juce::Drawable::parseSVGPath (shape));
}

void Canvas::disc (float centreX, float centreY, float radius, juce::Colour colour)
{
    g.setColour (colour);
    g.fillEllipse (centreX - radius, centreY - radius, 2 * radius, 2 * radius);
}

void Canvas::ring (float centreX, float centreY, float radius, juce::Colour colour, float width)
{
    g.setColour (colour);
    g.drawEllipse (centreX - radius, centreY - radius, 2 * radius, 2 * radius, width);
}

void Canvas::plate (juce::Rectangle<float> area, float corner, const juce::FillType& type)
{
    g.setFillType (type);
    g.fillRoundedRectangle (area, corner);
}

void Canvas::frame (juce::Rectangle<float> area, float corner, juce::Colour colour, float width)
{
    g.setColour (colour);
    g.drawRoundedRectangle (area.reduced (width / 2), corner, width);
}

void Canvas::text (const juce::String& line, juce::Rectangle<float> area, float height, juce::Colour colour, bool bold)
{
    static const auto face = loadFace();
    juce::Font font (face);
    font.setHeight (height);
    juce::GlyphArrangement glyphs;
    glyphs.addLineOfText (font, line, 0, 0);
    juce::Path shape;
    glyphs.createPath (shape);

    // The left edge and the base line of the strokes stand on whole pixels.
    const auto visible = shape.getBounds();
    const auto left = std::round (area.getCentreX() - visible.getCentreX());
    const auto base = std::round (area.getCentreY() - visible.getCentreY());
    shape.applyTransform (juce::AffineTransform::translation (left, base));
    g.setColour (colour);
    g.fillPath (shape);
    if (bold)
        g.strokePath (shape, juce::PathStrokeType (height / 40));
}

void Canvas::transformed (const juce::AffineTransform& transform, const std::function<void()>& draw)
{
    const juce::Graphics::ScopedSaveState saved (g);
    g.addTransform (transform);
    draw();
}

void Canvas::turned (float degrees, const std::function<void()>& draw)
{
    const auto middle = bounds().getCentre();
    transformed (juce::AffineTransform::rotation (juce::degreesToRadians (degrees), middle.x, middle.y), draw);
}

void Canvas::spare (float centreX, float centreY, float radius, const std::function<void()>& draw)
{
    juce::Path around;
    around.setUsingNonZeroWinding (false);
    around.addRectangle (bounds());
    around.addEllipse (centreX - radius, centreY - radius, 2 * radius, 2 * radius);
    const juce::Graphics::ScopedSaveState saved (g);
    g.reduceClipRegion (around);
    draw();
}

juce::String number (double value)
{
    return juce::String (value, 3) + " ";
}
