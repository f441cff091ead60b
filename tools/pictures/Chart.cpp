// Small icons that lie over charts and beside indicators, and the sheet of icons that formulas draw.
#include "Canvas.h"

namespace
{
const juce::Colour orange{ 0xffff6600 };
constexpr int iconSide = 20;

void formulaIcons (Canvas& c)
{
    const auto red = c.rise(), green = c.fall(), white = juce::Colours::white;
    const auto yellow = c.choose (0xffffc83c, 0xfff0a000), blue = c.accent();
    const auto face = [&c, yellow] (const char* mouth)
    {
        c.disc (10, 10, 8, yellow);
        c.disc (7, 8, 1.2f, juce::Colour (0xff4a3000));
        c.disc (13, 8, 1.2f, juce::Colour (0xff4a3000));
        c.line (mouth, juce::Colour (0xff4a3000));
    };
    const auto letter = [&c, white] (const char* text, juce::Colour ground)
    {
        c.plate ({ 2, 2, 16, 16 }, 3, ground);
        c.text (text, { 2, 2, 16, 16 }, 18, white, true);
    };

    const std::function<void()> icons[]{
        [&] { c.fill ("M10 2 L17 10 H13 V18 H7 V10 H3 Z", red); },
        [&] { c.fill ("M10 18 L17 10 H13 V2 H7 V10 H3 Z", green); },
        [&]
        {
            c.line ("M4.75 2.5 V17.5", red);
            c.fill ("M5 3 H16.5 L13.5 7 L16.5 11 H5 Z", red);
        },
        [&]
        {
            c.line ("M4.75 2.5 V17.5", green);
            c.fill ("M5 3 H16.5 L13.5 7 L16.5 11 H5 Z", green);
        },
        [&] {
            c.fill ("M10 1.5 L12.6 7.1 L18.6 7.8 L14.1 11.9 L15.3 17.9 L10 14.9 L4.7 17.9 L5.9 11.9 L1.4 7.8 L7.4 7.1 Z", yellow);
        },
        [&] { c.disc (10, 10, 6, red); },
        [&] { c.disc (10, 10, 6, green); },
        [&] { c.line ("M4.5 4.5 L15.5 15.5 M15.5 4.5 L4.5 15.5", red, 2.5f); },
        [&] { c.line ("M3.5 10.5 L8 15 L16.5 5.5", green, 2.5f); },
        [&] { c.line ("M10 3 V17 M3 10 H17", blue, 2); },
        [&] { c.line ("M3 10 H17", blue, 2); },
        [&] { face ("M6 11.5 Q10 16 14 11.5"); },
        [&] { face ("M6 14.5 Q10 10 14 14.5"); },
        [&] { c.fill ("M10 1.5 L17.5 10 L10 18.5 L2.5 10 Z", blue); },
        [&] {
            c.plate ({ 4, 4, 12, 12 }, 1, blue);
        },
        [&] { c.fill ("M10 3 L18 17 H2 Z", red); },
        [&] { c.fill ("M10 17 L18 3 H2 Z", green); },
        [&] { letter ("B", red); },
        [&] { letter ("S", green); },
        [&]
        {
            c.fill ("M10 1.5 A5.75 5.75 0 0 1 13.5 11.8 L12.75 14 H7.25 L6.5 11.8 A5.75 5.75 0 0 1 10 1.5 Z", yellow);
            c.line ("M7.75 16 H12.25 M8.75 18.25 H11.25", c.ink());
        },
        [&]
        {
            c.fill ("M10 2 C14 2 15 5 15 8.5 C15 12 16 13 17 14.5 H3 C4 13 5 12 5 8.5 C5 5 6 2 10 2 Z", yellow);
            c.line ("M8.25 17 H11.75", yellow, 2);
        },
        [&]
        {
            c.fill (
                "M10 1 C11 5.5 16.5 7.5 16.5 12.5 C16.5 16.5 13.5 18.8 10 18.8 C6.5 18.8 3.5 16.5 3.5 12.8 C3.5 10 5.5 8.8 6 6.5 "
                "C7.5 7.3 8.2 8.2 8.3 9.5 C10 7.5 10.5 4.5 10 1 Z",
                orange);
            c.fill ("M10.2 10.5 C11 12 13 12.8 13 15 C13 17 11.7 18.2 10 18.2 C8.3 18.2 7 17 7 15.3 C7 13.5 9.5 13 10.2 10.5 Z",
                    yellow);
        },
        [&]
        {
            c.line ("M6.5 9 V6.5 A3.5 3.5 0 0 1 13.5 6.5 V9", c.ink(), 2);
            c.plate ({ 4, 9, 12, 9 }, 1.5f, c.ink());
        },
        [&]
        {
            c.disc (10, 10, 8, orange);
            c.line ("M10 5.5 V11 M10 14.4 V14.5", white, 2);
        },
    };
    for (int icon = 0; icon < (int) std::size (icons); ++icon)
        c.transformed (juce::AffineTransform::translation ((float) (icon * iconSide), 0), icons[icon]);
}

// Pictures of the orange buttons: orange on the ground, white on the button's own orange.
juce::Colour buttonInk (const Canvas& c)
{
    return c.state == PictureState::on ? orange : juce::Colours::white;
}

// The tip is the lower left pixel: that is where the pen draws.
void drawingPen (Canvas& c)
{
    const auto edge = juce::Colour (0xff202020);
    c.fill ("M0 20 L2 13.5 L14 1.5 L18.5 6 L6.5 18 Z", edge);
    c.plate ({ 0, 19, 1, 1 }, 0, edge);
    c.fill ("M3 14.3 L14 3.3 L16.7 6 L5.7 17 Z", c.accent());
    c.fill ("M2.2 15.4 L4.6 17.8 L1.7 18.3 Z", juce::Colours::white);
    c.line ("M11.5 5.8 L14.2 8.5", juce::Colours::white, 1);
}
}

