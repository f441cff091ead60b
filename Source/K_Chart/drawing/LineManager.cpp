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

// False if the chart hasn't loaded the bars of all points yet.
bool areOnLoadedBars (const std::vector<KeyPoint>& points) { return std::ranges::all_of (points, [] (auto& point) { return point.x > -FLT_MAX; }); }
bool hasTime (const KeyPoint& point) { return point.time >= 0; }

juce::MouseCursor makeCursor (const juce::Image& picture, juce::Point<int> tip, juce::MouseCursor::StandardCursorType otherwise)
{
    return picture.isValid() ? juce::MouseCursor (picture, tip.x, tip.y) : juce::MouseCursor (otherwise);
}

const DrawingTool* getActiveDrawingTool() { return findTool (CDrawLineTools::getInstance()->getActiveToolId()); }      // null: none, or the eraser
bool isEraserActive() { return CDrawLineTools::getInstance()->getActiveToolId() == deleteOneLine; }
void putEraserAway() { CDrawLineTools::getInstance()->releaseTool (deleteOneLine); }

std::vector<SkinColour> collectLineColours()
{
    std::vector<SkinColour> lineColours;
    for (const auto& colour : getSkinColours())
        if (colour.id >= skin::kline::line1 && colour.id <= skin::kline::line9)
            lineColours.push_back (colour);
    return lineColours;
}

// Finds the line colour that has this value in the dark skins or in the light ones. Null: there is none.
const SkinColour* findLineColour (juce::uint32 argb)
{
    static const auto lineColours = collectLineColours();
    for (const auto& colour : lineColours)
        if (colour.dark == argb || colour.light == argb)
            return &colour;
    return nullptr;
}
}

static juce::Colour adaptToWhiteSkin (juce::uint32 colour)
{
    return CLookAndFeelMgr::getInstance()->getFormulaColour ((int) colour).withAlpha (juce::Colour (colour).getAlpha());
}

// Adapts a colour that the user has chosen, so that it can be seen in the present skin.
juce::Colour inPresentSkin (juce::uint32 chosenColour)
{
    if (const auto* lineColour = findLineColour (chosenColour))
        return getSkinColour (lineColour->id);
    const bool isSkinWhite = CLookAndFeelMgr::getInstance()->getStyle() == Skin::white;
    return isSkinWhite ? adaptToWhiteSkin (chosenColour) : juce::Colour (chosenColour);
}

static float getContrast (juce::Colour a, juce::Colour b) { return std::abs (a.getPerceivedBrightness() - b.getPerceivedBrightness()); }
static bool isReadable (juce::Colour text, juce::Colour background) { return getContrast (text, background) >= 0.45f; }
static bool isVisible (juce::Colour background) { return background.getFloatAlpha() >= 0.5f; }

// Of a line colour, finds the value for dark or for light skins, whichever can be read better on the background. Other colours stay as they are.
static juce::Colour makeReadable (juce::uint32 colour, juce::Colour background)
{
    const auto* lineColour = findLineColour (colour);
    if (lineColour == nullptr)
        return juce::Colour (colour);
    const juce::Colour dark (lineColour->dark), light (lineColour->light);
    return getContrast (dark, background) < getContrast (light, background) ? light : dark;
}

