// Boxes, switches, sort marks, small icons of panels and dialogs, and buttons that are pictures.
#include "Canvas.h"

namespace
{
void checkBox (Canvas& c) // 14 or 16 wide
{
    const auto box = c.bounds().reduced (1);
    if (c.state != PictureState::on)
        return c.frame (box, 2, c.ink());
    c.plate (box, 2.5f, c.accent());
    const auto middle = box.getCentre();
    c.transformed (juce::AffineTransform::translation (middle.x, middle.y),
                   [&] { c.line ("M-3.5 0.25 L-1 2.75 L3.5 -2.25", juce::Colours::white, 1.75f); });
}

void slideSwitch (Canvas& c)
{
    const auto track = c.bounds().reduced (0, 1);
    if (c.state == PictureState::on)
    {
        c.plate (track, 8, c.accent());
        c.disc (25, 9, 6, juce::Colours::white);
        return;
    }
    c.plate (track, 8, c.choose (0xff5a6274, 0xffb4b4b4));
    if (c.state == PictureState::over)
        c.frame (track, 7.25f, c.accent());
    c.disc (8, 9, c.state == PictureState::over ? 5.5f : 6.0f, juce::Colours::white);
}

void calendar (Canvas& c)
{
    c.frame ({ 2, 3, 14, 13 }, 1.25f, c.ink());
    c.line ("M2.75 7.25 H15.25 M5.75 1.5 V4 M12.25 1.5 V4");
    for (const float y : { 9.5f, 12.0f })
        for (const float x : { 5.0f, 8.0f, 11.0f })
            c.plate ({ x, y, 2, 1.5f }, 0, c.ink());
}

void gear (Canvas& c)
{
    constexpr int teeth = 6;
    juce::String shape;
    for (int corner = 0; corner < teeth * 4; ++corner)
    {
        static constexpr double shares[]{ -0.28, -0.15, 0.15, 0.28 }; // of a tooth's angle
        const double angle = (corner / 4 + shares[corner % 4]) * juce::MathConstants<double>::twoPi / teeth;
        const double radius = corner % 4 == 0 || corner % 4 == 3 ? 5.25 : 7.5;
        shape << (corner == 0 ? "M" : "L") << number (9 + radius * std::sin (angle)) << number (9 - radius * std::cos (angle));
    }
    c.line (shape + "Z", c.ink(), 1.25f);
    c.ring (9, 9, 2.25f, c.ink(), 1.25f);
}

void mainButton (Canvas& c)
{
    c.plate (c.bounds(), 3, c.state == PictureState::down ? c.accent().darker (0.25f) : c.accent());
    c.text (c.words, c.bounds(), 18, juce::Colours::white);
}

void choice (Canvas& c)
{
    const bool on = c.state == PictureState::on;
    c.plate (c.bounds(), 2, on ? c.accent() : c.choose (0xff252b34, 0xfff0f0f0));
    if (! on)
        c.frame (c.bounds(), 2, c.choose (0xff3a486d, 0xffc8c8c8), 1);
    c.text (c.words, c.bounds(), 18, on ? juce::Colours::white : c.choose (0xffc8cedb, 0xff505050));
}

std::function<void (Canvas&)> tag (juce::uint32 dark, juce::uint32 light)
{
    return [=] (Canvas& c)
    {
        const auto colour = c.choose (dark, light);
        c.plate (c.bounds(), 2, colour.withAlpha (c.skin == PictureSkin::dark ? 0.22f : 0.12f));
        c.text (c.words, c.bounds(), 14.5f, colour);
    };
}
}

