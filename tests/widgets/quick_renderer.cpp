#include <gtest/gtest.h>

#include "widgets/LargePictures.h"
#include "widgets/QuickRenderer.h"

namespace
{
// Stripes at the left, a curve that leaves the component at the right.
class Drawing final : public juce::Component
{
public:
    explicit Drawing (bool opaque)
    {
        setOpaque (opaque);
        setBounds (3, 5, 300, 200);
    }

    void paint (juce::Graphics& g) override
    {
        if (isOpaque())
            g.fillAll (juce::Colours::black);
        g.setColour (juce::Colours::white);
        for (int y = -5; y < 250; y += 9)
            g.fillRect (-5, y, 93, 4);
        juce::Path path;
        path.startNewSubPath (100, 100);
        for (int i = 0; i < 60; ++i)
            path.lineTo (100 + (float) i * 4, 100 + 110 * std::sin ((float) i * 0.4f));
        strokeLine (g, path, juce::PathStrokeType (1.0f, juce::PathStrokeType::mitered, juce::PathStrokeType::butt));

        g.reduceClipRegion (getLocalBounds().translated (2 * getWidth(), 0));    // nothing is left to paint on
        for (const float alpha : { 1.0f, 0.5f })
        {
            g.setColour (juce::Colours::white.withAlpha (alpha));
            g.fillRect (getLocalBounds());
        }
    }
};

juce::Image paintWindow (juce::Component& content, float scale, bool byToolkit = false, juce::Point<int> from = {})
{
    const auto area = (juce::Rectangle<int> (310, 210) * scale).withTrimmedLeft (from.x).withTrimmedTop (from.y);
    juce::Image image (juce::Image::ARGB, area.getWidth(), area.getHeight(), true, juce::SoftwareImageType());
    const auto renderer = byToolkit ? std::make_unique<juce::LowLevelGraphicsSoftwareRenderer> (image)
                                    : makeRenderer (image, -from, image.getBounds());
    juce::Graphics g (*renderer);
    g.addTransform (juce::AffineTransform::scale (scale));
    juce::Component window;
    window.setSize (310, 210);
    window.addAndMakeVisible (content);
    window.paintEntireComponent (g, true);
    return image;
}

float lightOf (juce::Colour colour) { return colour.getFloatAlpha() * colour.getBrightness(); }

constexpr float scales[] { 1, 1.25f, 1.5f, 1.75f, 2 }, stripesEnd = 97;
}

TEST (QuickRenderer, DrawsWhatTheToolkitDraws)
{
    for (const float scale : scales)
        for (const bool isOpaque : { true, false })
        {
            Drawing drawing (isOpaque);
            const auto expected = paintWindow (drawing, scale, true), quick = paintWindow (drawing, scale);
            float difference = 0, light = 0;
            for (int y = 0; y < quick.getHeight(); ++y)
                for (int x = 0; x < quick.getWidth(); ++x)
                {
                    const auto one = expected.getPixelAt (x, y), other = quick.getPixelAt (x, y);
                    const bool isCurve = x > stripesEnd * scale, hasSameEdges = scale == std::floor (scale);
                    ASSERT_TRUE (isCurve || ! hasSameEdges || one == other) << x << ", " << y << " at scale " << scale;
                    ASSERT_TRUE (! isOpaque || ! hasSameEdges || one.getAlpha() == other.getAlpha()) << x << ", " << y << " at scale " << scale;
                    difference += isCurve ? std::abs (lightOf (one) - lightOf (other)) : 0;
                    light += isCurve ? lightOf (one) : 0;
                }
            EXPECT_LT (difference, light * 0.1) << "scale " << scale;
        }
}

