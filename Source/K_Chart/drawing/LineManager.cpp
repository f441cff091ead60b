#include "K_Chart/drawing/LineManager.h"

#include "K_Chart/drawing/DrawTools.h"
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

// The line colour of the skins whose form for the dark or for the light skin is the given colour. Null: it is no line colour.
const SkinColour* findLineColour (juce::uint32 argb)
{
    static const auto colours = []                       // kept, as each painted line needs them
    {
        std::vector<SkinColour> lines;
        std::ranges::copy_if (getSkinColours(), std::back_inserter (lines), [] (const auto& entry)
        {
            return entry.id >= skin::kline::line1 && entry.id <= skin::kline::line9;
        });
        return lines;
    }();
    const auto found = std::ranges::find_if (colours, [argb] (const auto& entry) { return entry.dark == argb || entry.light == argb; });
    return found != colours.end() ? &*found : nullptr;
}
}

// What is painted for a colour that the user has chosen. A line colour of the other skin could hardly be seen in this one, so its
// counterpart takes its place. Pale colours of formulas, such as yellow, are darker in the white skin. Drawings follow them.
juce::Colour inPresentSkin (juce::uint32 argb)
{
    if (const auto* colour = findLineColour (argb))
        return getSkinColour (colour->id);
    const juce::Colour chosen (argb);
    const auto& skins = *CLookAndFeelMgr::getInstance();
    return skins.getStyle() == Skin::white ? skins.getFormulaColour ((int) argb).withAlpha (chosen.getAlpha()) : chosen;
}

// The colour in which a drawing's lines and text are painted. On a background of its own, a note keeps the colour that the user has chosen,
// as long as it can be read there. If it can't and is a line colour of the skins, its dark or its light form is taken.
juce::Colour getInk (const LineOption& style)
{
    const juce::Colour background (style.backgroundColour), chosen (style.colour);
    const bool hasBackground = background.getFloatAlpha() >= 0.5f;
    if (! hasBackground)
        return inPresentSkin (style.colour);

    constexpr float readableContrast = 0.45f;
    const auto contrast = [&] (juce::Colour ink) { return std::abs (ink.getPerceivedBrightness() - background.getPerceivedBrightness()); };
    const auto* lineColour = findLineColour (style.colour);
    if (lineColour == nullptr || contrast (chosen) >= readableContrast)
        return chosen;
    const juce::Colour dark (lineColour->dark), light (lineColour->light);
    return contrast (dark) < contrast (light) ? light : dark;
}

CLine_Manager::CLine_Manager()
{
    const auto pen = getEmbeddedImage (penPicture), hand = loadImageFile ("drag_hand");
    const juce::Point<int> penTip (0, pen.getHeight() - 1);
    penCursor = makeCursor (pen, penTip, juce::MouseCursor::CrosshairCursor);
    handCursor = makeCursor (hand, hand.getBounds().getCentre(), juce::MouseCursor::UpDownLeftRightResizeCursor);
    userChanged = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { loadLines(); });
}

CLine_Manager::~CLine_Manager() = default;

//======================================================================================================================
// What is shown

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
    linesChanged = lines != nullptr ? lines->changed.subscribe ([this] { refreshLines(); }) : CallbackHandle();
    refreshLines();
}

// After drawings or the chart have changed: paints them anew, and the button 隐藏|显示 of the palette tells whether they are hidden.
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

// The chart adjusts its prices for dividends in another way.
void CLine_Manager::setRecoveryRight (int adjustMode)
{
    if (adjustMode != recoveryRight)
        deselect();                                      // what was selected or begun stands at the former prices
    recoveryRight = adjustMode;
    refreshLines();
}

