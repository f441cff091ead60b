// The strip of the drawing palette: what each tool draws, from fixed key points, in squares of 24.
#include "Canvas.h"

namespace
{
struct Figure
{
    const char* lines;                                   // what the user draws
    const char* derived = "";                            // what the tool adds: thin
    const char* dashed = "";
    const char* keyPoints = "";                          // x y x y ...
};

const Figure figures[]
{
    { "M4 20 L20 4", "", "", "9 15 15 9" },                                                                  // 0 straight line
    { "M6 18 L18 6", "", "", "6 18 18 6" },                                                                  // segment
    { "M5 19 L18.5 5.5 M11 5.25 H18.75 V13" },                                                               // arrow
    { "M6 18 L20 4", "", "", "6 18 12 12" },                                                                 // ray
    { "M4 11.75 H20", "", "", "12 11.75" },                                                                  // horizontal line
    { "M11.75 4 V20", "", "", "11.75 12" },                                                                  // vertical line
    { "M4 15.5 L20 8.5", "M4 11 L20 4 M4 20 L20 13", "", "4.5 15.25 19.5 8.75" },                             // 6 regression band
    { "M4 14 L14 4 M10 20 L20 10", "", "", "9 9 15 15" },                                                    // parallel lines
    { "M4 20 L20 4", "M4 12.5 L12.5 4 M11.5 20 L20 11.5", "", "12 12" },                                     // price channel
    { "M4 16.5 L20 7.5", "", "", "6 11 9.5 17.5 14 7 18 12.5" },                                             // regression line
    { "M4 15.5 L12 12", "M4 11 L12 7.5 M4 20 L12 16.5", "M14 11.1 L20 8.5 M14 6.6 L20 4 M14 15.6 L20 13" },   // 10 regression channel
    { "M4 15.5 L20 8.5", "", "M4 10.5 L20 4 M4 20 L20 13.5" },                                               // deviation channel
    { "M4 13 L18 5 M4 20 L18 12 M14.5 4.5 L18.5 4.75 L17 8.5 M14.5 11.5 L18.5 11.75 L17 15.5" },              // rising channel
    { "M4 4 L18 12 M4 11 L18 19 M14.5 12.5 L18.5 12.25 L17 8.5 M14.5 19.5 L18.5 19.25 L17 15.5" },            // falling channel
    { "M4 19 L8 6 L12 14 L16 6 L20 19" },                                                                    // M top
    { "M4 19 L10 8 L14 14 L20 4", "", "", "4.5 18.5 10 8 14 14 19.5 4.5" },                                  // 15 three waves
    { "M4 20 L8 12 L10.5 16 L14 7.5 L16.5 11.5 L20 4" },                                                     // five waves
    { "M4 20 L6.25 13 L8 16 L10.5 7.5 L12.25 10.5 L14 4 L16 12 L17.75 8.5 L20 17" },                         // eight waves
    { "M4 5 L7 13.5 L9.5 8.5 L12 19.5 L14.5 8.5 L17 13.5 L20 5" },                                           // head and shoulders
    { "M4.75 16 A7.25 9 0 0 1 19.25 16", "", "", "4.75 16 19.25 16" },                                       // arc
    { "M4 12 A8 6 0 1 0 20 12 A8 6 0 1 0 4 12 Z" },                                                          // 20 ellipse
    { "M4 12 A8 8 0 1 0 20 12 A8 8 0 1 0 4 12 Z", "M7 12 A5 5 0 1 0 17 12 A5 5 0 1 0 7 12 Z", "", "12 12" },  // Fibonacci circles
    { "M4 17 A8 8 0 0 1 20 17", "M7 17 A5 5 0 0 1 17 17", "M4 17.5 H20", "12 17" },                           // arcs
    { "M4.75 4.5 Q12 33 19.25 4.5", "", "", "12 18.75" },                                                    // parabola
    { "M4.75 18 Q10 -2 19.25 14", "", "", "4.75 18 11 7 19.25 14" },                                         // curve through three points
    { "M4 12 C6.5 3 9.5 3 12 12 C14.5 21 17.5 21 20 12" },                                                   // 25 sine
    { "M11 12 A1.5 1.5 0 0 1 14 12 A3 3 0 0 1 8 12 A5 5 0 0 1 18 12 A7 7 0 0 1 4 12 A8 8 0 0 1 8 5.25" },      // spiral
    { "M4 4.75 H20 M4 19.25 H20", "M4 10.5 H20 M4 13.5 H20" },                                               // golden section
    { "M4 19.25 H20", "M4 16.5 H20 M4 11.5 H20 M4 4.5 H20", "", "12 19" },                                   // golden section A
    { "M6 19 L18 5", "M6 4.5 H18 M6 10.5 H18 M6 13.5 H18 M6 19.5 H18", "", "6 19.25 18 4.75" },               // golden section B
    { "M4.75 4.5 V19.5", "M5 4.5 H20 M5 9.5 H15 M5 14.5 H15 M5 19.5 H20" },                                // 30 percentages
    { "M5 4.75 H19 M5 19.25 H19 M11.75 8 V16 M9 10 L11.75 7.25 L14.5 10 M9 14 L11.75 16.75 L14.5 14" },       // range ruler
    { "M4 19 L9 8 L13 15", "M13.5 15 V4 M13.5 11.5 H20 M13.5 8.5 H20 M13.5 4.5 H20" },                       // wave ruler
    { "M4 19.25 H20 M4 14.25 H20", "", "M4 9.5 H20 M4 4.5 H20", "8 19.25 15 14.25" },                        // measured target
    { "M5 17 L19 17", "", "M5 17 L12 5 L19 17", "5 17 19 17" },                                              // resolution point
    { "M12 19 L5 5", "M12 19 L19 5", "M12.5 5 V19", "12 19" },                                               // 35 symmetric angle
    { "", "M4.5 4 V20 M9.5 4 V20 M14.5 4 V20 M19.5 4 V20", "", "4.5 12 9.5 12" },                            // equal periods
    { "", "M4.5 4 V20 M6.5 4 V20 M9.5 4 V20 M13.5 4 V20 M19.5 4 V20" },                                      // Fibonacci periods
    { "M4.75 4 V20 M8.75 4 V20", "M13.5 4 V20", "M19.5 4 V20" },                                             // free Fibonacci lines
    { "M4 17.25 H20", "M4.5 6 V17 M10.5 6 V17 M14.5 6 V17 M19.5 6 V17" },                                    // Fibonacci time
    { "", "M4.5 4 V20 M7.5 4 V20 M12.5 4 V20 M19.5 4 V20", "", "4.5 12" },                                   // 40 free periods
    { "M4.75 4 V20 M19.25 4 V20 M8 11.75 H16 M10 9 L7.25 11.75 L10 14.5 M14 9 L16.75 11.75 L14 14.5" },        // time ruler
    { "M4.5 10 L10.5 5 L18.5 9", "M4.5 10 V20 M10.5 5 V20 M18.5 9 V20", "", "4.5 10 10.5 5 18.5 9" },          // period ruler
    { "M11.75 4 V20", "M5.5 4 V20", "M18.5 4 V20", "" },                                                     // symmetric line
    { "M4.75 6.75 H19.25 V17.25 H4.75 Z" },                                                                  // rectangle
    { "M4.75 6 V18 M19.25 6 V18", "", "M5 6.5 H19 M5 17.5 H19" },                                            // 45 time and price
    { "M4.75 5.75 H19.25 V18.25 H4.75 Z", "M8.5 9 V15 M12.5 7.5 V13 M16.5 10 V16.5" },                       // box
    { "M12 5 L19.5 18.25 H4.5 Z" },                                                                          // triangle
    { "M8.5 6.75 H20 L15.5 17.25 H4 Z" },                                                                    // parallelogram
    { "M4.5 19.5 L20 4", "M4.5 19.5 L11.5 4 M4.5 19.5 L6.5 4 M4.5 19.5 L20 12.5 M4.5 19.5 L20 17.5" },        // Gann angles
    { "M4.75 4.75 H19.25 V19.25 H4.75 Z", "M5 19 L19 5 M5 5 L19 19 M5 19 L12 5 M5 5 L12 19" },                // 50 Gann box
    { "M4.5 19.5 L19.5 4.5", "M4.5 19.5 L19.5 10 M4.5 19.5 L19.5 14", "M19.5 4.5 V19.5" },                   // speed lines
    { "M4 12 H20 M9.25 5.75 V18.25", "M9 5.5 H20 M9 18.5 H20", "", "4.5 12" },                               // fork
    { "M4 11 L20 4 M4 20 L20 13", "M4 14 L20 7 M4 17 L20 10" },                                              // channels
    { "", "M4 8 L8 4 M4 14 L14 4 M4 20 L20 4 M10 20 L20 10 M16 20 L20 16" },                                 // fence
    { "", "M4 10 L10 4 M4 20 L20 4 M14 20 L20 14 M4 14 L10 20 M4 4 L20 20 M14 4 L20 10" },                   // 55 Gann grid
    { "" }, { "" },                                                                                          // rise and fall marks
    { "M5 7.5 V5.25 H19 V7.5 M12 5.25 V19 M9.25 19 H14.75" },                                                // text
    { "M10 18.75 L4.75 13.5 L13.25 5 L19.25 11 L11.5 18.75 Z M8.5 9.75 L14.5 15.75 M14 18.75 H20" },          // eraser
    { "M4.5 7.25 H19.5 M9 7 V4.75 H15 V7 M6.25 7.5 L7 19.25 H17 L17.75 7.5", "M10.5 10.5 V16 M13.5 10.5 V16" }, // 60 bin
    { "M3.75 12 Q12 1.5 20.25 12 Q12 22.5 3.75 12 Z M9.5 12 A2.5 2.5 0 1 0 14.5 12 A2.5 2.5 0 1 0 9.5 12 Z" },  // eye
    { "M5.25 4.75 V18.75 H19.25 M2.75 7.25 L5.25 4.75 L7.75 7.25 M16.75 16.25 L19.25 18.75 L16.75 21.25" },     // two directions
    { "M4 6.75 H9 M14 6.75 H20 M4 12.25 H13 M18 12.25 H20 M4 17.75 H6 M11 17.75 H20 M11.5 5 V8.5 M15.5 10.5 V14 M8.5 16 V19.5" }, // sliders
    { "M4 16 C6 5 11 4 10.5 10 C10 16 6.5 19.5 9.5 19.5 C13 19.5 14 9 17 9 C19.5 9 15.5 17 20 16" },          // free stroke
};
static_assert (std::size (figures) == 65);

constexpr int riseMark = 56, fallMark = 57, side = 24;

void draw (Canvas& c, const Figure& figure)
{
    const auto colour = c.state == PictureState::over ? c.accent() : c.choose (0xffa0a7b9, 0xff505050);
    c.line (figure.lines, colour);
    c.line (figure.derived, colour, 1);
    c.dashes (figure.dashed, colour, 2, 2, 1);
    const auto places = juce::StringArray::fromTokens (figure.keyPoints, false);
    for (int place = 0; place + 1 < places.size(); place += 2)
        c.disc (places[place].getFloatValue(), places[place + 1].getFloatValue(), 1.8f, colour);
}

void toolStrip (Canvas& c)
{
    for (int index = 0; index < (int) std::size (figures); ++index)
        c.transformed (juce::AffineTransform::translation ((float) (index * side), 0), [&]
        {
            if (index == riseMark)
                c.fill ("M12 4 L19 12 H15 V20 H9 V12 H5 Z", c.rise());
            else if (index == fallMark)
                c.fill ("M12 20 L19 12 H15 V4 H9 V12 H5 Z", c.fall());
            else
                draw (c, figures[index]);
        });
}
}

Drawings toolDrawings()
{
    return { { "tool strip", toolStrip } };
}
