#include "look_support.h"

#include "widgets/Fonts.h"
#include "widgets/QuickRenderer.h"

namespace
{
using LookFonts = LookTest;

float getInk (const juce::Font& font, const juce::String& text)       // how much of an image the text covers
{
    juce::Image image (juce::Image::SingleChannel, 200, 60, true);
    const auto renderer = makeRenderer (image, {}, image.getBounds());
    juce::Graphics g (*renderer);
    g.setFont (font);
    drawText (g, text, 0, 0, 200, 60, juce::Justification::centred);
    float ink = 0.0f;
    for (int y = 0; y < 60; ++y)
        for (int x = 0; x < 200; ++x)
            ink += image.getPixelAt (x, y).getFloatAlpha();
    return ink;
}
}

TEST_F (LookFonts, EveryNameHasChineseCharacters)
{
    for (auto& name : { "微软雅黑"_s, "Microsoft YaHei"_s, "Arial"_s, "SimSun"_s, "宋体"_s, "黑体"_s, "楷体"_s, "仿宋"_s, "Unknown"_s })
    {
        const juce::Font font (name, 30.0f, juce::Font::plain);
        EXPECT_GT (getInk (font, "鑫"_s), 1.5f * getInk (font, "一"_s)) << name;       // not the same empty box
    }
    EXPECT_NE (getInk ({ "宋体"_s, 30.0f, 0 }, "鑫"_s), getInk ({ "黑体"_s, 30.0f, 0 }, "鑫"_s));
}

TEST_F (LookFonts, BoldIsThickerAndTakesTheSameRoom)
{
    const auto plain = makeYaHeiFont (18.0f), bold = makeYaHeiFont (18.0f, juce::Font::bold);
    EXPECT_GT (getInk (bold, "自选股"_s), 1.1f * getInk (plain, "自选股"_s));
    EXPECT_EQ (getTextWidth (bold, "自选股"_s), getTextWidth (plain, "自选股"_s));
}

// In a region that isn't made of rectangles, the toolkit fills the outlines of the characters.
TEST_F (LookFonts, CharactersStandWhereTheToolkitFillsTheirOutlines)
{
    for (const float scale : { 1.0f, 1.25f, 2.0f })
        for (const int style : { juce::Font::plain, juce::Font::bold })
        {
            const auto draw = [scale, style] (juce::Colour ink, bool byToolkit, juce::Image::PixelFormat format = juce::Image::ARGB)
            {
                juce::Image image (format, 400, 100, true, juce::SoftwareImageType());
                const auto renderer = makeRenderer (image, {}, image.getBounds());
                juce::Graphics g (*renderer);
                g.addTransform (juce::AffineTransform::scale (scale));
                juce::Path everything;
                everything.addEllipse (-1000, -1000, 3000, 3000);
                if (byToolkit)
                    g.reduceClipRegion (everything);
                g.setFont (makeYaHeiFont (17.0f, style));
                g.setColour (ink);
                g.drawSingleLineText ("自选股 MACD 35.07"_s, 7, 40);
                return image;
            };
            const auto expected = draw (juce::Colours::black, true), dark = draw (juce::Colours::black, false),
                       light = draw (juce::Colours::white, false);
            const auto onBlack = draw (juce::Colours::white, false, juce::Image::RGB);
            float ink = 0, difference = 0, strengthened = 0;
            for (int x = 0; x < 400; ++x)
                for (int y = 0; y < 100; ++y)
                {
                    const float covered = expected.getPixelAt (x, y).getFloatAlpha();
                    ink += covered;
                    difference += std::abs (dark.getPixelAt (x, y).getFloatAlpha() - covered);
                    strengthened += light.getPixelAt (x, y).getFloatAlpha();
                    ASSERT_NEAR (onBlack.getPixelAt (x, y).getRed(), light.getPixelAt (x, y).getAlpha(), 2);
                }
            EXPECT_GT (ink, 100);
            EXPECT_LT (difference, 0.08f * ink) << "scale " << scale << ", style " << style;
            if (style == juce::Font::plain)
                EXPECT_GT (strengthened, 1.05f * ink) << "light letters would look thin";
            else
                EXPECT_NEAR (strengthened, ink, 0.05f * ink) << "gaps in 停 would be filled";
        }
}

TEST_F (LookFonts, DigitsHaveOneWidth)
{
    const auto font = makeYaHeiFont (17.0f);
    for (auto digit : juce::StringArray { "0", "1", "2", "3", "4", "5", "6", "7", "8", "9" })
        EXPECT_FLOAT_EQ (getExactTextWidth (font, digit), getExactTextWidth (font, "0"));
}

TEST_F (LookFonts, LinesBreakWhereChineseAndLatinMay)
{
    const auto font = makeYaHeiFont (20.0f);
    const float four = getExactTextWidth (font, "股票股票"_s) + 1.0f;
    const struct { juce::String text; juce::StringArray lines; } cases[] = {
        { {}, { "" } },
        { "股票"_s, { "股票"_s } },
        { "股票代码名称"_s, { "股票代码"_s, "名称"_s } },
        { "股票代码，名称"_s, { "股票代"_s, "码，名称"_s } },        // no comma at a line's start
        { "股票\n代码"_s, { "股票"_s, "代码"_s } },
        { "to go home"_s, { "to go"_s, "home"_s } }
    };
    for (auto& test : cases)
    {
        const auto lines = wrapText (font, test.text, four);
        EXPECT_EQ (lines.joinIntoString ("|"), test.lines.joinIntoString ("|"));
        for (auto& line : lines)
            EXPECT_LE (getExactTextWidth (font, line), four) << line;
    }
    EXPECT_GT (wrapText (font, "wwwwwwwwwwwwwwww", four).size(), 1);         // a word that fits nowhere is split
}

TEST_F (LookFonts, LongTextsEndWithDots)
{
    const auto font = makeYaHeiFont (16.0f);
    const auto draw = [&font] (const juce::String& text, float width, bool hasDots)
    {
        juce::Image image (juce::Image::ARGB, 200, 40, true, juce::SoftwareImageType());
        const auto renderer = makeRenderer (image, {}, image.getBounds());
        juce::Graphics g (*renderer);
        g.setFont (font);
        drawText (g, text, juce::Rectangle<float> (5, 5, width, 30), juce::Justification::centredLeft, hasDots);
        return image;
    };
    struct { juce::String text, room; float more; bool hasDots; juce::String shown; } const cases[] = {
        { "融资余额"_s, "融资余额"_s, -0.9f, true, "融资余额"_s },               // rather a little over the edge than without its last letter
        { "融资余额"_s, "融资余额"_s, -2, true, "融资..."_s },
        { "融资余额"_s, "融资余额"_s, -2, false, "融资余"_s },
        { "融资融券余额"_s, "融资融..."_s, -1, true, "融资..."_s },
        { "涨幅榜"_s, "涨幅榜"_s, -2, true, "涨幅"_s },                          // too short for dots
        { "MACD(12,26,9)"_s, "MACD(1..."_s, 1, true, "MACD(1..."_s },
    };
    for (const auto& test : cases)
    {
        const auto shown = draw (test.text, getExactTextWidth (font, test.room) + test.more, test.hasDots), expected = draw (test.shown, 190, false);
        int numDifferent = 0;
        for (int x = 0; x < 200; ++x)
            for (int y = 0; y < 40; ++y)
                numDifferent += shown.getPixelAt (x, y) != expected.getPixelAt (x, y);
        EXPECT_EQ (numDifferent, 0) << test.text << " in the room of " << test.room << " must be " << test.shown;
    }
}
