// The banner and gauges of the position page, and the marks of the gain statistics.
#include "Canvas.h"

namespace
{
const juce::Colour lamp{ 0xffffb04a }; // the places of the house that are lit

// A coin and an arrow on white, since they stand on a red or a green field.
void gain (Canvas& c, juce::Colour colour, bool up)
{
    c.disc (20, 20, 19, juce::Colours::white);
    for (const float y : { 25.0f, 21.0f, 17.0f })
    {
        c.fill ("M7 " + number (y) + "A6.5 2.75 0 0 1 20 " + number (y) + "V" + number (y + 3) + "A6.5 2.75 0 0 1 7 "
                    + number (y + 3) + "Z",
                juce::Colour (0xffe89c18));
        c.fill ("M7 " + number (y) + "A6.5 2.75 0 1 1 20 " + number (y) + "A6.5 2.75 0 1 1 7 " + number (y) + "Z",
                juce::Colour (0xffffc83c));
    }
    c.line (up ? "M27.5 29 V12.5 M22.75 17 L27.5 12.25 L32.25 17" : "M27.5 11.5 V28 M22.75 23.5 L27.5 28.25 L32.25 23.5", colour,
            3);
}

void night (Canvas& c)
{
    c.plate (c.bounds(), 0, juce::ColourGradient::vertical (juce::Colour (0xff0b1a36), 0.0f, juce::Colour (0xff1c4a86), 300.0f));
    c.fill ("M0 300 V232 L150 176 L260 214 L420 138 L560 222 L700 186 L860 236 L1010 150 L1130 204 L1260 164 L1400 226 V300 Z",
            juce::Colour (0x14ffffff));
    c.fill ("M0 300 V264 L200 222 L380 258 L600 216 L790 266 L960 228 L1180 262 L1400 218 V300 Z", juce::Colour (0x14ffffff));
}

void house (Canvas& c)
{
    const auto edge = juce::Colour (0xff9cc4f0);
    c.fill ("M95.5 5 L187 47 H183.5 V193 H7.5 V47 H4 Z", juce::Colour (0x1effffff));
    c.line ("M4 47 L95.5 5 L187 47", edge, 3);
    c.line ("M7.5 49 V193.5 H183.5 V49", edge, 2);
    for (const float y : { 54.0f, 99.0f, 144.0f })
        for (const float x : { 15.0f, 70.0f, 125.0f })
            c.frame ({ x, y, 50, 41 }, 3, juce::Colour (0x809cc4f0), 1);
}

struct Step
{
    float end;
    juce::uint32 colour;
}; // up to this score of -100 ... 100

void gauge (Canvas& c, std::initializer_list<Step> steps)
{
    constexpr float centre = 87, radius = 84, width = 6, gap = 0.012f;
    const auto angleOf = [] (float score) { return juce::MathConstants<float>::pi * (score / 200); }; // 0 is the top
    float start = -100;
    for (const auto& step : steps)
    {
        juce::Path arc;
        arc.addCentredArc (centre, centre, radius, radius, 0, angleOf (start) + (start > -100 ? gap : 0),
                           angleOf (step.end) - (step.end < 100 ? gap : 0), true);
        c.graphics().setColour (juce::Colour (step.colour));
        c.graphics().strokePath (arc, juce::PathStrokeType (width));
        start = step.end;
    }
}

constexpr juce::uint32 veryLow = 0xff418c51, low = 0xff97dd99, middle = 0xfffcc792, high = 0xffff7070, veryHigh = 0xffd10000;
}

Drawings positionDrawings()
{
    return {
        { "gain", [] (Canvas& c) { gain (c, juce::Colour (0xffff2d4b), true); } },
        { "loss", [] (Canvas& c) { gain (c, juce::Colour (0xff00a850), false); } },
        { "night", night },
        { "position house", house },
        { "position place",
          [] (Canvas& c) {
              c.plate (c.bounds(), 3, juce::ColourGradient::vertical (lamp.brighter (0.25f), 0.0f, lamp.darker (0.15f), 41.0f));
          } },
        { "position text",
          [] (Canvas& c) { c.text (c.words, c.bounds(), 62, c.state == PictureState::on ? lamp : juce::Colours::white); } },
        { "gauge emotion",
          [] (Canvas& c) {
              gauge (c, { { -80, veryLow }, { -50, low }, { 50, middle }, { 80, high }, { 100, veryHigh } });
          } },
        { "gauge trend",
          [] (Canvas& c) {
              gauge (c, { { -33.3f, veryLow }, { 33.3f, middle }, { 100, veryHigh } });
          } },
        { "gauge performance",
          [] (Canvas& c) {
              gauge (c, { { -80, veryLow }, { 80, middle }, { 100, veryHigh } });
          } },
        { "gauge fundamentals",
          [] (Canvas& c) {
              gauge (c, { { -80, veryLow }, { -40, low }, { 40, middle }, { 80, high }, { 100, veryHigh } });
          } },
    };
}