// Cells that are painted after the lines between them, as rectangles or as components.
TEST (QuickRenderer, NeighboursLeaveThinLinesAlone)
{
    constexpr int numRows = 20;
    struct Cell final : juce::Component { void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::black); } };
    struct Table final : juce::Component
    {
        Table()
        {
            for (int i = 0; i < numRows; ++i)
            {
                addAndMakeVisible (cells[i]);
                cells[i].setBounds (150, 7 * i, 150, 6);
            }
            setBounds (0, 0, 300, 7 * numRows);
        }
        void paint (juce::Graphics& g) override
        {
            g.fillAll (juce::Colours::white);
            g.setColour (juce::Colours::black);
            for (int i = 0; i < numRows; ++i)
                g.fillRect (0, 7 * i, 150, 6);
        }
        Cell cells[numRows];
    };
    for (const float scale : scales)
    {
        Table table;
        const auto picture = paintWindow (table, scale);
        for (const float x : { 50.0f, 250.0f })
        {
            int numLines = 0, former = 0;
            for (int y = 0; y < (int) (table.getHeight() * scale); ++y)
            {
                const auto light = (int) picture.getPixelAt ((int) (x * scale), y).getRed();
                ASSERT_TRUE (light == 0 || light == 255) << "soft at scale " << scale;
                numLines += light > former;
                former = light;
            }
            EXPECT_EQ (numLines, numRows) << "scale " << scale;
        }
    }
}

TEST (QuickRenderer, ThinLinesAreEquallyThick)
{
    struct Lines final : juce::Component
    {
        void paint (juce::Graphics& g) override
        {
            g.fillAll (juce::Colours::black);
            g.setColour (juce::Colours::white);
            for (int y = 3; y < getHeight(); y += 7)
                g.fillRect (0, y, getWidth(), 1);
        }
    } lines;
    lines.setBounds (0, 0, 300, 200);
    for (const float scale : scales)
    {
        const auto picture = paintWindow (lines, scale * 0.9998f);               // as in a window that isn't a whole number of its own pixels wide
        std::set<int> thicknesses;
        for (int y = 0, thickness = 0; y < (int) (200 * scale); ++y)
            if (picture.getPixelAt (50, y).getRed() > 0)
                ++thickness;
            else if (thickness > 0)
                thicknesses.insert (std::exchange (thickness, 0));
        EXPECT_EQ (thicknesses, std::set { (int) std::lround (scale) });
    }
}

// An indicator's values can lie far beyond the range that its pane shows.
TEST (QuickRenderer, DrawsWhatIsOnThePictureOfAnEndlessLine)
{
    constexpr float farAway = 4.0e10f;
    juce::Image image (juce::Image::ARGB, 40, 40, true, juce::SoftwareImageType());
    const auto renderer = makeRenderer (image, {}, image.getBounds());
    juce::Graphics g (*renderer);
    g.setColour (juce::Colours::white);
    const auto draw = [&g] (juce::Line<float> line)
    {
        juce::Path path;
        path.startNewSubPath (line.getStart());
        path.lineTo (line.getEnd());
        strokeLine (g, path, juce::PathStrokeType (1.0f));
    };
    for (const float sign : { 1.0f, -1.0f })
    {
        draw ({ 10.5f, sign * farAway, 12.5f, sign * 2 * farAway });
        draw ({ sign * farAway, 10.5f, sign * 2 * farAway, 12.5f });
    }
    draw ({ 20.5f, 20, 22.5f, farAway });
    for (int x = 0; x < 40; ++x)
        for (int y = 0; y < 40; ++y)
            ASSERT_EQ (image.getPixelAt (x, y).getAlpha(), x == 20 && y >= 20 ? 255 : 0) << x << ", " << y;
}