// Whether a drawing belongs to what the chart shows. Each was made for one period. Only daily prices are adjusted for dividends, so a
// drawing over days also belongs to one way of adjusting them.
bool CLine_Manager::isCurrent (const Line_Data& line) const
{
    const bool isReadable = line.unreadable.isVoid();
    return isReadable && line.timePeriod == period && (period != dayBars || line.recoveryRight == recoveryRight);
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

// What figures need to know about the chart.
FigureChart CLine_Manager::getChart() const
{
    constexpr float narrowestStep = 0.01f;               // figures divide by it, and a chart without bars has none
    return { .width = (float) getWidth(), .height = (float) getHeight(),
             .barStep = std::max (narrowestStep, requestBarStep().step), .decimals = findSecurity (code).getDecimal(),
             .yOfPrice = [this] (const KeyPoint& anyPoint, double price)
             {
                 auto point = anyPoint;                  // the chart only places a price together with a bar
                 point.price = price;
                 requestScreenPoint (point);
                 return point.y;
             },
             .priceAt = [this] (juce::Point<float> place)
             {
                 KeyPoint point { .x = place.x, .y = place.y };
                 requestChartPoint (point, false);
                 return point.price;
             },
             .barsBetween = requestBarsBetween };
}

Figure CLine_Manager::draw (const Line_Data& data, const std::vector<KeyPoint>& points) const
{
    const bool isBeingPlaced = draft && &data == &draft->data;
    auto figure = findTool (data.id)->draw ({ points, data, getChart(), isBeingPlaced });
    figure.fitLabels (data.style.font);
    return figure;
}

// Most figures begin with two points. Before that, nothing is shown.
void CLine_Manager::drawDraft()
{
    if (draft->tool->userPoints == 1 || draft->points.size() > 1)
        draft->figure = draw (draft->data, draft->points);
}

// The pixels that a drawing and its handles take up.
juce::Rectangle<int> CLine_Manager::getArea (const Figure& figure, const std::vector<KeyPoint>& points) const
{
    auto area = figure.getBounds();
    for (const auto& point : points)
        area = area.getUnion (juce::Rectangle<float> (1, 1).withCentre ({ point.x, point.y }));
    return area.expanded (handleSize).getIntersection (getLocalBounds().toFloat()).getSmallestIntegerContainer();
}

// Finds out where all drawings stand on the chart now, if something has changed since the last time.
void CLine_Manager::layOut()
{
    if (! isLayoutOutdated)
        return;
    isLayoutOutdated = false;

    std::vector<KeyPoint> pointsUnderMouse;              // a dragged drawing stays where the mouse has taken it
    if (const auto* dragged = drag ? findShown (selectedLine.get()) : nullptr)
        pointsUnderMouse = dragged->points;

    shownLines.clear();
    for (const auto& line : getCurrentLines())
    {
        if (line->isHidden)
            continue;
        auto points = line->keyPoints;
        if (line == selectedLine && ! pointsUnderMouse.empty())
            points = pointsUnderMouse;
        else
            for (auto& point : points)
                requestScreenPoint (point);
        showLine (line, std::move (points));
    }
    if (! drag && findShown (selectedLine.get()) == nullptr)
        selectedLine = nullptr;                          // it was deleted or hidden, or isn't loaded yet

    if (draft)
    {
        std::for_each_n (draft->points.begin(), draft->fixedPoints, requestScreenPoint);     // the last point stays under the mouse
        if (std::ranges::all_of (draft->points, hasPlaceOnScreen))
            drawDraft();
    }
}

// Adds a drawing to those on show, unless one of the bars that it stands on isn't loaded yet.
void CLine_Manager::showLine (const std::shared_ptr<Line_Data>& line, std::vector<KeyPoint> points)
{
    if (! std::ranges::all_of (points, hasPlaceOnScreen))
        return;
    if (const auto& tool = *findTool (line->id); tool.rule == PointRule::boxOfBars)
        arrangePoints (tool, points, std::nullopt, getChart());                  // the newest bar still grows, and the box with it
    auto figure = draw (*line, points);
    shownLines.push_back ({ line, std::move (points), std::move (figure) });
}

void CLine_Manager::paint (juce::Graphics& g)
{
    layOut();
    const auto visible = g.getClipBounds().toFloat();
    const auto paintFigure = [&] (const Line_Data& line, const Figure& figure)
    {
        figure.paint (g, line.style, figure.fixedColour ? inPresentSkin (*figure.fixedColour) : getInk (line.style), visible);
    };
    for (const auto& item : shownLines)
        paintFigure (*item.line, item.figure);
    if (draft)
        paintFigure (draft->data, draft->figure);

    const auto* selected = findShown (selectedLine.get());
    if (selected != nullptr && findTool (selected->line->id)->entry.group != markGroup)      // marks have no handles
        paintHandles (g, *selected);
}

// A small square at each point by which the user can move it. Between narrow bars only its outline, so that the prices stay in sight.
void CLine_Manager::paintHandles (juce::Graphics& g, const ShownLine& item) const
{
    const bool isBarNarrow = requestBarStep().step <= handleSize / 2;
    g.setColour (findColour (skin::kline::lineHandles));
    for (const auto& point : item.points)
    {
        const auto handle = juce::Rectangle<float> (handleSize, handleSize).withCentre ({ point.x, point.y });
        if (isBarNarrow)
            g.drawRect (handle);
        else
            g.fillRect (handle);
    }
}

void CLine_Manager::lookAndFeelChanged() { repaint(); }

//======================================================================================================================
// Under the mouse

// The drawing as it stands on screen; null: it isn't shown.
CLine_Manager::ShownLine* CLine_Manager::findShown (const Line_Data* line)
{
    const auto found = std::ranges::find_if (shownLines, [line] (const ShownLine& item) { return item.line.get() == line; });
    return found != shownLines.end() ? &*found : nullptr;
}

// The point whose handle is under the mouse.
std::optional<size_t> CLine_Manager::findPointAt (const std::vector<KeyPoint>& points, juce::Point<float> place)
{
    constexpr int tolerance = 2;                         // around the square of the handle: a hand isn't exact
    for (size_t i = 0; i < points.size(); ++i)
        if (std::max (std::abs (place.x - points[i].x), std::abs (place.y - points[i].y)) <= (float) (points[i].radius + tolerance))
            return i;
    return std::nullopt;
}

// The drawing under the mouse. Where several lie over each other, the selected one, else the topmost.
CLine_Manager::ShownLine* CLine_Manager::findAt (juce::Point<float> place)
{
    layOut();
    const auto isUnderMouse = [place] (const ShownLine& item) { return findPointAt (item.points, place) || item.figure.contains (place); };
    if (auto* selected = findShown (selectedLine.get()); selected != nullptr && isUnderMouse (*selected))
        return selected;
    const auto topmost = std::find_if (shownLines.rbegin(), shownLines.rend(), isUnderMouse);
    return topmost != shownLines.rend() ? &*topmost : nullptr;
}

const DrawingTool* CLine_Manager::getActiveTool() const { return findTool (CDrawLineTools::getInstance()->getActiveToolId()); }
bool CLine_Manager::isEditingLine() const { return draft || drag || CDrawLineTools::getInstance()->getActiveToolId() != noTool; }
bool CLine_Manager::hitTest (int x, int y) { return isEditingLine() || findAt ({ (float) x, (float) y }) != nullptr; }

void CLine_Manager::updateCursor (juce::Point<float> place)
{
    if (getActiveTool() != nullptr)
        return setMouseCursor (penCursor);
    const auto* item = findAt (place);
    if (item == nullptr)
        setMouseCursor (juce::MouseCursor::NormalCursor);
    else if (CDrawLineTools::getInstance()->getActiveToolId() == deleteOneLine)
        setMouseCursor (eraserCursor);
    else if (item->line != selectedLine)
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    else if (findPointAt (item->points, place))
        setMouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor);
    else
        setMouseCursor (handCursor);
}