Drawings chartDrawings()
{
    return {
        { "formula icons", formulaIcons },
        { "news flame",
          [] (Canvas& c)
          {
              c.fill ("M4.2 0.3 C4.6 3 7.7 4.6 7.7 7.9 C7.7 10.3 6.1 11.8 4 11.8 C1.9 11.8 0.3 10.3 0.3 8 C0.3 6.2 1.4 5.4 1.7 4 "
                      "C2.6 4.5 3 5.2 3 6 C4 4.8 4.5 2.6 4.2 0.3 Z",
                      c.state == PictureState::over ? c.choose (0xffffffff, 0xff0078ff) : c.choose (0xff6e6e6e, 0xff999999));
          } },
        { "group arrow",
          [] (Canvas& c) {
              c.line ("M1.75 10.75 L4 13 L6.25 10.75",
                      c.state == PictureState::over ? c.accent() : c.choose (0xffa0a7b9, 0xff505050));
          } },
        { "palette cross",
          [] (Canvas& c) // stands on the palette's title band
          {
              c.line ("M4 4 L12 12 M12 4 L4 12",
                      c.state == PictureState::over ? c.choose (0xff169dff, 0xffffffff) : c.choose (0xffa0a7b9, 0xffc8e2ff));
          } },
        { "clear mark",
          [] (Canvas& c)
          {
              c.disc (7.5f, 7.5f, 6.5f, c.state == PictureState::over ? c.accent() : c.choose (0xff5a6274, 0xffb4b4b4));
              c.line ("M5.25 5.25 L9.75 9.75 M9.75 5.25 L5.25 9.75", juce::Colours::white);
          } },
        { "plus", [] (Canvas& c) { c.line ("M6 2 V10 M2 6 H10", c.ink(), 2); } },
        { "minus", [] (Canvas& c) { c.line ("M2 6 H10", c.ink(), 2); } },
        { "drawing pen", drawingPen },
        { "tiny cross", [] (Canvas& c) { c.line ("M1.25 1.25 L6.75 6.75 M6.75 1.25 L1.25 6.75"); } },
        { "badge",
          [] (Canvas& c)
          {
              c.plate (c.bounds(), 3, orange);
              c.line ("M4.75 3.5 L8 9.5 L11.25 3.5", juce::Colours::white, 1.75f);
          } },
        { "play",
          [] (Canvas& c)
          {
              c.ring (7, 7, 5.75f, buttonInk (c), 1.25f);
              c.fill ("M5.5 4.25 L10 7 L5.5 9.75 Z", buttonInk (c));
          } },
        { "change",
          [] (Canvas& c) {
              c.line ("M2 6 A5 5 0 0 1 11 4 M11.5 1.25 V4.25 H8.5 M12 8 A5 5 0 0 1 3 10 M2.5 12.75 V9.75 H5.5", buttonInk (c),
                      1.25f);
          } },
    };
}