// Finds the colour for the lines and the text of a drawing: the one that the user has chosen, or a similar one if that
// can't be read.
juce::Colour getInk (const LineOption& style)
{
    // Without a background of its own, the drawing stands on that of the chart, which depends on the program's skin.
    const juce::Colour background (style.backgroundColour), chosen (style.colour);
    if (! isVisible (background))
        return inPresentSkin (style.colour);
    return isReadable (chosen, background) ? chosen : makeReadable (style.colour, background);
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

void CLine_Manager::setPeriod (int newPeriod) { showDrawingsFor (newPeriod, priceAdjustment); }
void CLine_Manager::setRecoveryRight (int adjustMode) { showDrawingsFor (period, adjustMode); }

// Shows the user's drawings for the period that each bar of the chart now stands for, such as a day, and for the way in
// which prices are now adjusted for dividends.
void CLine_Manager::showDrawingsFor (int newPeriod, int adjustMode)
{
    // If one of the two changes, other drawings may appear. So the selection ends, and an unfinished drawing is given up.
    if (newPeriod != period || adjustMode != priceAdjustment)
        deselect();
    period = newPeriod;
    priceAdjustment = adjustMode;
    refreshLines();
}

// Whether a drawing was made for the period and the adjusted prices that the chart shows.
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

// How high on the chart a price stands, at the bar of the point.
float CLine_Manager::findY (KeyPoint point, double price) const
{
    point.price = price;
    updatePlaceOnScreen (point);
    return point.y;
}

// The price that belongs to a place on the chart.
double CLine_Manager::findPrice (juce::Point<float> place) const
{
    KeyPoint point { .x = place.x, .y = place.y };
    findTimeAndPrice (point, /*snapsToPriceOfBar*/ false);
    return point.price;
}

// Asks the chart for what the drawings on it must know, for instance how far its bars are apart. A bar shows the prices
// of one period, such as a day.
FigureChart CLine_Manager::getChart() const
{
    // Drawings divide by the distance between two bars, so this distance is never 0.
    constexpr float narrowestStep = 0.01f;

    // Drawings call this to find the height of a price on the screen. The chart only answers where a price stands at a
    // certain time. So a drawing also passes one of its points, which has a time.
    const auto findYOfPrice = [this] (const KeyPoint& pointWithTime, double price) { return findY (pointWithTime, price); };

    // Drawings call this to find the price at a place on the screen.
    const auto findPriceAt = [this] (juce::Point<float> place) { return findPrice (place); };

    // Drawings call requestBarsBetween() to get the bars between two places on the chart.
    return { .width = (float) getWidth(), .height = (float) getHeight(),
             .barStep = std::max (narrowestStep, requestBarStep().step), .decimals = findSecurity (code).getDecimal(),
             .yOfPrice = findYOfPrice, .priceAt = findPriceAt, .barsBetween = requestBarsBetween };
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

// Finds out where all drawings stand on the chart now.
void CLine_Manager::layOut()
{
    if (! isLayoutOutdated)
        return;
    isLayoutOutdated = false;
    layOutFinishedLines();
    if (draft)
        layOutDraft();
}

// Finds out where the finished drawings stand on the chart now. Hidden drawings are left out.
void CLine_Manager::layOutFinishedLines()
{
    std::vector<ShownLine> visibleLines;
    for (const auto& line : getCurrentLines())
    {
        if (line->isHidden)
            continue;
        auto points = findPlaces (*line);
        if (areOnLoadedBars (points))
            visibleLines.push_back (preparePicture (line, std::move (points)));
    }
    shownLines = std::move (visibleLines);
    if (! drag && findShownLine (selectedLine.get()) == nullptr)
        selectedLine = nullptr;                          // What isn't shown can't stay selected, except during a drag, which needs its drawing.
}

// Finds where the points of a drawing are on screen. While the user drags the drawing, they stay where he has moved them.
std::vector<KeyPoint> CLine_Manager::findPlaces (const Line_Data& line)
{
    if (drag && selectedLine.get() == &line)
        if (const auto* picture = findShownLine (&line))
            return picture->points;                      // Only the picture follows the mouse. The drawing itself changes after the drag.
    auto points = line.keyPoints;
    for (auto& point : points)
        updatePlaceOnScreen (point);
    return points;
}

// Draws an unfinished drawing anew after the chart has scrolled. The points that the user has already placed move with the chart.
void CLine_Manager::layOutDraft()
{
    for (int i = 0; i < draft->numPlacedPoints; ++i)
        updatePlaceOnScreen (draft->points[(size_t) i]);
    if (areOnLoadedBars (draft->points))
        drawDraft();
}

// Prepares the picture of a drawing whose points are at these places on screen. A box around bars is fitted anew, as the newest bar may have grown.
CLine_Manager::ShownLine CLine_Manager::preparePicture (const std::shared_ptr<Line_Data>& drawing, std::vector<KeyPoint> points) const
{
    const auto chart = getChart();
    const bool isBoxAroundBars = findTool (drawing->id)->rule == PointRule::boxOfBars;
    if (isBoxAroundBars)
        figures::fitBox (points, chart);
    auto picture = draw ({ .points = points, .data = *drawing, .chart = chart });
    return { drawing, std::move (points), std::move (picture) };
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

// Paints the handles of a drawing on the chart: a small square at each point by which the user can move the drawing.
void CLine_Manager::paintHandles (juce::Graphics& g, const ShownLine& item) const
{
    // The bars of the chart show the prices. Where they are narrow, a filled square would hide several of them.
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

// Finds the bar and the price at a place on the chart. A bar shows the prices of one period, such as a day.
// Left of the oldest bar, there is nothing to find, so the result is empty. Right of the newest bar lies the future. A
// place there gives a result, too, unless the caller forbids this by `mustBeOnBar`.
std::optional<KeyPoint> CLine_Manager::findKeyPoint (juce::Point<float> place, bool snapsToPrice, bool mustBeOnBar) const
{
    // If `snapsToPrice`, the point moves to the first, highest, lowest or last price of its bar, if one is near.
    KeyPoint point { .x = place.x, .y = place.y };
    findTimeAndPrice (point, snapsToPrice);
    const bool isLeftOfOldestBar = ! hasTime (point), isRightOfNewestBar = point.barsAhead > 0;
    if (isLeftOfOldestBar || (mustBeOnBar && isRightOfNewestBar))
        return std::nullopt;
    return point;
}

// A new drawing looks like an older one of its tool, or else as the settings say, or else it gets the tool's own or a random colour.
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

// Begins a new drawing where the user has pressed the mouse on the chart. It is called a draft until all its points are
// placed.
void CLine_Manager::beginDraft (const DrawingTool& tool, juce::Point<float> place)
{
    // The chart shows no share on which the user could draw.
    if (lines == nullptr)
        return;

    // `firstPoint` is empty where this tool can't begin, for instance left of the oldest prices.
    const auto firstPoint = findKeyPoint (place, tool.firstSnapsToPrice, tool.alwaysStaysOnBars());
    if (! firstPoint)
        return;
    deselect();
    draft = Draft { .tool = &tool, .data = { .id = tool.entry.id, .style = chooseFirstStyle (tool) }, .points = { *firstPoint } };

    // The first of several points stays here. A single point follows the mouse until the user releases the button.
    const bool hasSeveralPoints = tool.pointsToPlace > 1;
    if (hasSeveralPoints)
        draft->countLastPointAsPlaced();
    drawDraft();
    repaint();
}

// Lets an unfinished drawing (`draft`) follow the mouse. The points that the user has already placed stay where they
// are, and the next one moves.
void CLine_Manager::moveDraft (juce::Point<float> mouse, bool mustBeOnBar)
{
    // If the chart has scrolled, the placed points have moved with it. layOut() finds where they are on the screen now.
    layOut();

    // If the next point must not go where the mouse is, for instance left of all bars, the drawing stays as it is.
    const auto point = findKeyPoint (mouse, draft->tool->dragSnapsToPrice, mustBeOnBar);
    if (! point)
        return;

    // While the chart is still loading the bar (the prices of a day) of a placed point, nothing can be drawn.
    if (! areOnLoadedBars (draft->points))
        return;
    const auto areaBefore = getArea (draft->figure, draft->points);
    draft->setPointUnderMouse (*point);

    // Some tools also move the other points, for instance to keep all of them at the same price.
    moveOtherPoints (*draft->tool, draft->points, *point, getChart());

    // drawDraft() makes the new `draft->figure`.
    drawDraft();
    repaint (areaBefore.getUnion (getArea (draft->figure, draft->points)));
}

// Places the next point of an unfinished drawing (`draft`) where the user has released the mouse on the chart.
void CLine_Manager::placeDraftPoint (juce::Point<float> place)
{
    // The chart may have scrolled since the user placed the earlier points, so find their new places on the screen.
    // While the chart is still loading the bars at these points, the new point isn't placed.
    if (! updatePlacedPoints())
        return;

    // Some tools draw in a single drag of the mouse, which ends here. The others get a point whenever the user releases
    // the mouse.
    if (draft->tool->isDrawnInOneDrag())
        finishDraggedDraft (place);
    else if (canPlaceDraftPointAt (place))
        addDraftPoint (place);
}

// Updates where the placed points of an unfinished drawing are on the screen, as the chart may have scrolled.
// False: the chart is still loading their bars, such as the prices of a day.
bool CLine_Manager::updatePlacedPoints()
{
    layOut();
    return areOnLoadedBars (draft->points);
}

// The drawings of some tools must not leave the bars of the chart.
bool CLine_Manager::canPlaceDraftPointAt (juce::Point<float> place) const { return ! draft->tool->alwaysStaysOnBars() || hasBarAt (place); }

// Adds a point to an unfinished drawing. The last point finishes the drawing.
void CLine_Manager::addDraftPoint (juce::Point<float> place)
{
    moveDraft (place, /*mustBeOnBar*/ draft->tool->alwaysStaysOnBars());
    draft->countLastPointAsPlaced();
    if (draft->numPlacedPoints >= draft->tool->pointsToPlace)
        finishDraft();
}

// Finishes a drawing that the user makes in one drag. A mere click on a bar gives the drawing up, and a click beside the bars is ignored.
void CLine_Manager::finishDraggedDraft (juce::Point<float> place)
{
    const bool wasDragged = draft->points.size() > 1;
    if (wasDragged)
    {
        moveDraft (place, /*mustBeOnBar*/ true);
        finishDraft();
    }
    else if (hasBarAt (place))
        cancelDraft();
}

// Selects and saves a new drawing when the user has placed its points. For a note, a window opens where he writes the text.
void CLine_Manager::finishDraft()
{
    const int toolId = draft->data.id;
    const auto drawing = std::make_shared<Line_Data> (draft->data);
    drawing->keyPoints = draft->points;
    drawing->timePeriod = period;
    drawing->recoveryRight = priceAdjustment;
    draft.reset();
    addCalculatedPoints (*drawing);

    selectedLine = drawing;
    CDrawLineTools::getInstance()->releaseTool (toolId);
    lines->add (drawing);
    if (toolId == textNote)
        showLineSettings (*this);
}

// Adds the points that follow from those that the user has placed. Of a wave pattern, for instance, he only draws the
// first wave.
void CLine_Manager::addCalculatedPoints (Line_Data& drawing) const
{
    const auto& tool = *findTool (drawing.id);
    if (tool.completePoints == nullptr)
        return;
    drawing.keyPoints = tool.completePoints ({ .points = drawing.keyPoints, .data = drawing, .chart = getChart() });

    // Some calculated points only have a place on the screen yet.
    for (auto& point : drawing.keyPoints)
        if (! hasTime (point))
            findTimeAndPrice (point, /*snapsToPriceOfBar*/ true);
}

// Moves an unfinished drawing with the mouse, or gives it up if its tool is no longer chosen.
void CLine_Manager::mouseMove (const juce::MouseEvent& event)
{
    if (draft && draft->tool == getActiveDrawingTool())
        moveDraft (event.position, draft->tool->staysOnVisibleBarsWhileDragged());
    else if (draft)
        cancelDraft();
    updateCursor (event.position);
}

// Begins a new drawing, or selects or erases the one under the mouse, depending on the tool. Further points of a new drawing come with mouseUp().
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

// Prepares to drag a drawing on the chart. If the mouse is on one of its points, only this point moves. Otherwise, the
// text of a note moves, or the whole of any other drawing.
void CLine_Manager::beginDrag (const ShownLine& item, juce::Point<float> place)
{
    // A note has two points: that of what it is about, and that of its text.
    constexpr size_t pointOfText = 1;
    drag = Drag { .start = place, .points = item.points };
    if (const auto pointUnderMouse = findHandleAt (item.points, place))
        drag->draggedPoints = { *pointUnderMouse };
    else if (item.line->id == textNote)
        drag->draggedPoints = { pointOfText };
    else
        drag->moveAllPoints();
}

// Lets a new drawing (draft) or a dragged one (drag) follow the mouse. A drag begins when the mouse has moved farther than in a mere click.
void CLine_Manager::mouseDrag (const juce::MouseEvent& event)
{
    const auto formerPlace = lastMousePlace;
    lastMousePlace = event.position;
    constexpr int mostPixelsOfClick = 2;
    const bool isDragging = drag && (drag->hasMoved || event.getDistanceFromDragStart() > mostPixelsOfClick);
    if (draft || isDragging)
        followMouse (formerPlace, event.position);
}

const DrawingTool& CLine_Manager::getToolOfMovedLine() const { return draft ? *draft->tool : *findTool (selectedLine->id); }

// Moves a drawing on the chart with the mouse: an unfinished one (`draft`), or else the selected one.
void CLine_Manager::followMouse (juce::Point<float> from, juce::Point<float> to)
{
    // Some drawings must stay on the bars, which show the prices of each day, for instance. A move that ends beside the
    // bars is refused. So a long move is made in small steps: the drawing then goes as far as the last bar.
    constexpr int pixelsPerStep = 4;
    const auto way = to - from;
    const bool mustStayOnBars = getToolOfMovedLine().staysOnVisibleBarsWhileDragged();
    int steps = 1;
    if (mustStayOnBars)
        steps += (int) way.getDistanceFromOrigin() / pixelsPerStep;

    for (int step = 1; step <= steps; ++step)
    {
        const auto mouse = from + way * ((float) step / (float) steps);
        if (draft)
            moveDraft (mouse, mustStayOnBars);
        else
            dragSelected (mouse, mustStayOnBars);
    }
}

// Moves the selected drawing, or one of its points, with the mouse, unless it needs a bar and there is none.
void CLine_Manager::dragSelected (juce::Point<float> mouse, bool mustBeOnBar)
{
    auto* item = findShownLine (selectedLine.get());
    if (item == nullptr || (mustBeOnBar && ! hasBarAt (mouse)))
        return;
    const auto newPoints = findNewPoints (mouse - drag->start);
    if (! newPoints)
        return;
    drag->hasMoved = true;
    const auto areaBefore = getArea (item->figure, item->points);
    item->points = *newPoints;
    item->figure = draw ({ .points = item->points, .data = *selectedLine, .chart = getChart() });
    const auto areaNow = getArea (item->figure, item->points);
    repaint (areaBefore.getUnion (areaNow));
}

// Finds where a point of a drawing goes when the user drags it to `place` on the chart: to which price, and to which
// bar (a bar stands for a day, for instance). Returns nothing if the point must not go there.
std::optional<KeyPoint> CLine_Manager::findDraggedPoint (const DrawingTool& tool, juce::Point<float> place) const
{
    // Some drawings may leave the view, but only if the user moves all of their points together.
    if (drag->movesAllPoints && tool.mayLeaveView)
        return findKeyPoint (place);

    // A point that is dragged alone can snap to a price of its bar, such as the highest one.
    const bool snapsToPrice = tool.dragSnapsToPrice && ! drag->movesAllPoints;
    return findPointInView (tool, place, snapsToPrice);
}

// Finds the bar and price of a dragged point. Returns nothing where the tool's drawings must not go: beside the bars, or left of the visible ones.
std::optional<KeyPoint> CLine_Manager::findPointInView (const DrawingTool& tool, juce::Point<float> place, bool snapsToPrice) const
{
    const auto point = findKeyPoint (place, snapsToPrice, /*mustBeOnBar*/ tool.alwaysStaysOnBars());
    const bool isLeftOfVisibleBars = point && point->x < 0;
    if (isLeftOfVisibleBars && tool.staysOnVisibleBarsWhileDragged())
        return std::nullopt;
    return point;
}

// Finds the points of the selected drawing after the mouse has moved by `mouseMovement` since the user pressed it.
// He drags the whole drawing or one of its points. Returns nothing if a point must not go there.
std::optional<std::vector<KeyPoint>> CLine_Manager::findNewPoints (juce::Point<float> mouseMovement) const
{
    const auto& tool = *findTool (selectedLine->id);

    // Begin with the points as they were at the press, and move those that he drags.
    auto points = drag->points;
    for (const size_t number : drag->draggedPoints)
    {
        const juce::Point<float> placeAtPress (points[number].x, points[number].y);
        const auto newPoint = findDraggedPoint (tool, placeAtPress + mouseMovement);
        if (! newPoint)
            return std::nullopt;
        points[number] = *newPoint;
    }

    // Some tools keep all points at the same price. Then the other points take the price of the dragged one.
    // If he drags the whole drawing, any point will do, as all points have moved alike.
    const auto draggedPoint = points[drag->draggedPoints.back()];
    moveOtherPoints (tool, points, draggedPoint, getChart());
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

// Finishes what the press of the mouse has begun: a point of a new drawing, a drag, or a click. The eraser only serves for one click.
void CLine_Manager::mouseUp (const juce::MouseEvent& event)
{
    if (draft)
        return placeDraftPoint (event.position);
    putEraserAway();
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

// Leaves no drawing selected. Gives up a drag, and a drawing that isn't finished yet.
void CLine_Manager::deselect()
{
    drag.reset();                                        // the new place of a drawing is only saved at the end of a drag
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

// Carries out a command from the menu of the selected drawing.
void CLine_Manager::onToolCommand (int id)
{
    if (id == deleteOneLine)
        deleteSelected();
    else if (id == lineSettings)
        showLineSettings (*this);
}

void CLine_Manager::deleteSelected()
{
    const auto selected = selectedLine;
    deselect();
    if (selected != nullptr)
        deleteLine (selected);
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

// Gives the style of one drawing (`model`), such as its colour, to all others of the same tool on this share or index,
// also to those for other periods. With `copiesVisibility`, they are also hidden or shown like `model`.
void CLine_Manager::restyleAllOfTool (const Line_Data& model, bool copiesVisibility)
{
    // The chart is still empty.
    if (lines == nullptr)
        return;

    // Drawings in the user's file that this program can't read are kept as they are.
    for (const auto& line : lines->getAll())
        if (line->isReadable() && line->hasSameTool (model))
            line->copyStyle (model, copiesVisibility);
}