//======================================================================================================================
// Placing

// The bar and the price at a place of the chart. None: there are no bars yet, or the place lies right of the newest bar and the drawing
// needs one there. snapsToPrice: moves the point to the open, high, low or close of the bar if that is near.
std::optional<KeyPoint> CLine_Manager::findKeyPoint (juce::Point<float> place, bool snapsToPrice, bool needsBar) const
{
    KeyPoint point { .x = place.x, .y = place.y };
    requestChartPoint (point, snapsToPrice);
    const bool hasBars = point.time >= 0, isRightOfNewest = point.offset > 0;
    if (! hasBars || (needsBar && isRightOfNewest))
        return std::nullopt;
    return point;
}

// A new drawing looks like the others of its tool for this security. If there are none, it looks as the user chose last for this tool.
// Before he has chosen anything, it gets the tool's colour or a random line colour.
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

// The user has pressed the mouse with a tool: the first point of a new drawing stands there, unless the tool needs a bar at this place.
void CLine_Manager::beginDraft (const DrawingTool& tool, juce::Point<float> place)
{
    if (lines == nullptr)
        return;
    const auto first = findKeyPoint (place, tool.firstSnapsToPrice, tool.staysOnBars == BarRule::always);
    if (! first)
        return;
    deselect();
    draft.emplace();
    draft->tool = &tool;
    draft->data.id = tool.entry.id;
    draft->data.style = chooseFirstStyle (tool);
    draft->points = { *first };
    draft->fixedPoints = tool.userPoints == 1 ? 0 : 1;   // the only point of a drawing follows the mouse until the release
    drawDraft();
    repaint();
}

