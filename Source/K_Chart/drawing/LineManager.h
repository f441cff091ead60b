// The drawn objects over the candles of one chart: what is drawn there, picked up, moved and deleted. It takes the mouse only
// where a tool or an object wants it; everything else is the chart's.
#pragma once

#include "K_Chart/drawing/Figure.h"
#include "K_Chart/drawing/LineStore.h"

struct DrawingTool;
// New drawings get a line colour of the skin; in the other skin it could hardly be seen, and its counterpart takes its place.
juce::Colour inPresentSkin (juce::uint32 argb);
// The same for a note's text. On a background of its own it keeps the colour that was chosen, unless nobody could read it there.
juce::Colour getInk (const LineOption& style);

struct BarStep { float step = 0, gap = 0; };             // pixels

class CLine_Manager final : public juce::Component
{
public:
    CLine_Manager();
    ~CLine_Manager() override;

    // Of the chart; set before anything is shown.
    std::function<void (KeyPoint& point)> requestScreenPoint;                    // fills x, y, also out of view
    std::function<void (KeyPoint& point, bool snap)> requestChartPoint;          // fills price, time, offset
    std::function<void (KeyPoint& point)> requestBarPoint;                       // moves it to the middle of its bar
    std::function<BarStep()> requestBarStep;
    std::function<std::vector<_KLINEDATA> (juce::Point<float> from, juce::Point<float> to)> requestBarsBetween;

    void switchSecurity (const juce::String& newCode);
    void setPeriod (int newPeriod);
    void setRecoveryRight (int adjustMode);
    void relayoutLines();                                // after a change of the chart's scale

    bool hasSelectedLine() const { return selected != nullptr; }
    bool isPlacingLine() const { return draft.has_value(); }                     // also between its clicks
    bool isEditingLine() const;                          // also with a tool pressed: the drawings take the mouse then
    void deselect();                                     // gives up an object that is being placed, too
    void showContextMenu();                              // of the selected object
    void onToolCommand (int id);                         // deleteOne or lineSettings
    void onPaletteAction (int id);                       // hideOrShow, deleteAll or lineSettings

    // What the settings change
    std::vector<std::shared_ptr<Line_Data>> getCurrentLines() const;             // of this period and adjustment
    std::shared_ptr<Line_Data> getSelectedLine() const { return selected; }
    void linesRestyled (bool keep);                      // keep: the lines are saved, else only shown
    void restyleAll (const Line_Data& like, bool hidesOrShows);                  // all objects of its tool, also of other periods

    bool hitTest (int x, int y) override;
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;
    void mouseUp (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    void paint (juce::Graphics& g) override;
    void resized() override { relayoutLines(); }
    void lookAndFeelChanged() override;

private:
    struct Shown                                         // an object where it stands now
    {
        std::shared_ptr<Line_Data> line;
        std::vector<KeyPoint> points;
        Figure figure;
    };
    struct Draft                                         // an object that is being placed
    {
        const DrawingTool* tool = nullptr;
        Line_Data data;
        std::vector<KeyPoint> points;                    // the last one follows the mouse
        Figure figure;
        int fixed = 0;                                   // points already placed

        bool hasMovingPoint() const { return (int) points.size() > fixed; }
    };

    bool isCurrent (const Line_Data& line) const;
    void loadLines();
    void linesReplaced();                                // other drawings are shown now
    void layOut();                                       // if something has changed since the last time
    FigureChart getChart() const;
    Figure draw (const Line_Data& data, const std::vector<KeyPoint>& points, bool placing) const;
    void drawDraft();
    juce::Rectangle<int> getArea (const Figure& figure, const std::vector<KeyPoint>& points) const;     // with its handles
    Shown* findShown (const Line_Data* line);
    Shown* findAt (juce::Point<float> place);            // the topmost one
    static int findPointAt (const std::vector<KeyPoint>& points, juce::Point<float> place);
    const DrawingTool* getActiveTool() const;
    LineOption getFirstStyle (const DrawingTool& tool) const;
    // None: there are no bars yet, or the point needs one and would stand right of the newest.
    std::optional<KeyPoint> placePoint (juce::Point<float> place, bool snap, bool needsBar) const;
    bool hasBarAt (juce::Point<float> place) const { return placePoint (place, false, true).has_value(); }

    void beginDraft (const DrawingTool& tool, juce::Point<float> place);
    void moveDraft (juce::Point<float> place, bool isDragged = true);
    void fixDraftPoint (juce::Point<float> place);
    void select (std::shared_ptr<Line_Data> line);
    void dragSelected (juce::Point<float> place);
    void finishDrag();
    void showSettings();
    void updateCursor (juce::Point<float> place);

    juce::String code;
    int period = -1, recoveryRight = -1;
    std::shared_ptr<DrawnLines> lines;
    CallbackHandle linesChanged, userChanged;

    std::vector<Shown> shown;
    bool outdated = false;
    std::optional<Draft> draft;
    std::shared_ptr<Line_Data> selected;

    juce::Point<float> dragStart, lastPlace;             // of the mouse
    std::vector<KeyPoint> dragPoints;                    // as they were at the press; empty: nothing is dragged
    int draggedPoint = -1;                               // -1: all points
    bool moved = false;
    juce::MouseCursor penCursor, handCursor;             // the toolkit's own hand cursor reads beyond its data

    JUCE_DECLARE_WEAK_REFERENCEABLE (CLine_Manager)
};
