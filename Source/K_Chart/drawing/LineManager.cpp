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

juce::MouseCursor makeCursor (const juce::Image& picture, juce::Point<int> tip, juce::MouseCursor::StandardCursorType otherwise)
{
    return picture.isValid() ? juce::MouseCursor (picture, tip.x, tip.y) : juce::MouseCursor (otherwise);
}

// A line colour of either skin; null for any other.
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

juce::Colour inPresentSkin (juce::uint32 argb)
{
    if (const auto* colour = findLineColour (argb))
        return getSkinColour (colour->id);
    const auto& skins = *CLookAndFeelMgr::getInstance();
    // The white skin replaces the tools' own yellow, for example.
    const juce::Colour chosen (argb);
    return skins.getStyle() == Skin::white ? skins.getFormulaColour ((int) argb).withAlpha (chosen.getAlpha()) : chosen;
}

juce::Colour getInk (const LineOption& style)
{
    const juce::Colour ground (style.backgroundColour), chosen (style.colour);
    if (ground.getFloatAlpha() < 0.5f)
        return inPresentSkin (style.colour);

    constexpr float readable = 0.45f;
    const auto contrast = [&] (juce::Colour ink) { return std::abs (ink.getPerceivedBrightness() - ground.getPerceivedBrightness()); };
    const auto* colour = findLineColour (style.colour);
    if (colour == nullptr || contrast (chosen) >= readable)
        return chosen;
    return std::max (juce::Colour (colour->dark), juce::Colour (colour->light), [&] (auto one, auto other)
    {
        return contrast (one) < contrast (other);
    });
}

CLine_Manager::CLine_Manager()
{
    const auto pen = getEmbeddedImage (penPicture), hand = loadImageFile ("drag_hand");
    penCursor = makeCursor (pen, { 0, pen.getHeight() - 1 }, juce::MouseCursor::CrosshairCursor);
    handCursor = makeCursor (hand, hand.getBounds().getCentre(), juce::MouseCursor::UpDownLeftRightResizeCursor);
    userChanged = keepUserChangeCallback (UserChangeStep::loadNewUser, [this] { loadLines(); });
}

CLine_Manager::~CLine_Manager() = default;

//======================================================================================================================
// What is shown

void CLine_Manager::switchSecurity (const juce::String& newCode)
{
    if (std::exchange (code, newCode) != newCode)
        loadLines();
}

void CLine_Manager::loadLines()
{
    draft.reset();
    dragPoints.clear();
    selected = nullptr;
    lines = code.isNotEmpty() ? DrawnLines::of (code) : nullptr;
    linesChanged = lines != nullptr ? lines->changed.keep ([this] { linesReplaced(); }) : CallbackHandle();
    linesReplaced();
}

void CLine_Manager::linesReplaced()
{
    relayoutLines();
    if (auto* palette = CDrawLineTools::getInstanceWithoutCreating())
        palette->showHidden (*this);
}

void CLine_Manager::setPeriod (int newPeriod)
{
    if (std::exchange (period, newPeriod) != newPeriod)
        deselect();
    linesReplaced();
}

void CLine_Manager::setRecoveryRight (int adjustMode)
{
    if (std::exchange (recoveryRight, adjustMode) != adjustMode)
        deselect();
    linesReplaced();
}

// Only daily bars are adjusted, so only their drawings belong to one adjustment.
bool CLine_Manager::isCurrent (const Line_Data& line) const
{
    return line.unreadable.isVoid() && line.timePeriod == period && (period != dayBars || line.recoveryRight == recoveryRight);
}

std::vector<std::shared_ptr<Line_Data>> CLine_Manager::getCurrentLines() const
{
    std::vector<std::shared_ptr<Line_Data>> current;
    if (lines != nullptr)
        std::ranges::copy_if (lines->getAll(), std::back_inserter (current), [this] (const auto& line) { return isCurrent (*line); });
    return current;
}

