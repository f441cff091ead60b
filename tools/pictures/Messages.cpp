// Marks of messages, and what stands where nothing is to show. Dialogs are white in both skins.
#include "Canvas.h"

namespace
{
const juce::Colour good{ 0xff01c060 }, bad{ 0xffff2d4b }, warning{ 0xffff9000 };

const char* const tick = "M-5 0.5 L-1.5 4 L5 -3.5";
const char* const crossed = "M-4 -4 L4 4 M4 -4 L-4 4";
const char* const exclaimed = "M0 -5.5 V1.25 M0 5 V5.1";

// A disc as large as the picture with a white sign, drawn for a disc of radius 12.
void disc (Canvas& c, juce::Colour colour, const char* sign)
{
    const auto middle = c.bounds().getCentre();
    c.disc (middle.x, middle.y, middle.x - 1, colour);
    c.transformed (juce::AffineTransform::scale (middle.x / 13).translated (middle.x, middle.y),
                   [&] { c.line (sign, juce::Colours::white, 2); });
}

void large (Canvas& c, juce::Colour colour, const char* sign)
{
    c.disc (40, 40, 38, colour.withAlpha (0.14f));
    c.disc (40, 40, 30, colour);
    c.transformed (juce::AffineTransform::scale (2.6f).translated (40, 40), [&] { c.line (sign, juce::Colours::white, 1.7f); });
}

void loading (Canvas& c)
{
    constexpr int pieces = 60; // an open ring that fades towards its tail
    for (int piece = 0; piece < pieces; ++piece)
    {
        const float angle = juce::MathConstants<float>::twoPi * 0.82f * (float) piece / pieces;
        juce::Path arc;
        arc.addCentredArc (20, 20, 16, 16, 0, angle, angle + 0.10f, true);
        c.graphics().setColour (c.accent().withAlpha ((float) (piece + 1) / pieces));
        c.graphics().strokePath (arc, juce::PathStrokeType (3));
    }
    const float end = juce::MathConstants<float>::twoPi * 0.82f + 0.05f;
    c.disc (20 + 16 * std::sin (end), 20 - 16 * std::cos (end), 1.5f, c.accent());
}

struct Sheet
{
    juce::Colour body, edge, detail;
};

Sheet sheetColours (const Canvas& c)
{
    if (c.state == PictureState::paper)
        return { juce::Colour (0xfff5f7fa), juce::Colour (0xffb4bccb), juce::Colour (0xffd4dae4) };
    return { c.choose (0xff252b34, 0xfff5f7fa), c.choose (0xff5a6274, 0xffb4bccb), c.choose (0xff3a4253, 0xffd4dae4) };
}

// A sheet of 48 x 60 with a folded corner, its upper left corner at (0, 0).
void sheet (Canvas& c, bool filled)
{
    const auto colours = sheetColours (c);
    c.fill ("M0.75 3 Q0.75 0.75 3 0.75 H34 L47.25 14 V57 Q47.25 59.25 45 59.25 H3 Q0.75 59.25 0.75 57 Z", colours.body);
    c.line ("M0.75 3 Q0.75 0.75 3 0.75 H34 L47.25 14 V57 Q47.25 59.25 45 59.25 H3 Q0.75 59.25 0.75 57 Z M34 0.75 V14 H47.25",
            colours.edge);
    if (filled)
        c.line ("M10 24.5 H38 M10 33.5 H38 M10 42.5 H27", colours.detail, 3);
}

void placed (Canvas& c, float x, float y, const std::function<void()>& draw)
{
    c.transformed (juce::AffineTransform::translation (x, y), draw);
}

void addStock (Canvas& c)
{
    c.dashes (
        "M4.75 0.75 H155.25 Q159.25 0.75 159.25 4.75 V115.25 Q159.25 119.25 155.25 119.25 H4.75 Q0.75 119.25 0.75 115.25 V4.75 "
        "Q0.75 0.75 4.75 0.75 Z",
        c.state == PictureState::over ? c.accent() : c.quiet(), 5, 5);
    c.line ("M80 30 V62 M64 46 H96", c.ink(), 3);
    c.text (c.words, { 0, 74, 160, 28 }, 20, c.state == PictureState::over ? c.accent() : c.choose (0xffc8cedb, 0xff505050));
}
}

Drawings messageDrawings()
{
    return {
        { "success disc", [] (Canvas& c) { disc (c, good, tick); } },
        { "failure disc", [] (Canvas& c) { disc (c, bad, crossed); } },
        { "warning disc", [] (Canvas& c) { disc (c, warning, exclaimed); } },
        { "warning triangle",
          [] (Canvas& c)
          {
              c.fill ("M18 3 L33 27 H3 Z", warning);
              c.line ("M18 3 L33 27 H3 Z", warning, 4);
              c.line ("M18 11 V18.5 M18 23.4 V23.5", juce::Colours::white, 2.5f);
          } },
        { "large success", [] (Canvas& c) { large (c, good, tick); } },
        { "large failure", [] (Canvas& c) { large (c, bad, crossed); } },
        { "large warning", [] (Canvas& c) { large (c, warning, exclaimed); } },
        { "loading", loading },
        { "empty sheet",
          [] (Canvas& c)
          {
              c.fill ("M20 80 A40 5 0 0 0 100 80 A40 5 0 0 0 20 80 Z", sheetColours (c).detail.withAlpha (0.5f));
              placed (c, 36, 18, [&] { sheet (c, true); });
          } },
        { "searched sheet",
          [] (Canvas& c)
          {
              c.fill ("M20 80 A40 5 0 0 0 100 80 A40 5 0 0 0 20 80 Z", sheetColours (c).detail.withAlpha (0.5f));
              placed (c, 32, 18, [&] { sheet (c, true); });
              c.disc (78, 54, 14, sheetColours (c).body);
              c.ring (78, 54, 13, c.accent(), 2.5f);
              c.line ("M87.5 63.5 L97 73", c.accent(), 4);
          } },
        { "no formulas",
          [] (Canvas& c)
          {
              c.fill ("M35 106 A45 6 0 0 0 125 106 A45 6 0 0 0 35 106 Z", sheetColours (c).detail.withAlpha (0.5f));
              c.transformed (juce::AffineTransform::scale (1.4f).translated (46, 20), [&] { sheet (c, false); });
              c.line ("M60 80 L71 66 L80 73 L99 53", juce::Colour (0xffb4bccb), 3);
          } },
        { "upload",
          [] (Canvas& c)
          {
              placed (c, 36, 10, [&] { sheet (c, false); });
              c.disc (60, 66, 17, juce::Colours::white);
              c.disc (60, 66, 15, c.accent());
              c.line ("M60 73 V59.5 M54.5 65 L60 59.5 L65.5 65", juce::Colours::white, 2.5f);
          } },
        { "add stock", addStock },
    };
}
