// The drawn objects over the candles of one chart: what is drawn there, picked up, moved and deleted.
#pragma once

#include "K_Chart/drawing/Figure.h"
#include "K_Chart/drawing/LineStore.h"

struct DrawingTool;
juce::Colour inPresentSkin (juce::uint32 chosenColour);  // the colour in place of a chosen one that could hardly be seen in this skin
juce::Colour getInk (const LineOption& style);           // of lines and texts, so that a note can be read on its background

struct BarStep { float step = 0, gap = 0; };             // pixels

class CLine_Manager final : public juce::Component
{
public:
    CLine_Manager();

    // Of the chart; set before anything is shown.
    std::function<void (KeyPoint& point)> requestScreenPoint;                    // fills x, y, also out of view
    std::function<void (KeyPoint& point, bool snap)> requestChartPoint;          // fills price, time, barsAhead
    std::function<void (KeyPoint& point)> requestBarPoint;                       // moves it to the middle of its bar
    std::function<BarStep()> requestBarStep;
    std::function<std::vector<_KLINEDATA> (juce::Point<float> from, juce::Point<float> to)> requestBarsBetween;

    void switchSecurity (const juce::String& newCode);
    void setPeriod (int newPeriod);
    void setRecoveryRight (int adjustMode);
    void relayoutLines() { isLayoutOutdated = true; repaint(); }                 // after a change of the chart's scale

    bool hasSelectedLine() const { return selectedLine != nullptr; }
    bool isPlacingLine() const { return draft.has_value(); }                     // also between its clicks
    bool isEditingLine() const;                          // also with a tool pressed: the drawings take the mouse then
    void deselect();                                     // gives up an object that is being placed, too
    void showContextMenu();                              // of the selected object
    void onToolCommand (int id);                         // deleteOneLine or lineSettings
    void onPaletteAction (int id);                       // hideOrShowLines, deleteAllLines or lineSettings

    // What the settings change
    std::vector<std::shared_ptr<Line_Data>> getCurrentLines() const;             // of this period and adjustment
    std::shared_ptr<Line_Data> getSelectedLine() const { return selectedLine; }
    void saveLines() { if (lines != nullptr) lines->saveAndShow(); }             // all charts of the security show the change
    void restyleAllOfTool (const Line_Data& model, bool copiesVisibility);       // all objects of its tool, also of other periods

    bool hitTest (int x, int y) override;
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;
    void mouseUp (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    void paint (juce::Graphics& g) override;
    void resized() override { relayoutLines(); }
    void lookAndFeelChanged() override { repaint(); }

private:
    struct ShownLine                                     // an object where it stands now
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
        int numPlacedPoints = 0;

        void setPointUnderMouse (const KeyPoint& point) { points.resize ((size_t) numPlacedPoints); points.push_back (point); }
        void countLastPointAsPlaced() { numPlacedPoints = (int) points.size(); }
    };
    struct Drag                                          // of the selected object
    {
        juce::Point<float> start;                        // of the mouse
        std::vector<KeyPoint> points;                    // as they were at the press
        std::vector<size_t> draggedPoints {};              // their numbers
        bool movesAllPoints = false, hasMoved = false;

        void moveAllPoints() { movesAllPoints = true; for (size_t i = 0; i < points.size(); ++i) draggedPoints.push_back (i); }
    };

    bool isCurrent (const Line_Data& line) const;
    void loadLines();
    void refreshLines();
    void showDrawingsFor (int newPeriod, int adjustMode);
    void layOut();
    void layOutDraft();
    void layOutFinishedLines();
    ShownLine preparePicture (const std::shared_ptr<Line_Data>& drawing, std::vector<KeyPoint> points) const;
    std::vector<KeyPoint> findPlaces (const Line_Data& line);
    const DrawingTool& getToolOfMovedLine() const;
    void updatePlaceOnScreen (KeyPoint& point) const { requestScreenPoint (point); }
    void findTimeAndPrice (KeyPoint& point, bool snapsToPriceOfBar) const { requestChartPoint (point, snapsToPriceOfBar); }
    float findY (KeyPoint point, double price) const;    // of a price at the point's bar
    double findPrice (juce::Point<float> place) const;
    FigureChart getChart() const;
    void drawDraft();
    void paintHandles (juce::Graphics& g, const ShownLine& item) const;
    juce::Rectangle<int> getArea (const Figure& figure, const std::vector<KeyPoint>& points) const;     // with its handles
    ShownLine* findShownLine (const Line_Data* line);
    ShownLine* findLineAt (juce::Point<float> place);
    static std::optional<size_t> findHandleAt (const std::vector<KeyPoint>& points, juce::Point<float> place);
    LineOption chooseFirstStyle (const DrawingTool& tool) const;
    std::optional<KeyPoint> findKeyPoint (juce::Point<float> place, bool snapsToPrice = false, bool mustBeOnBar = false) const;
    bool hasBarAt (juce::Point<float> place) const { return findKeyPoint (place, false, true).has_value(); }

    void beginDraft (const DrawingTool& tool, juce::Point<float> place);
    void moveDraft (juce::Point<float> mouse, bool mustBeOnBar);
    void placeDraftPoint (juce::Point<float> place);
    bool updatePlacedPoints();
    bool canPlaceDraftPointAt (juce::Point<float> place) const;
    void addDraftPoint (juce::Point<float> place);
    void finishDraggedDraft (juce::Point<float> place);
    void finishDraft();
    void addCalculatedPoints (Line_Data& drawing) const;
    void cancelDraft() { draft.reset(); repaint(); }
    void select (std::shared_ptr<Line_Data> line);
    void beginDrag (const ShownLine& item, juce::Point<float> place);
    void followMouse (juce::Point<float> from, juce::Point<float> to);
    void dragSelected (juce::Point<float> mouse, bool mustBeOnBar);
    std::optional<KeyPoint> findDraggedPoint (const DrawingTool& tool, juce::Point<float> place) const;
    std::optional<KeyPoint> findPointInView (const DrawingTool& tool, juce::Point<float> place, bool snapsToPrice) const;
    std::optional<std::vector<KeyPoint>> findNewPoints (juce::Point<float> way) const;
    void finishDrag();
    void deleteLine (std::shared_ptr<Line_Data> unwanted);
    void deleteSelected();
    void updateCursor (juce::Point<float> place);

    juce::String code;
    int period = -1, priceAdjustment = -1;               // of the chart: what a bar spans, and how prices are adjusted for dividends
    std::shared_ptr<DrawnLines> lines;                   // of the security; null: none is shown
    CallbackHandle linesChanged, userChanged;

    std::vector<ShownLine> shownLines;
    bool isLayoutOutdated = false;
    std::optional<Draft> draft;
    std::shared_ptr<Line_Data> selectedLine;
    std::optional<Drag> drag;
    juce::Point<float> lastMousePlace;
    juce::MouseCursor penCursor, handCursor;             // the toolkit's own hand cursor reads beyond its data

    JUCE_DECLARE_WEAK_REFERENCEABLE (CLine_Manager)
};