void CLine_Manager::relayoutLines()
{
    outdated = true;
    repaint();
}

FigureChart CLine_Manager::getChart() const
{
    return { .width = (float) getWidth(), .height = (float) getHeight(),
             .barStep = std::max (0.01f, requestBarStep().step), .decimals = findSecurity (code).getDecimal(),
             .yOfPrice = [this] (const KeyPoint& base, double price)
             {
                 auto point = base;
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

Figure CLine_Manager::draw (const Line_Data& data, const std::vector<KeyPoint>& points, bool placing) const
{
    auto figure = findTool (data.id)->draw ({ points, data, getChart(), placing });
    figure.fitLabels (data.style.font);
    return figure;
}

void CLine_Manager::drawDraft()
{
    if (draft->tool->userPoints == 1 || draft->points.size() > 1)
        draft->figure = draw (draft->data, draft->points, true);
}

juce::Rectangle<int> CLine_Manager::getArea (const Figure& figure, const std::vector<KeyPoint>& points) const
{
    auto area = figure.getBounds();
    for (const auto& point : points)
        area = area.getUnion (juce::Rectangle<float> (1, 1).withCentre ({ point.x, point.y }));
    return area.expanded (handleSize).getIntersection (getLocalBounds().toFloat()).getSmallestIntegerContainer();
}

void CLine_Manager::layOut()
{
    if (! std::exchange (outdated, false))
        return;
    const auto isPlaced = [] (const KeyPoint& point) { return point.x > -FLT_MAX; };         // false: its bar isn't loaded yet
    const bool isDragging = ! dragPoints.empty();
    const auto* held = isDragging ? findShown (selected.get()) : nullptr;
    const auto dragged = held != nullptr ? held->points : std::vector<KeyPoint>();           // where the mouse has taken them

    shown.clear();
    bool isSelectedShown = false;
    for (const auto& line : getCurrentLines())
    {
        if (line->isHidden)
            continue;
        const bool isDragged = line == selected && ! dragged.empty();
        auto points = isDragged ? dragged : line->keyPoints;
        if (! isDragged)
            for (auto& point : points)
                requestScreenPoint (point);
        if (! std::ranges::all_of (points, isPlaced))
            continue;
        if (const auto& tool = *findTool (line->id); tool.rule == PointRule::boxOfBars)
            arrangePoints (tool, points, std::nullopt, getChart());            // the newest bar still grows
        auto figure = draw (*line, points, false);
        isSelectedShown |= line == selected;
        shown.push_back ({ line, std::move (points), std::move (figure) });
    }
    if (selected != nullptr && ! isSelectedShown && ! isDragging)
        selected = nullptr;
    if (draft)
    {
        std::for_each_n (draft->points.begin(), draft->fixed, requestScreenPoint);
        if (std::ranges::all_of (draft->points, isPlaced))
            drawDraft();
    }
}

void CLine_Manager::paint (juce::Graphics& g)
{
    layOut();
    const auto colourOf = [] (const Line_Data& line, const Figure& figure)
    {
        return figure.fixedColour ? inPresentSkin (*figure.fixedColour) : getInk (line.style);
    };
    const auto visible = g.getClipBounds().toFloat();
    for (const auto& item : shown)
        item.figure.paint (g, item.line->style, colourOf (*item.line, item.figure), visible);
    if (draft)
        draft->figure.paint (g, draft->data.style, colourOf (draft->data, draft->figure), visible);

    if (const auto* item = findShown (selected.get()); item != nullptr && findTool (item->line->id)->entry.group != markGroup)
    {
        g.setColour (findColour (skin::kline::lineHandles));
        for (const auto& point : item->points)
        {
            const auto handle = juce::Rectangle<float> (handleSize, handleSize).withCentre ({ point.x, point.y });
            if (requestBarStep().step > handleSize / 2)
                g.fillRect (handle);
            else
                g.drawRect (handle);                     // the prices under it stay in sight
        }
    }
}

void CLine_Manager::lookAndFeelChanged() { repaint(); }

//======================================================================================================================
// Under the mouse

CLine_Manager::Shown* CLine_Manager::findShown (const Line_Data* line)
{
    const auto found = std::ranges::find_if (shown, [line] (const Shown& item) { return item.line.get() == line; });
    return line != nullptr && found != shown.end() ? &*found : nullptr;
}

int CLine_Manager::findPointAt (const std::vector<KeyPoint>& points, juce::Point<float> place)
{
    constexpr int tolerance = 2;                         // around the square of the handle: a hand isn't exact
    for (size_t i = 0; i < points.size(); ++i)
        if (std::max (std::abs (place.x - points[i].x), std::abs (place.y - points[i].y)) <= (float) (points[i].radius + tolerance))
            return (int) i;
    return -1;
}

CLine_Manager::Shown* CLine_Manager::findAt (juce::Point<float> place)
{
    layOut();
    if (auto* item = findShown (selected.get()); item != nullptr && (findPointAt (item->points, place) >= 0 || item->figure.contains (place)))
        return item;
    for (auto item = shown.rbegin(); item != shown.rend(); ++item)
        if (findPointAt (item->points, place) >= 0 || item->figure.contains (place))
            return &*item;
    return nullptr;
}

const DrawingTool* CLine_Manager::getActiveTool() const { return findTool (CDrawLineTools::getInstance()->getActiveToolId()); }

bool CLine_Manager::isEditingLine() const { return draft || ! dragPoints.empty() || CDrawLineTools::getInstance()->getActiveToolId() >= 0; }

bool CLine_Manager::hitTest (int x, int y) { return isEditingLine() || findAt ({ (float) x, (float) y }) != nullptr; }

void CLine_Manager::updateCursor (juce::Point<float> place)
{
    if (getActiveTool() != nullptr)
        return setMouseCursor (penCursor);
    const auto* item = findAt (place);
    if (item == nullptr)
        setMouseCursor (juce::MouseCursor::NormalCursor);
    else if (CDrawLineTools::getInstance()->getActiveToolId() == deleteOne)
        setMouseCursor (juce::MouseCursor::TopEdgeResizeCursor);
    else if (item->line != selected)
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    else
        setMouseCursor (findPointAt (item->points, place) >= 0 ? juce::MouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor) : handCursor);
}

//======================================================================================================================
// Placing

std::optional<KeyPoint> CLine_Manager::placePoint (juce::Point<float> place, bool snap, bool needsBar) const
{
    KeyPoint point { .x = place.x, .y = place.y };
    requestChartPoint (point, snap);
    if (point.time < 0 || (needsBar && point.offset > 0))                        // no bars yet, or right of the newest
        return std::nullopt;
    return point;
}

// A new object looks like the others of its tool, else as the user chose last, else it has the tool's or an indicator's colour.
LineOption CLine_Manager::getFirstStyle (const DrawingTool& tool) const
{
    for (const auto& line : lines->getAll())
        if (line->id == tool.entry.id)
            return line->style;
    auto& options = *LineOptionMgr::getInstance();
    if (const auto option = options.getOption (tool.entry.id))
        return *option;
    LineOption style;
    style.colour = tool.colour ? *tool.colour : findColour (skin::kline::line1 + juce::Random::getSystemRandom().nextInt (9)).getARGB();
    options.setOption (tool.entry.id, style);
    return style;
}

void CLine_Manager::beginDraft (const DrawingTool& tool, juce::Point<float> place)
{
    const auto first = lines != nullptr ? placePoint (place, tool.firstSnapsToPrice, tool.staysOnBars == BarRule::always) : std::nullopt;
    if (! first)
        return;
    deselect();
    draft.emplace();
    draft->tool = &tool;
    draft->data.id = tool.entry.id;
    draft->data.style = getFirstStyle (tool);
    draft->points = { *first };
    draft->fixed = tool.userPoints == 1 ? 0 : 1;
    drawDraft();
    repaint();
}

void CLine_Manager::moveDraft (juce::Point<float> place, bool isDragged)
{
    layOut();                                            // the chart may have moved under the points already placed
    const auto rule = draft->tool->staysOnBars;
    const bool needsBar = rule == BarRule::always || (rule == BarRule::whileDragged && isDragged);
    const auto point = placePoint (place, draft->tool->othersSnapToPrice, needsBar);
    if (! point)
        return;
    const auto before = getArea (draft->figure, draft->points);
    draft->points.resize ((size_t) draft->fixed);
    draft->points.push_back (*point);
    arrangePoints (*draft->tool, draft->points, (size_t) draft->fixed, getChart());
    drawDraft();
    repaint (before.getUnion (getArea (draft->figure, draft->points)));
}

void CLine_Manager::fixDraftPoint (juce::Point<float> place)
{
    const bool isFitted = draft->tool->rule == PointRule::regression, wasDragged = draft->hasMovingPoint();
    if (draft->tool->staysOnBars == BarRule::always && ! isFitted && ! hasBarAt (place))
        return;                                          // the draft waits for a bar; a fitted one ends at the last bar that it reached
    moveDraft (place, false);
    if (! draft->hasMovingPoint())
        return;                                          // a point can't stand there
    if (isFitted && ! wasDragged)                        // a click without a drag
    {
        draft.reset();
        return repaint();
    }
    if (++draft->fixed < draft->tool->userPoints)
        return;

    auto finished = *std::exchange (draft, std::nullopt);
    if (finished.tool->addFurtherPoints != nullptr)
        finished.points = finished.tool->addFurtherPoints ({ finished.points, finished.data, getChart(), true });
    for (auto& point : finished.points)
        if (point.time < 0)
            requestChartPoint (point, finished.tool->othersSnapToPrice);
    finished.data.keyPoints = finished.points;
    finished.data.timePeriod = period;
    finished.data.recoveryRight = recoveryRight;

    const auto line = std::make_shared<Line_Data> (std::move (finished.data));
    selected = line;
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
        moveDraft (event.position);
    updateCursor (event.position);
}

void CLine_Manager::mouseDown (const juce::MouseEvent& event)
{
    lastPlace = event.position;
    if (const auto* tool = getActiveTool())
    {
        if (event.mods.isLeftButtonDown() && ! draft)
            beginDraft (*tool, event.position);
        return;
    }

    const auto* item = findAt (event.position);
    if (CDrawLineTools::getInstance()->getActiveToolId() == deleteOne)
    {
        if (item != nullptr && event.mods.isLeftButtonDown())
            lines->remove ([unwanted = item->line] (const Line_Data& line) { return &line == unwanted.get(); });
        return;
    }

    if (item == nullptr)
        return deselect();
    select (item->line);
    if (! event.mods.isLeftButtonDown())
        return;
    const auto* chosen = findShown (selected.get());
    dragStart = event.position;
    dragPoints = chosen->points;
    draggedPoint = findPointAt (dragPoints, event.position);
    if (selected->id == textNote && draggedPoint < 0)
        draggedPoint = 1;                                // the box moves, its pointer stays
    moved = false;
}

// A drawing that stays on the bars stops at the last place that it may have. A quick mouse reports only places before and behind that.
void CLine_Manager::mouseDrag (const juce::MouseEvent& event)
{
    const auto from = std::exchange (lastPlace, event.position), way = event.position - from;
    const auto* tool = draft ? draft->tool : selected != nullptr ? findTool (selected->id) : nullptr;
    const int steps = tool != nullptr && tool->staysOnBars != BarRule::never ? 1 + (int) way.getDistanceFromOrigin() / 4 : 1;
    for (int step = 1; step <= steps; ++step)
    {
        const auto place = from + way * ((float) step / (float) steps);
        if (draft)
            moveDraft (place);
        else if (! dragPoints.empty() && (moved || event.getDistanceFromDragStart() > 2))
            dragSelected (place);
    }
}

void CLine_Manager::dragSelected (juce::Point<float> place)
{
    auto* item = findShown (selected.get());
    if (item == nullptr)
        return;
    const auto& tool = *findTool (selected->id);
    if (tool.staysOnBars != BarRule::never && ! hasBarAt (place))
        return;
    const auto by = place - dragStart;
    const bool single = draggedPoint >= 0;
    const auto bars = tool.mayLeaveBarsAsWhole && ! single ? BarRule::never : tool.staysOnBars;
    auto points = dragPoints;
    for (size_t i = 0; i < points.size(); ++i)
    {
        if (single && (int) i != draggedPoint)
            continue;
        const auto point = placePoint (juce::Point (points[i].x, points[i].y) + by, single && tool.othersSnapToPrice, bars == BarRule::always);
        if (! point || (bars != BarRule::never && point->x < 0))
            return;                                      // the drawing would leave the bars
        points[i] = *point;
    }
    arrangePoints (tool, points, single ? std::optional ((size_t) draggedPoint) : std::nullopt, getChart());
    moved = true;
    const auto before = getArea (item->figure, item->points);
    item->points = points;
    item->figure = draw (*selected, points, false);
    repaint (before.getUnion (getArea (item->figure, item->points)));
}

void CLine_Manager::finishDrag()
{
    const auto* item = findShown (selected.get());
    dragPoints.clear();
    if (! std::exchange (moved, false) || item == nullptr)
        return;
    selected->keyPoints = item->points;
    lines->edited();
}

void CLine_Manager::mouseUp (const juce::MouseEvent& event)
{
    if (draft)
        return fixDraftPoint (event.position);
    CDrawLineTools::getInstance()->releaseTool (deleteOne);                      // whether the click met a drawing or not
    if (! dragPoints.empty())
        finishDrag();
    else if (event.mods.isPopupMenu() && selected != nullptr)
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
    if (std::exchange (selected, line) != line)
        repaint();
}

void CLine_Manager::deselect()
{
    dragPoints.clear();
    if (std::exchange (draft, std::nullopt))
        repaint();
    select (nullptr);
}

//======================================================================================================================
// Commands

void CLine_Manager::showContextMenu()
{
    juce::PopupMenu menu;
    juce::PopupMenu::Item remove ("删除"_s);
    remove.itemID = deleteOne;
    remove.shortcutKeyDescription = "Delete";
    menu.addItem (remove);
    menu.addItem (lineSettings, "设置"_s);
    menu.showMenuAsync ({}, toMessageThread (*this, [] (CLine_Manager& self, int id)
    {
        if (id != 0)
            self.onToolCommand (id);
    }));
}

void CLine_Manager::onToolCommand (int id)
{
    if (id == deleteOne)
    {
        const auto unwanted = selected;
        deselect();
        if (unwanted != nullptr)
            lines->remove ([&] (const Line_Data& line) { return &line == unwanted.get(); });
    }
    else if (id == lineSettings)
        showSettings();
}

void CLine_Manager::onPaletteAction (int id)
{
    if (id == hideOrShow)
    {
        const bool hide = CDrawLineTools::getInstance()->isHidePressed();
        for (const auto& line : getCurrentLines())
            line->isHidden = hide;
        if (lines != nullptr)
            lines->edited();
    }
    else if (id == deleteAll)
    {
        const juce::WeakReference self (this);
        if (askToDeleteAllLines() && self != nullptr && lines != nullptr)
            lines->remove ([this] (const Line_Data& line) { return isCurrent (line); });
    }
    else if (id == lineSettings)
        showSettings();
}

void CLine_Manager::showSettings() { showLineSettings (*this); }

void CLine_Manager::linesRestyled (bool keep)
{
    if (keep && lines != nullptr)
        lines->edited();
    relayoutLines();
}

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
