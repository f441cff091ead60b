#include "K_Chart/drawing/LineManager.h"

#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/drawing/Figures.h"
#include "K_Chart/drawing/LineSettings.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UserChange.h"
#include "constants/Labels.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"
#include "widgets/SkinColours.h"

namespace
{
constexpr int penPicture = 24;
constexpr float handleSize = 10;

bool hasPlaceOnScreen (const KeyPoint& point) { return point.x > -FLT_MAX; }     // false: its bar isn't loaded yet

juce::MouseCursor makeCursor (const juce::Image& picture, juce::Point<int> tip, juce::MouseCursor::StandardCursorType otherwise)
{
    return picture.isValid() ? juce::MouseCursor (picture, tip.x, tip.y) : juce::MouseCursor (otherwise);
}

const DrawingTool* getActiveDrawingTool() { return findTool (CDrawLineTools::getInstance()->getActiveToolId()); }      // null: none, or the eraser
bool isEraserActive() { return CDrawLineTools::getInstance()->getActiveToolId() == deleteOneLine; }

// Each of the nine line colours has a form for dark skins and a form for light skins. Finds the line colour with this form; null: none has it.
const SkinColour* findLineColour (juce::uint32 argb)
{
    static const auto lineColours = []
    {
        std::vector<SkinColour> colours;
        std::ranges::copy_if (getSkinColours(), std::back_inserter (colours), [] (const auto& entry)
        {
            return entry.id >= skin::kline::line1 && entry.id <= skin::kline::line9;
        });
        return colours;
    }();
    const auto found = std::ranges::find_if (lineColours, [argb] (const auto& entry) { return entry.dark == argb || entry.light == argb; });
    return found != lineColours.end() ? &*found : nullptr;
}
}

// The colour that is painted for a chosen colour, so that it can be seen in the present skin: for instance, a darker yellow in the white skin.
juce::Colour inPresentSkin (juce::uint32 chosenColour)
{
    if (const auto* lineColour = findLineColour (chosenColour))
        return getSkinColour (lineColour->id);

    const juce::Colour chosen (chosenColour);
    const auto& skins = *CLookAndFeelMgr::getInstance();
    return skins.getStyle() == Skin::white ? skins.getFormulaColour ((int) chosenColour).withAlpha (chosen.getAlpha()) : chosen;
}

// The colour in which a drawing's lines and text are painted. A note may have a background of its own. If its text can't be read there in the
// chosen colour, and this is a line colour, the text gets the form of the line colour that can be read better.
juce::Colour getInk (const LineOption& style)
{
    const juce::Colour background (style.backgroundColour), chosen (style.colour);
    const bool hasBackground = background.getFloatAlpha() >= 0.5f;
    if (! hasBackground)
        return inPresentSkin (style.colour);

    constexpr float readableContrast = 0.45f;
    const auto getContrast = [&] (juce::Colour ink) { return std::abs (ink.getPerceivedBrightness() - background.getPerceivedBrightness()); };
    if (getContrast (chosen) >= readableContrast)
        return chosen;

    const auto* lineColour = findLineColour (style.colour);
    if (lineColour == nullptr)
        return chosen;
    const juce::Colour forDarkSkin (lineColour->dark), forLightSkin (lineColour->light);
    return getContrast (forDarkSkin) < getContrast (forLightSkin) ? forLightSkin : forDarkSkin;
}

CLine_Manager::CLine_Manager()
{
    const auto pen = getEmbeddedImage (penPicture), hand = loadImageFile ("drag_hand");
    const juce::Point<int> penTip (0, pen.getHeight() - 1);
    penCursor = makeCursor (pen, penTip, juce::MouseCursor::CrosshairCursor);
    handCursor = makeCursor (hand, hand.getBounds().getCentre(), juce::MouseCursor::UpDownLeftRightResizeCursor);
    userChanged = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { loadLines(); });
}

void CLine_Manager::switchSecurity (const juce::String& newCode)
{
    if (newCode == code)
        return;
    code = newCode;
    loadLines();
}