// The last point of the drawing that is being placed follows the mouse. It stays where it is if it needs a bar and there is none.
void CLine_Manager::moveDraft (juce::Point<float> place, bool needsBar)
{
    layOut();                                            // the chart may have moved under the points already placed
    const auto point = findKeyPoint (place, draft->tool->othersSnapToPrice, needsBar);
    if (! point)
        return;
    const auto formerArea = getArea (draft->figure, draft->points);
    draft->points.resize ((size_t) draft->fixedPoints);
    draft->points.push_back (*point);
    arrangePoints (*draft->tool, draft->points, draft->points.size() - 1, getChart());
    drawDraft();
    repaint (formerArea.getUnion (getArea (draft->figure, draft->points)));
}

// The mouse was released: the moving point of the drawing stays there. If it was the last that the user places, the drawing is finished.
void CLine_Manager::fixDraftPoint (juce::Point<float> place)
{
    const bool isRegression = draft->tool->rule == PointRule::regression, wasDragged = draft->hasMovingPoint();
    const bool needsBar = draft->tool->staysOnBars == BarRule::always;

    // A regression line ends at the last bar that the mouse has met. Any other drawing that needs a bar waits for a release on one.
    if (needsBar && ! isRegression && ! hasBarAt (place))
        return;
    moveDraft (place, needsBar);
    if (! draft->hasMovingPoint())
        return;                                          // a point can't stand there
    if (isRegression && ! wasDragged)
    {
        draft.reset();                                   // a mere click chooses no bars for a regression line
        return repaint();
    }
    ++draft->fixedPoints;
    if (draft->fixedPoints >= draft->tool->userPoints)
        finishDraft();
}

// All points that the user places are there: the drawing is completed, selected and saved.
void CLine_Manager::finishDraft()
{
    const auto line = std::make_shared<Line_Data> (draft->data);
    const auto& tool = *draft->tool;
    line->keyPoints = draft->points;
    draft.reset();
    if (tool.addFurtherPoints != nullptr)
        line->keyPoints = tool.addFurtherPoints ({ line->keyPoints, *line, getChart() });
    for (auto& point : line->keyPoints)
        if (point.time < 0)                              // one of the further points: its bar and price aren't known yet
            requestChartPoint (point, tool.othersSnapToPrice);
    line->timePeriod = period;
    line->recoveryRight = recoveryRight;

    selectedLine = line;
    CDrawLineTools::getInstance()->releaseTool (line->id);
    lines->add (line);
    if (line->id == textNote)
        showSettings();                                  // at once: it gets what is typed next
}

