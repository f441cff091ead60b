#include "K_Chart/pane/Dashes.h"

void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths)
{
    juce::Path dashes, piece;
    const auto finish = [&]
    {
        if (piece.isEmpty())
            return;
        juce::Path stroked;
        stroke.createDashedStroke (stroked, piece, lengths.begin(), (int) lengths.size());
        dashes.addPath (stroked);
        piece.clear();
    };
    for (juce::Path::Iterator i (path); i.next();)
        switch (i.elementType)
        {
            case juce::Path::Iterator::startNewSubPath:
                finish();
                piece.startNewSubPath (i.x1, i.y1);
                break;
            case juce::Path::Iterator::lineTo:      piece.lineTo (i.x1, i.y1); break;
            case juce::Path::Iterator::quadraticTo: piece.quadraticTo (i.x1, i.y1, i.x2, i.y2); break;
            case juce::Path::Iterator::cubicTo:     piece.cubicTo (i.x1, i.y1, i.x2, i.y2, i.x3, i.y3); break;
            case juce::Path::Iterator::closePath:   piece.closeSubPath(); break;
        }
    finish();
    g.fillPath (dashes);
}