// Shows the drawings of the present user for the security, and follows when another chart changes them.
void CLine_Manager::loadLines()
{
    draft.reset();
    drag.reset();
    selectedLine = nullptr;
    lines = code.isNotEmpty() ? DrawnLines::of (code) : nullptr;
    linesChanged.reset();
    if (lines != nullptr)
        linesChanged = lines->changed.subscribe ([this] { refreshLines(); });
    refreshLines();
}

// Shows the drawings as they are now. The palette has a button that hides them, which stays pressed as long as they are hidden.
void CLine_Manager::refreshLines()
{
    relayoutLines();
    if (auto* palette = CDrawLineTools::getInstanceWithoutCreating())
        palette->updateHideButton (*this);
}

void CLine_Manager::setPeriod (int newPeriod)
{
    if (newPeriod != period)
        deselect();                                      // what was selected or begun belongs to the former period
    period = newPeriod;
    refreshLines();
}

// Tells how the chart now adjusts its prices for dividends.
void CLine_Manager::setRecoveryRight (int adjustMode)
{
    if (adjustMode != priceAdjustment)
        deselect();                                      // what was selected or begun stands at the former prices
    priceAdjustment = adjustMode;
    refreshLines();
}

// Whether a drawing belongs to what the chart shows. Each was made for one period. Only daily prices are adjusted for dividends, so a
// drawing over days also belongs to one way of adjusting them.
bool CLine_Manager::isCurrent (const Line_Data& line) const
{
    return line.isReadable() && line.timePeriod == period && (period != dayBars || line.recoveryRight == priceAdjustment);
}

// The drawings that belong to what the chart shows, also those that the user has hidden.
std::vector<std::shared_ptr<Line_Data>> CLine_Manager::getCurrentLines() const
{
    std::vector<std::shared_ptr<Line_Data>> current;
    if (lines != nullptr)
        std::ranges::copy_if (lines->getAll(), std::back_inserter (current), [this] (const auto& line) { return isCurrent (*line); });
    return current;
}

void CLine_Manager::relayoutLines()
{
    isLayoutOutdated = true;
    repaint();
}

// What the figures of the drawings need to know about the chart.
FigureChart CLine_Manager::getChart() const
{
    constexpr float narrowestStep = 0.01f;               // figures divide by the step, and a chart without bars has none
    return { .width = (float) getWidth(), .height = (float) getHeight(),
             .barStep = std::max (narrowestStep, requestBarStep().step), .decimals = findSecurity (code).getDecimal(),
             .yOfPrice = [this] (KeyPoint point, double price)
             {
                 point.price = price;
                 requestScreenPoint (point);
                 return point.y;
             },
             .priceAt = [this] (juce::Point<float> place)
             {
                 KeyPoint point { .x = place.x, .y = place.y };
                 requestChartPoint (point, false);       // false: the price exactly there, not the nearest price of the bar
                 return point.price;
             },
             .barsBetween = requestBarsBetween };
}

static Figure draw (const FigureInput& input)
{
    auto figure = findTool (input.data.id)->draw (input);
    figure.fitLabels (input.data.style.font);
    return figure;
}

// Most figures begin with two points. Before that, nothing is shown.
void CLine_Manager::drawDraft()
{
    if (draft->tool->pointsToPlace == 1 || draft->points.size() > 1)
        draft->figure = draw ({ .points = draft->points, .data = draft->data, .chart = getChart(), .isBeingPlaced = true });
}

// The pixels that a drawing and its handles take up.
juce::Rectangle<int> CLine_Manager::getArea (const Figure& figure, const std::vector<KeyPoint>& points) const
{
    auto area = figure.getBounds();
    for (const auto& point : points)
        area = area.getUnion (juce::Rectangle<float> (1, 1).withCentre ({ point.x, point.y }));
    return area.expanded (handleSize).getIntersection (getLocalBounds().toFloat()).getSmallestIntegerContainer();
}