//======================================================================================================================
// Mouse

void CLine_Manager::mouseMove (const juce::MouseEvent& event)
{
    if (draft && getActiveTool() != draft->tool)
    {
        draft.reset();                                   // the tool was released meanwhile
        repaint();
    }
    if (draft)
        moveDraft (event.position, draft->tool->staysOnBars != BarRule::never);
    updateCursor (event.position);
}

// A press begins a new drawing if a tool is chosen, deletes the drawing under the mouse if the eraser is chosen, or else selects it.
void CLine_Manager::mouseDown (const juce::MouseEvent& event)
{
    lastMousePlace = event.position;
    const bool isLeftButton = event.mods.isLeftButtonDown();
    if (const auto* tool = getActiveTool())
    {
        if (isLeftButton && ! draft)
            beginDraft (*tool, event.position);
        return;
    }

    const auto* item = findAt (event.position);
    if (CDrawLineTools::getInstance()->getActiveToolId() == deleteOneLine)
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

// A press on the handle of a point moves that point, any other press the whole drawing. Of a note, only the box moves then: the tip of its
// pointer stays.
void CLine_Manager::beginDrag (const ShownLine& item, juce::Point<float> place)
{
    constexpr size_t boxOfNote = 1;
    drag = { .start = place, .points = item.points, .movedPoint = findPointAt (item.points, place) };
    if (item.line->id == textNote && ! drag->movedPoint)
        drag->movedPoint = boxOfNote;
}

// Moves the drawing that is being placed, or the selected one. A quick mouse reports only some places of its way. A drawing that has to
// stay on the bars therefore follows the whole way in steps of 4 pixels: it stops at the newest bar, not somewhere before it.
void CLine_Manager::mouseDrag (const juce::MouseEvent& event)
{
    const auto from = lastMousePlace, way = event.position - from;
    lastMousePlace = event.position;
    const DrawingTool* tool = nullptr;
    if (draft)
        tool = draft->tool;
    else if (selectedLine != nullptr)
        tool = findTool (selectedLine->id);
    const bool staysOnBars = tool != nullptr && tool->staysOnBars != BarRule::never;
    const int steps = staysOnBars ? 1 + (int) way.getDistanceFromOrigin() / 4 : 1;
    for (int step = 1; step <= steps; ++step)
    {
        const auto place = from + way * ((float) step / (float) steps);
        if (draft)
            moveDraft (place, staysOnBars);
        else if (drag && (drag->hasMoved || event.getDistanceFromDragStart() > 2))           // a press with an unsteady hand moves nothing
            dragSelected (place);
    }
}

// Moves the selected drawing, or one point of it, as far as the mouse has moved since the press.
void CLine_Manager::dragSelected (juce::Point<float> place)
{
    auto* item = findShown (selectedLine.get());
    if (item == nullptr)
        return;
    const auto& tool = *findTool (selectedLine->id);
    const bool isMouseOffBars = tool.staysOnBars != BarRule::never && ! hasBarAt (place);
    const auto points = isMouseOffBars ? std::nullopt : findDraggedPoints (tool, place - drag->start);
    if (! points)
        return;                                          // it can't go there, and stays

    drag->hasMoved = true;
    const auto formerArea = getArea (item->figure, item->points);
    item->points = *points;
    item->figure = draw (*selectedLine, *points);
    repaint (formerArea.getUnion (getArea (item->figure, item->points)));
}

// The points of the selected drawing after the mouse has moved some way from the press. None: a point would leave the bars on which the
// drawing has to stay, or the view.
std::optional<std::vector<KeyPoint>> CLine_Manager::findDraggedPoints (const DrawingTool& tool, juce::Point<float> way) const
{
    const bool movesAsWhole = ! drag->movedPoint, snapsToPrice = ! movesAsWhole && tool.othersSnapToPrice;
    const auto barRule = movesAsWhole && tool.mayLeaveBarsAsWhole ? BarRule::never : tool.staysOnBars;
    auto points = drag->points;
    for (size_t i = 0; i < points.size(); ++i)
        if (movesAsWhole || i == *drag->movedPoint)
        {
            const auto moved = findKeyPoint (juce::Point (points[i].x, points[i].y) + way, snapsToPrice, barRule == BarRule::always);
            const bool hasLeftView = moved && moved->x < 0;
            if (! moved || (hasLeftView && barRule != BarRule::never))
                return std::nullopt;
            points[i] = *moved;
        }
    arrangePoints (tool, points, drag->movedPoint, getChart());
    return points;
}

// The drawing keeps its new place.
void CLine_Manager::finishDrag()
{
    const bool hasMoved = drag->hasMoved;
    drag.reset();
    const auto* item = findShown (selectedLine.get());
    if (! hasMoved || item == nullptr)
        return;
    selectedLine->keyPoints = item->points;
    lines->saveAndShow();
}

void CLine_Manager::mouseUp (const juce::MouseEvent& event)
{
    if (draft)
        return fixDraftPoint (event.position);
    CDrawLineTools::getInstance()->releaseTool (deleteOneLine);                  // it serves for one click, also if that met no drawing
    if (drag)
        finishDrag();
    else if (event.mods.isPopupMenu() && selectedLine != nullptr)
        showContextMenu();
    updateCursor (event.position);
}

void CLine_Manager::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (const auto* item = findAt (event.position); item != nullptr && item->line->id == textNote && event.mods.isLeftButtonDown())
        showSettings();
}

