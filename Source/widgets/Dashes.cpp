#include "widgets/Dashes.h"

// Draws a dashed line, which is given as a rectangle one pixel wide or one pixel high. The toolkit's own dashes take a hundred times longer.
void drawDashes (juce::Graphics& g, juce::Rectangle<int> line, int dashLength, int gap)
{
    const bool isUpright = line.getHeight() > line.getWidth();
    auto dash = isUpright ? line.withHeight (dashLength) : line.withWidth (dashLength);
    const auto toNextDash = isUpright ? juce::Point (0, dashLength + gap) : juce::Point (dashLength + gap, 0);
    for (; dash.intersects (line); dash += toNextDash)
        g.fillRect (dash.getIntersection (line));
}

// The separate lines that a path consists of.
static std::vector<juce::Path> splitIntoLines (const juce::Path& path)
{
    using Step = juce::Path::Iterator;
    std::vector<juce::Path> lines;
    for (Step step (path); step.next();)
    {
        switch (step.elementType)
        {
            case Step::startNewSubPath: lines.emplace_back().startNewSubPath (step.x1, step.y1); break;
            case Step::lineTo:          lines.back().lineTo (step.x1, step.y1); break;
            case Step::quadraticTo:     lines.back().quadraticTo (step.x1, step.y1, step.x2, step.y2); break;
            case Step::cubicTo:         lines.back().cubicTo (step.x1, step.y1, step.x2, step.y2, step.x3, step.y3); break;
            case Step::closePath:       lines.back().closeSubPath(); break;
        }
    }
    return lines;
}

// Draws the lines of a path dashed. Each line is dashed by itself, as the toolkit would connect the end of a line with the start of the next one.
void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths)
{
    juce::Path dashes;
    for (const auto& line : splitIntoLines (path))
    {
        juce::Path dashedLine;
        stroke.createDashedStroke (dashedLine, line, lengths.begin(), (int) lengths.size());
        dashes.addPath (dashedLine);
    }
    g.fillPath (dashes);
}