// Finds out where all drawings stand on the chart now, if something has changed since the last time. A dragged drawing stays under the mouse.
void CLine_Manager::layOut()
{
    if (! isLayoutOutdated)
        return;
    isLayoutOutdated = false;

    const auto* draggedLine = drag ? findShownLine (selectedLine.get()) : nullptr;
    const auto draggedPoints = draggedLine != nullptr ? draggedLine->points : std::vector<KeyPoint>();

    shownLines.clear();
    for (const auto& line : getCurrentLines())
    {
        if (line->isHidden)
            continue;
        const bool isDragged = line == selectedLine && ! draggedPoints.empty();
        auto points = isDragged ? draggedPoints : line->keyPoints;
        if (! isDragged)
            std::ranges::for_each (points, requestScreenPoint);                  // finds x and y for their bars and prices
        showLine (line, std::move (points));
    }

    if (! drag && findShownLine (selectedLine.get()) == nullptr)
        selectedLine = nullptr;                          // the drawing was deleted or hidden, or its bars aren't loaded yet
    if (draft)
        layOutDraft();
}

// Finds out where a drawing stands that the user hasn't finished yet. Its last point stays under the mouse.
void CLine_Manager::layOutDraft()
{
    std::for_each_n (draft->points.begin(), draft->numPlacedPoints, requestScreenPoint);
    if (std::ranges::all_of (draft->points, hasPlaceOnScreen))
        drawDraft();
}

// Adds a drawing to those on show, unless one of its bars isn't loaded yet. A box around bars is fitted anew: the newest bar may have grown.
void CLine_Manager::showLine (const std::shared_ptr<Line_Data>& line, std::vector<KeyPoint> points)
{
    if (! std::ranges::all_of (points, hasPlaceOnScreen))
        return;
    const auto chart = getChart();
    const bool isBoxAroundBars = findTool (line->id)->rule == PointRule::boxOfBars;
    if (isBoxAroundBars)
        figures::fitBox (points, chart);
    auto figure = draw ({ .points = points, .data = *line, .chart = chart });
    shownLines.push_back ({ line, std::move (points), std::move (figure) });
}

// Paints the user's drawings over the chart, and handles on the selected one. Marks, such as an arrow, have no handles.
void CLine_Manager::paint (juce::Graphics& g)
{
    layOut();
    const auto visible = g.getClipBounds().toFloat();
    const auto paintFigure = [&] (const Line_Data& line, const Figure& figure)
    {
        const auto colour = figure.fixedColour ? inPresentSkin (*figure.fixedColour) : getInk (line.style);
        figure.paint (g, line.style, colour, visible);
    };
    for (const auto& item : shownLines)
        paintFigure (*item.line, item.figure);
    if (draft)
        paintFigure (draft->data, draft->figure);

    const auto* selected = findShownLine (selectedLine.get());
    const bool hasHandles = selected != nullptr && findTool (selected->line->id)->entry.group != markGroup;
    if (hasHandles)
        paintHandles (g, *selected);
}

// Paints a small square at each point by which the user can move the drawing. Between narrow bars, only outlines leave the prices visible.
void CLine_Manager::paintHandles (juce::Graphics& g, const ShownLine& item) const
{
    const bool areBarsNarrow = requestBarStep().step <= handleSize / 2;
    g.setColour (findColour (skin::kline::lineHandles));
    for (const auto& point : item.points)
    {
        const auto handle = juce::Rectangle<float> (handleSize, handleSize).withCentre ({ point.x, point.y });
        if (areBarsNarrow)
            g.drawRect (handle);
        else
            g.fillRect (handle);
    }
}

// The drawing as it stands on screen; null: it isn't shown.
CLine_Manager::ShownLine* CLine_Manager::findShownLine (const Line_Data* line)
{
    const auto found = std::ranges::find_if (shownLines, [line] (const ShownLine& item) { return item.line.get() == line; });
    return found != shownLines.end() ? &*found : nullptr;
}

// The number of the point whose handle is under the mouse, or no more than 2 pixels beside it.
std::optional<size_t> CLine_Manager::findHandleAt (const std::vector<KeyPoint>& points, juce::Point<float> place)
{
    constexpr int tolerance = 2;
    for (size_t i = 0; i < points.size(); ++i)
    {
        const float distance = std::max (std::abs (place.x - points[i].x), std::abs (place.y - points[i].y));
        if (distance <= (float) (points[i].radius + tolerance))
            return i;
    }
    return std::nullopt;
}