void CLine_Manager::select (std::shared_ptr<Line_Data> line)
{
    if (line == selectedLine)
        return;
    selectedLine = std::move (line);
    repaint();
}

// Also gives up a drawing that is being placed or dragged.
void CLine_Manager::deselect()
{
    drag.reset();
    if (draft)
    {
        draft.reset();
        repaint();
    }
    select (nullptr);
}

//======================================================================================================================
// Commands

void CLine_Manager::showContextMenu()
{
    juce::PopupMenu menu;
    juce::PopupMenu::Item remove ("删除"_s);
    remove.itemID = deleteOneLine;
    remove.shortcutKeyDescription = "Delete";
    menu.addItem (remove);
    menu.addItem (lineSettings, "设置"_s);
    menu.showMenuAsync ({}, toMessageThread (*this, [] (CLine_Manager& self, int id)
    {
        if (id != 0)
            self.onToolCommand (id);
    }));
}

// A choice of the selected drawing's menu, or the Delete key.
void CLine_Manager::onToolCommand (int id)
{
    if (id == deleteOneLine)
    {
        const auto unwanted = selectedLine;
        deselect();
        if (unwanted != nullptr)
            deleteLine (unwanted);
    }
    else if (id == lineSettings)
        showSettings();
}

void CLine_Manager::deleteLine (std::shared_ptr<Line_Data> unwanted)
{
    lines->remove ([&] (const Line_Data& line) { return &line == unwanted.get(); });
}

// A button of the palette that concerns all drawings on show.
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
        showSettings();
}

void CLine_Manager::showSettings() { showLineSettings (*this); }

// After a change of drawings that getCurrentLines() gave. All charts of the security show it.
void CLine_Manager::saveLines()
{
    if (lines != nullptr)
        lines->saveAndShow();
}

// Gives all drawings of a tool the style of one, also those over other periods. hidesOrShows: also hides or shows them, as that one is.
void CLine_Manager::restyleAll (const Line_Data& like, bool hidesOrShows)
{
    if (lines == nullptr)
        return;
    for (const auto& line : lines->getAll())
        if (line->id == like.id && line->unreadable.isVoid())
        {
            line->style = like.style;
            if (hidesOrShows)
                line->isHidden = like.isHidden;
        }
}
