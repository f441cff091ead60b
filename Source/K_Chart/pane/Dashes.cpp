#include "K_Chart/pane/Dashes.h"

// Each piece of the path is dashed by itself: dashes of the whole path would go on from one piece to the next, with a line between them.
void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths)
{
    juce::Path dashes, piece;
    const auto dashPiece = [&]
    {
        if (piece.isEmpty())
            return;
        juce::Path dashedPiece;
        stroke.createDashedStroke (dashedPiece, piece, lengths.begin(), (int) lengths.size());
        dashes.addPath (dashedPiece);
        piece.clear();
    };
    for (juce::Path::Iterator i (path); i.next();)
        switch (i.elementType)
        {
            case juce::Path::Iterator::startNewSubPath:
                dashPiece();                             // the one before
                piece.startNewSubPath (i.x1, i.y1);
                break;
            case juce::Path::Iterator::lineTo:      piece.lineTo (i.x1, i.y1); break;
            case juce::Path::Iterator::quadraticTo: piece.quadraticTo (i.x1, i.y1, i.x2, i.y2); break;
            case juce::Path::Iterator::cubicTo:     piece.cubicTo (i.x1, i.y1, i.x2, i.y2, i.x3, i.y3); break;
            case juce::Path::Iterator::closePath:   piece.closeSubPath(); break;
        }
    dashPiece();
    g.fillPath (dashes);
}