// The drawing under the mouse. Where several lie over each other, the selected one, else the topmost.
CLine_Manager::ShownLine* CLine_Manager::findLineAt (juce::Point<float> place)
{
    layOut();
    const auto isUnderMouse = [place] (const ShownLine& item) { return findHandleAt (item.points, place) || item.figure.contains (place); };
    auto* selected = findShownLine (selectedLine.get());
    if (selected != nullptr && isUnderMouse (*selected))
        return selected;
    const auto topmost = std::find_if (shownLines.rbegin(), shownLines.rend(), isUnderMouse);
    return topmost != shownLines.rend() ? &*topmost : nullptr;
}

bool CLine_Manager::isEditingLine() const { return draft || drag || CDrawLineTools::getInstance()->getActiveToolId() != noTool; }
bool CLine_Manager::hitTest (int x, int y) { return isEditingLine() || findLineAt ({ (float) x, (float) y }) != nullptr; }

void CLine_Manager::updateCursor (juce::Point<float> place)
{
    if (getActiveDrawingTool() != nullptr)
        return setMouseCursor (penCursor);
    const auto* item = findLineAt (place);
    if (item == nullptr)
        setMouseCursor (juce::MouseCursor::NormalCursor);
    else if (isEraserActive())
        setMouseCursor (eraserCursor);
    else if (item->line != selectedLine)
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    else if (findHandleAt (item->points, place))
        setMouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor);
    else
        setMouseCursor (handCursor);
}

// Finds the bar and the price for a point at this place. snapsToPrice: the point moves to the open, high, low or close of the bar if that is
// near. There is no point if the chart has no bar yet, or if needsBar is true and the place lies right of the newest bar.
std::optional<KeyPoint> CLine_Manager::findKeyPoint (juce::Point<float> place, bool snapsToPrice, bool needsBar) const
{
    KeyPoint point { .x = place.x, .y = place.y };
    requestChartPoint (point, snapsToPrice);
    const bool hasBars = point.time >= 0, isRightOfNewestBar = point.offset > 0;
    if (! hasBars || (needsBar && isRightOfNewestBar))
        return std::nullopt;
    return point;
}

// A new drawing looks like the others of its tool for this security. If there are none, it looks as the user chose last for this tool.
// Before he has chosen anything, the tool's own colour or a random line colour is kept as his choice.
LineOption CLine_Manager::chooseFirstStyle (const DrawingTool& tool) const
{
    for (const auto& line : lines->getAll())
        if (line->id == tool.entry.id)
            return line->style;
    auto& options = *LineOptionMgr::getInstance();
    if (const auto option = options.getOption (tool.entry.id))
        return *option;

    constexpr int numberOfColours = skin::kline::line9 - skin::kline::line1 + 1;
    const int randomColour = skin::kline::line1 + juce::Random::getSystemRandom().nextInt (numberOfColours);
    LineOption style;
    style.colour = tool.colour.value_or (findColour (randomColour).getARGB());
    options.setOption (tool.entry.id, style);
    return style;
}

// The user has pressed the mouse with a tool: a new drawing begins at this place, unless the tool needs a bar there.
void CLine_Manager::beginDraft (const DrawingTool& tool, juce::Point<float> place)
{
    if (lines == nullptr)
        return;
    const auto first = findKeyPoint (place, tool.firstSnapsToPrice, tool.isPlacedOnBarsOnly());
    if (! first)
        return;
    deselect();
    const bool isOnlyPoint = tool.pointsToPlace == 1;
    const int numPlacedPoints = isOnlyPoint ? 0 : 1;     // the user can still move an only point until he releases the mouse
    draft = Draft { .tool = &tool, .points = { *first }, .numPlacedPoints = numPlacedPoints };
    draft->data.id = tool.entry.id;
    draft->data.style = chooseFirstStyle (tool);
    drawDraft();
    repaint();
}

// Moves the last point of an unfinished drawing to the mouse. needsBar: where there is no bar under the mouse, the point stays where it was.
void CLine_Manager::moveDraft (juce::Point<float> place, bool needsBar)
{
    layOut();                                            // the chart may have moved since the other points were placed
    const auto point = findKeyPoint (place, draft->tool->othersSnapToPrice, needsBar);
    if (! point || ! std::ranges::all_of (draft->points, hasPlaceOnScreen))
        return;
    const auto formerArea = getArea (draft->figure, draft->points);
    draft->points.resize ((size_t) draft->numPlacedPoints);                      // removes the point that was under the mouse until now
    draft->points.push_back (*point);
    arrangePoints (*draft->tool, draft->points, draft->points.size() - 1, getChart());
    drawDraft();
    repaint (formerArea.getUnion (getArea (draft->figure, draft->points)));
}