Drawings controlDrawings()
{
    return {
        { "radio",
          [] (Canvas& c)
          {
              c.ring (8, 8, 6.25f, c.ink());
              if (c.state == PictureState::on)
                  c.disc (8, 8, 3.5f, c.ink());
          } },
        { "check box", checkBox },
        { "switch", slideSwitch },
        { "sorted down", [] (Canvas& c) { c.line ("M5.5 2 V10.5 M2.25 7.5 L5.5 10.75 L8.75 7.5"); } },
        { "sorted up", [] (Canvas& c) { c.line ("M5.5 11 V2.5 M2.25 5.5 L5.5 2.25 L8.75 5.5"); } },
        { "unsorted", [] (Canvas& c) { c.line ("M2.75 4.75 L5.5 2 L8.25 4.75 M2.75 8.25 L5.5 11 L8.25 8.25", c.quiet()); } },
        { "arrow right", [] (Canvas& c) { c.line ("M2 7.25 H11.5 M8 3.5 L11.75 7.25 L8 11"); } },
        { "calendar", calendar },
        { "small calendar",
          [] (Canvas& c)
          {
              c.frame ({ 1, 2, 14, 13 }, 1.25f, c.ink());
              c.line ("M1.75 6.25 H14.25 M4.75 0.75 V3 M11.25 0.75 V3");
              for (const float x : { 4.0f, 7.0f, 10.0f })
                  c.plate ({ x, 9, 2, 2 }, 0, c.ink());
          } },
        { "question",
          [] (Canvas& c)
          {
              c.ring (8, 8, 6.25f, c.ink(), 1.25f);
              c.line ("M6.1 6.6 Q6.1 4.75 8 4.75 Q9.9 4.75 9.9 6.4 Q9.9 7.4 8.8 8 Q8 8.45 8 9.2", c.ink(), 1.25f);
              c.disc (8, 11.2f, 0.85f, c.ink());
          } },
        { "circled cross",
          [] (Canvas& c)
          {
              c.disc (6, 6, 5.5f, c.state == PictureState::normal ? c.quiet() : c.ink());
              c.line ("M4.1 4.1 L7.9 7.9 M7.9 4.1 L4.1 7.9", juce::Colours::white, 1.25f);
          } },
        { "gear", gear },
        { "magnifier",
          [] (Canvas& c)
          {
              c.ring (6.25f, 6.25f, 4.5f, c.ink());
              c.line ("M9.75 9.75 L13.25 13.25");
          } },
        { "folder",
          [] (Canvas& c)
          {
              c.line ("M1.75 12.25 V4 Q1.75 3.25 2.5 3.25 H6 L7.75 5.25 H13.5 Q14.25 5.25 14.25 6 V12.25 "
                      "Q14.25 13.25 13.25 13.25 H2.75 Q1.75 13.25 1.75 12.25 Z");
          } },
        { "folder open",
          [] (Canvas& c)
          {
              c.line ("M1.75 12.75 V4 Q1.75 3.25 2.5 3.25 H6 L7.75 5.25 H12 Q12.75 5.25 12.75 6 V7.25 "
                      "M1.75 13.25 L4 7.75 H15 L12.75 13.25 Z");
          } },
        { "leaf", [] (Canvas& c) { c.line ("M3.75 1.75 H9.5 L12.25 4.5 V14.25 H3.75 Z M6.25 7.75 H9.75 M6.25 10.75 H9.75"); } },
        { "pencil", [] (Canvas& c) { c.line ("M2.5 13.5 L3.25 10 L11 2.25 L13.75 5 L6 12.75 Z M9 4.25 L11.75 7"); } },
        { "closed hand",
          [] (Canvas& c)
          {
              constexpr auto hand = "M4.5 9.5 V7 Q4.5 5.5 6 5.5 Q7 5.5 7.25 6.25 Q7.5 4.5 9 4.5 Q10.25 4.5 10.5 5.75 "
                                    "Q11 4.75 12.25 5 Q13.25 5.25 13.5 6.5 Q14 5.75 15 6 Q16.25 6.25 16.25 8 V11.5 "
                                    "Q16 14.5 14.5 16.5 H7.75 Q5.5 14.5 3.75 12 Q2.75 10 4.5 9.5 Z";
              c.fill (hand, juce::Colours::white);
              c.line (hand, juce::Colours::black, 1.25f);
              c.line ("M7.25 6.25 V8.75 M10.5 5.75 V8.75 M13.5 6.5 V8.75", juce::Colours::black, 1);
          } },
        { "branch open", [] (Canvas& c) { c.fill ("M0.5 2 H8.5 L4.5 7 Z", c.ink()); } },
        { "branch closed", [] (Canvas& c) { c.fill ("M2 0.5 V8.5 L7 4.5 Z", c.ink()); } },
        { "share",
          [] (Canvas& c)
          {
              c.line ("M4.75 2 V5 M4.75 11 V14 M11.25 1.5 V3.5 M11.25 9 V12");
              c.frame ({ 2, 4, 5.5f, 7 }, 0.5f, c.ink());
              c.plate ({ 8.5f, 3, 5.5f, 6.5f }, 0.5f, c.ink());
          } },
        { "main button", mainButton },
        { "second button",
          [] (Canvas& c)
          {
              c.frame (c.bounds(), 3, c.accent(), 1);
              c.text (c.words, c.bounds(), 18, c.accent());
          } },
        { "state plate",
          [] (Canvas& c)
          {
              c.plate (c.bounds(), 3, c.state == PictureState::on ? c.accent() : juce::Colour (0xff999999));
              c.text (c.words, c.bounds(), 18, juce::Colours::white);
          } },
        { "tag blue", tag (0xff5ab4ff, 0xff0078ff) },
        { "tag rise", tag (0xffff5a70, 0xffff2242) },
        { "tag fall", tag (0xff01d56a, 0xff379637) },
        { "tag grey", tag (0xffc8cedb, 0xff606060) },
        { "tag orange", tag (0xffff9c27, 0xffd95b00) },
        { "tag violet", tag (0xffc08cff, 0xff5e35b1) },
        { "choice", choice },
    };
}