TEST (QuickRenderer, PaintsPicturesFromLargerOnesWhereTheScreenHasAScale)
{
    juce::Image large (juce::Image::ARGB, 8, 4, true, juce::SoftwareImageType());
    for (int x = 0; x < 8; ++x)
        for (int y = 0; y < 4; ++y)
            large.setPixelAt (x, y, (x + y) % 2 == 0 ? juce::Colours::red : juce::Colours::blue);
    const auto folder = juce::File::getCurrentWorkingDirectory();
    ASSERT_TRUE (folder.getChildFile ("large").createDirectory().wasOk());
    juce::FileOutputStream stream (folder.getChildFile ("large/chess.png"));
    ASSERT_TRUE (juce::PNGImageFormat().writeImageToStream (large, stream));
    stream.flush();

    struct Shown : juce::Component
    {
        void paint (juce::Graphics& g) override
        {
            g.drawImageAt (picture, 3, 5);
            g.drawImageAt (cutPicture (picture, { 2, 0, 2, 2 }), 23, 5);
        }
        juce::Image picture { juce::Image::ARGB, 4, 2, true, juce::SoftwareImageType() };
    } shown;
    shown.picture.clear (shown.picture.getBounds(), juce::Colours::green);
    linkDoubleSizeCopy (shown.picture, folder.getChildFile ("chess.png"));
    shown.setSize (100, 100);

    const auto plain = paintWindow (shown, 1), twice = paintWindow (shown, 2);
    EXPECT_EQ (plain.getPixelAt (4, 6), juce::Colours::green);
    for (int x = 0; x < 8; ++x)
        for (int y = 0; y < 4; ++y)
        {
            EXPECT_EQ (twice.getPixelAt (6 + x, 10 + y), large.getPixelAt (x, y)) << x << ", " << y;
            EXPECT_EQ (twice.getPixelAt (46 + x % 4, 10 + y), large.getPixelAt (4 + x % 4, y)) << x << ", " << y;
        }
}

// To the pixel: otherwise, parts that are painted anew would leave traces.
TEST (KeptPicture, IsWhatItsComponentWouldPaint)
{
    for (const float scale : scales)
        for (const bool isOpaque : { true, false })
        {
            Drawing drawing (isOpaque), kept (isOpaque);
            cachePaintedContent (kept);
            const auto expected = paintWindow (drawing, scale), first = paintWindow (kept, scale);
            kept.repaint (100, 50, 40, 60);
            kept.repaint (0, 0, 10, 200);
            const auto again = paintWindow (kept, scale), part = paintWindow (kept, scale, false, { 11, 11 });
            for (int y = 0; y < first.getHeight(); ++y)
                for (int x = 0; x < first.getWidth(); ++x)
                {
                    const float light = lightOf (expected.getPixelAt (x, y));
                    ASSERT_NEAR (lightOf (first.getPixelAt (x, y)), light, 0.01f) << x << ", " << y << " at scale " << scale;
                    ASSERT_NEAR (lightOf (again.getPixelAt (x, y)), light, 0.01f) << x << ", " << y << " at scale " << scale;
                    ASSERT_TRUE (x < 11 || y < 11 || std::abs (lightOf (part.getPixelAt (x - 11, y - 11)) - light) < 0.01f)
                        << x << ", " << y << " at scale " << scale;
                }
        }
}

// After a change, the component is painted without its kept picture. The next time, the picture must show the change, too.
TEST (KeptPicture, ShowsTheLatestContent)
{
    struct Ground final : juce::Component
    {
        void paint (juce::Graphics& g) override { g.fillAll (colour); }
        juce::Colour colour;
    } ground;
    ground.setOpaque (true);
    cachePaintedContent (ground);
    juce::Component window;
    window.addAndMakeVisible (ground);
    window.setSize (20, 20);
    ground.setSize (20, 20);
    for (const auto colour : { juce::Colours::red, juce::Colours::green, juce::Colours::blue })
    {
        ground.colour = colour;
        ground.repaint();
        for (int time = 1; time <= 2; ++time)
        {
            juce::Image image (juce::Image::ARGB, 20, 20, true, juce::SoftwareImageType());
            const auto renderer = makeRenderer (image, {}, image.getBounds());
            juce::Graphics g (*renderer);
            window.paintEntireComponent (g, true);
            ASSERT_EQ (image.getPixelAt (5, 5), colour) << "painted for the " << time << ". time";
        }
    }
}