// Places the next point of an unfinished drawing where the user has released the mouse. With the last point, the drawing is finished. If the
// tool needs a bar there and the chart has none, nothing happens.
void CLine_Manager::placeDraftPoint (juce::Point<float> place)
{
    layOut();
    if (! std::ranges::all_of (draft->points, hasPlaceOnScreen))
        return;                                          // the chart has lost the bars under the drawing, and loads them anew
    if (draft->tool->rule == PointRule::regression)
        return finishRegression (place);

    const bool needsBar = draft->tool->isPlacedOnBarsOnly();
    if (needsBar && ! hasBarAt (place))
        return;
    moveDraft (place, needsBar);
    if (! draft->hasPointUnderMouse())
        return;                                          // the chart has no bars at all, so the point gets no price
    ++draft->numPlacedPoints;
    if (draft->numPlacedPoints >= draft->tool->pointsToPlace)
        finishDraft();
}

// The user has released the mouse: a regression line ends there, or at the last bar that the mouse has met before. A mere click on a bar gives no
// line. If the mouse has met no bar at all since the press, the user can still choose the end with another click.
void CLine_Manager::finishRegression (juce::Point<float> place)
{
    const bool hasMetBarSincePress = draft->hasPointUnderMouse();
    if (hasMetBarSincePress)
    {
        moveDraft (place, draft->tool->isPlacedOnBarsOnly());
        finishDraft();
    }
    else if (hasBarAt (place))
        cancelDraft();
}

// The user has placed all points: the drawing is completed, selected and saved. For a note, a window opens where the user writes its text.
void CLine_Manager::finishDraft()
{
    const auto line = std::make_shared<Line_Data> (draft->data);
    line->keyPoints = draft->points;
    line->timePeriod = period;
    line->recoveryRight = priceAdjustment;
    draft.reset();
    addPointsOfTool (*line);

    selectedLine = line;
    CDrawLineTools::getInstance()->releaseTool (line->id);
    lines->add (line);
    if (line->id == textNote)
        showLineSettings (*this);
}

// Some tools add points to those that the user has placed, for instance the further waves of a pattern.
void CLine_Manager::addPointsOfTool (Line_Data& line) const
{
    const auto& tool = *findTool (line.id);
    if (tool.completePoints != nullptr)
        line.keyPoints = tool.completePoints ({ .points = line.keyPoints, .data = line, .chart = getChart() });
    for (auto& point : line.keyPoints)
        if (point.time < 0)                              // the tool has only chosen a place on screen, and no bar and price
            requestChartPoint (point, tool.othersSnapToPrice);
}

void CLine_Manager::cancelDraft()
{
    draft.reset();
    repaint();
}

void CLine_Manager::mouseMove (const juce::MouseEvent& event)
{
    const bool wasToolReleased = draft && getActiveDrawingTool() != draft->tool;
    if (wasToolReleased)
        cancelDraft();
    if (draft)
        moveDraft (event.position, draft->tool->isDraggedOverBarsOnly());
    updateCursor (event.position);
}

// With a drawing tool, a press begins a new drawing, whose other points are placed when the user releases the mouse. With the eraser, it deletes
// the drawing under the mouse. With neither, it selects this drawing, and the user can drag it.
void CLine_Manager::mouseDown (const juce::MouseEvent& event)
{
    lastMousePlace = event.position;
    const bool isLeftButton = event.mods.isLeftButtonDown();
    if (const auto* tool = getActiveDrawingTool())
    {
        if (isLeftButton && ! draft)
            beginDraft (*tool, event.position);
        return;
    }

    const auto* item = findLineAt (event.position);
    if (isEraserActive())
    {
        if (item != nullptr && isLeftButton)
            deleteLine (item->line);
        return;
    }
    if (item == nullptr)
        return deselect();
    select (item->line);
    if (isLeftButton)
        beginDrag (*item, event.position);
}

