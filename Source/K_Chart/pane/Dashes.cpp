#include "K_Chart/pane/Dashes.h"

// Each separate line of the path is dashed by itself: the toolkit would connect the end of a line with the start of the next one.
void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths)
{
    juce::Path dashes, line;
    const auto dashLine = [&]
    {
        if (line.isEmpty())
            return;
        juce::Path dashedLine;
        stroke.createDashedStroke (dashedLine, line, lengths.begin(), (int) lengths.size());
        dashes.addPath (dashedLine);
        line.clear();
    };
    for (juce::Path::Iterator i (path); i.next();)
        switch (i.elementType)
        {
            case juce::Path::Iterator::startNewSubPath:
                dashLine();                              // the line before is complete
                line.startNewSubPath (i.x1, i.y1);
                break;
            case juce::Path::Iterator::lineTo:      line.lineTo (i.x1, i.y1); break;
            case juce::Path::Iterator::quadraticTo: line.quadraticTo (i.x1, i.y1, i.x2, i.y2); break;
            case juce::Path::Iterator::cubicTo:     line.cubicTo (i.x1, i.y1, i.x2, i.y2, i.x3, i.y3); break;
            case juce::Path::Iterator::closePath:   line.closeSubPath(); break;
        }
    dashLine();
    g.fillPath (dashes);
}