// A press on a handle moves its point, any other press moves the whole drawing. In a note, only the box moves: the tip of its pointer stays.
void CLine_Manager::beginDrag (const ShownLine& item, juce::Point<float> place)
{
    drag = { .start = place, .points = item.points, .movedPoint = findHandleAt (item.points, place) };
    constexpr size_t boxOfNote = 1;                      // the point that the box follows
    if (item.line->id == textNote && ! drag->movedPoint)
        drag->movedPoint = boxOfNote;
}

// Moves the last point of an unfinished drawing, or else the selected drawing. A quick mouse reports only some places of its way. A drawing that
// has to stay on the bars follows the whole way in small steps. So it stops at the newest bar, and not somewhere before it.
void CLine_Manager::mouseDrag (const juce::MouseEvent& event)
{
    const auto formerPlace = lastMousePlace, way = event.position - formerPlace;
    lastMousePlace = event.position;

    constexpr int unsteadiness = 2, stepLength = 4;      // pixels; the hand may move a little during a mere click
    const bool isMouseAwayFromPress = event.getDistanceFromDragStart() > unsteadiness;
    const bool isDraggingSelected = drag && (drag->hasMoved || isMouseAwayFromPress);
    if (! draft && ! isDraggingSelected)
        return;

    const auto& tool = draft ? *draft->tool : *findTool (selectedLine->id);
    const bool staysOnBars = tool.isDraggedOverBarsOnly();
    const int steps = staysOnBars ? 1 + (int) way.getDistanceFromOrigin() / stepLength : 1;
    for (int step = 1; step <= steps; ++step)
    {
        const auto place = formerPlace + way * ((float) step / (float) steps);
        if (draft)
            moveDraft (place, staysOnBars);
        else
            dragSelected (place);
    }
}

// Moves the selected drawing, or the point of it whose handle was pressed, as far as the mouse has moved since the press. Some drawings must stay
// on the bars; these don't follow the mouse beyond the newest bar.
void CLine_Manager::dragSelected (juce::Point<float> place)
{
    auto* item = findShownLine (selectedLine.get());
    if (item == nullptr)
        return;
    const auto& tool = *findTool (selectedLine->id);
    const bool isMouseOffBars = tool.isDraggedOverBarsOnly() && ! hasBarAt (place);
    if (isMouseOffBars)
        return;
    const auto points = findDraggedPoints (tool, place - drag->start);
    if (! points)
        return;

    drag->hasMoved = true;
    const auto formerArea = getArea (item->figure, item->points);
    item->points = *points;
    item->figure = draw ({ .points = *points, .data = *selectedLine, .chart = getChart() });
    repaint (formerArea.getUnion (getArea (item->figure, item->points)));
}

// The bar and the price for a point that the user drags to this place. Some tools keep their points on the bars and in view, a few of them only
// while a single point is dragged, and not the whole drawing. No answer: the point must not go to this place.
std::optional<KeyPoint> CLine_Manager::findDraggedPoint (const DrawingTool& tool, juce::Point<float> place) const
{
    const bool isWholeDrawingDragged = ! drag->movedPoint;
    const bool mayGoAnywhere = isWholeDrawingDragged && tool.mayLeaveBarsAsWhole;
    const bool needsBar = tool.isPlacedOnBarsOnly() && ! mayGoAnywhere;
    const bool staysInView = tool.isDraggedOverBarsOnly() && ! mayGoAnywhere;
    const bool snapsToPrice = tool.othersSnapToPrice && ! isWholeDrawingDragged;

    const auto point = findKeyPoint (place, snapsToPrice, needsBar);
    const bool isLeftOfView = point && point->x < 0;
    return isLeftOfView && staysInView ? std::nullopt : point;
}

// Where the points of the selected drawing are after the mouse has moved this way since the press. No answer: one of them must not go there.
std::optional<std::vector<KeyPoint>> CLine_Manager::findDraggedPoints (const DrawingTool& tool, juce::Point<float> way) const
{
    auto points = drag->points;
    for (size_t i = 0; i < points.size(); ++i)
    {
        const bool isWholeDrawingDragged = ! drag->movedPoint;
        if (! isWholeDrawingDragged && i != *drag->movedPoint)
            continue;
        const auto draggedPoint = findDraggedPoint (tool, juce::Point (points[i].x, points[i].y) + way);
        if (! draggedPoint)
            return std::nullopt;
        points[i] = *draggedPoint;
    }
    arrangePoints (tool, points, drag->movedPoint, getChart());                  // the others may have to follow, for instance to the same price
    return points;
}

// Saves the new place of a drawing that the user has dragged. Until now, only the picture on the chart has followed the mouse.
void CLine_Manager::finishDrag()
{
    const bool hasMoved = drag->hasMoved;
    drag.reset();
    const auto* picture = findShownLine (selectedLine.get());
    if (! hasMoved || picture == nullptr)
        return;
    selectedLine->keyPoints = picture->points;
    lines->saveAndShow();
}

// Places the next point of an unfinished drawing, or ends the drag of the selected drawing, or opens the menu of this drawing.
void CLine_Manager::mouseUp (const juce::MouseEvent& event)
{
    if (draft)
        return placeDraftPoint (event.position);
    CDrawLineTools::getInstance()->releaseTool (deleteOneLine);                  // the eraser serves for a single click
    if (drag)
        finishDrag();
    else if (event.mods.isPopupMenu() && selectedLine != nullptr)
        showContextMenu();
    updateCursor (event.position);
}

void CLine_Manager::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (const auto* item = findLineAt (event.position); item != nullptr && item->line->id == textNote && event.mods.isLeftButtonDown())
        showLineSettings (*this);
}

void CLine_Manager::select (std::shared_ptr<Line_Data> line)
{
    if (line == selectedLine)
        return;
    selectedLine = std::move (line);
    repaint();
}

// Leaves no drawing selected. A drawing that is being dragged goes back, and a drawing that isn't finished yet is given up.
void CLine_Manager::deselect()
{
    drag.reset();
    if (draft)
        cancelDraft();
    select (nullptr);
}

void CLine_Manager::showContextMenu()
{
    juce::PopupMenu menu;
    juce::PopupMenu::Item remove ("删除"_s);
    remove.itemID = deleteOneLine;
    remove.shortcutKeyDescription = "Delete";
    menu.addItem (remove);
    menu.addItem (lineSettings, "设置"_s);
    menu.showMenuAsync ({}, toMessageThread (*this, [] (CLine_Manager& self, int id) { self.onToolCommand (id); }));
}

// Carries out a command from the menu of the selected drawing, or the Delete key. The key also gives up a drawing that isn't finished yet.
void CLine_Manager::onToolCommand (int id)
{
    if (id == deleteOneLine)
    {
        const auto unwanted = selectedLine;
        deselect();                                      // which gives up the unfinished drawing
        if (unwanted != nullptr)
            deleteLine (unwanted);
    }
    else if (id == lineSettings)
        showLineSettings (*this);
}

void CLine_Manager::deleteLine (std::shared_ptr<Line_Data> unwanted)
{
    lines->remove ([&] (const Line_Data& line) { return &line == unwanted.get(); });
}

// Carries out a command from the palette of drawing tools: hides or shows all drawings on this chart, deletes them, or changes their style.
void CLine_Manager::onPaletteAction (int id)
{
    if (id == hideOrShowLines)
    {
        const bool hide = CDrawLineTools::getInstance()->isHidePressed();
        for (const auto& line : getCurrentLines())
            line->isHidden = hide;
        saveLines();
    }
    else if (id == deleteAllLines)
    {
        const juce::WeakReference self (this);           // the chart may be gone when the user answers
        if (askToDeleteAllLines() && self != nullptr && lines != nullptr)
            lines->remove ([this] (const Line_Data& line) { return isCurrent (line); });
    }
    else if (id == lineSettings)
        showLineSettings (*this);
}

// After a change of drawings that getCurrentLines() gave. All charts of the security show it.
void CLine_Manager::saveLines()
{
    if (lines != nullptr)
        lines->saveAndShow();
}

// Gives all drawings of a tool the style of the model, over all periods. copiesVisibility: they are also hidden or shown like the model.
void CLine_Manager::restyleAll (const Line_Data& model, bool copiesVisibility)
{
    if (lines == nullptr)
        return;
    for (const auto& line : lines->getAll())
        if (line->isReadable() && line->id == model.id)
        {
            line->style = model.style;
            if (copiesVisibility)
                line->isHidden = model.isHidden;
        }
}
