#include "minute/PricePane.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr std::array overlayColours { skin::minute::overlay1, skin::minute::overlay2, skin::minute::overlay3 };
}

class MainBlock::View final : public MinuteIndicatorBaseView
{
public:
    explicit View (const MainBlock& pane) : MinuteIndicatorBaseView (pane.timeAxis, pane.percentAxis), block (pane) {}

private:
    void drawContent (juce::Graphics& g) override { block.drawLines (g); }

    const MainBlock& block;
};

MainBlock::MainBlock (const MinuteData& minuteData, const XCoordinate& axis)
    : data (minuteData), timeAxis (axis), percentAxis (minuteData), priceAxis (minuteData, percentAxis), view (std::make_unique<View> (*this))
{
    setInterceptsMouseClicks (false, false);
    addAndMakeVisible (priceAxis);
    addAndMakeVisible (percentAxis);
    addAndMakeVisible (*view);
}

MainBlock::~MainBlock() = default;

void MainBlock::resized()
{
    auto area = getLocalBounds();
    priceAxis.setBounds (area.removeFromLeft (axisWidth));
    percentAxis.setBounds (area.removeFromRight (axisWidth));
    view->setBounds (area);
    relayout();
}

// Takes over the prices. Several days side by side leave out the trading after hours.
void MainBlock::dataChanged()
{
    prices.clear();
    const bool withAfterHours = data.getNumShownDays() == 1;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            if (withAfterHours || ! isAfterHours (minute.time))
                prices.push_back ({ minute.price, minute.time });
    for (auto& line : formulaLines)
        line->recompute();
    relayout();
}

void MainBlock::relayout()
{
    applyRanges();
    layoutLines();
}

// The axes reach as far as all that is drawn. Only the trend sticks of an index have a scale of their own.
void MainBlock::applyRanges()
{
    auto& ranges = percentAxis.ranges;
    ranges.clearRanges();
    for (const auto& line : formulaLines)
        if (line->getName() != trendIndicator)
            ranges.setRange (line->getName(), line->getRange(), data.getPreviousClose());
    for (const auto& overlay : overlays)
        ranges.setRange (overlay->getCode(), overlay->getRange (timeAxis), overlay->getPreviousClose());
    percentAxis.computeRange();
    priceAxis.computeRange();
}

// Finds the place of each minute's price in the pane, and those of the other lines.
void MainBlock::layoutLines()
{
    const double previousClose = data.getPreviousClose();
    points.clear();
    for (const auto& [price, time] : prices)
    {
        const double x = timeAxis.xOfTime (time);
        const bool canBeDrawn = x >= 0 && previousClose > 0;
        points.emplace_back (x - axisWidth, canBeDrawn ? percentAxis.yOfPrice (previousClose, price) : noPoint);
    }
    for (auto& line : formulaLines)
        line->layoutLines (timeAxis, percentAxis);
    for (auto& overlay : overlays)
        overlay->layoutPoints (timeAxis, percentAxis);
    view->repaint();
}

void MainBlock::drawLines (juce::Graphics& g) const
{
    drawCurve (g, points, findColour (skin::minute::priceLine));
    for (const auto& line : formulaLines)
        line->draw (g, *view);
    for (const auto& overlay : overlays)
        drawCurve (g, overlay->getPoints(), findColour (overlay->getColourId()));
}

// Shares have the average price beside the price line. The main indices have a leading line and trend sticks, other indices nothing.
void MainBlock::setupFormulaLines()
{
    showFormula (leadingLineIndicator, data.isMainIndex());
    showFormula (trendIndicator, data.isMainIndex());
    showFormula (averagePriceIndicator, ! data.getInfo().isIndex());
}

void MainBlock::showFormula (const juce::String& name, bool isShown)
{
    if (isShown)
        addFormula (name);
    else
        removeFormula (name);
}

// Lays an indicator over the price line. False: there is none of that name.
bool MainBlock::addFormula (const juce::String& name)
{
    if (hasFormula (name))
        return true;
    if (createMinuteIndicator (name.toStdString()) == nullptr)
        return false;
    formulaLines.push_back (std::make_unique<MainFormulaBlock> (data, name));
    return true;
}

void MainBlock::removeFormula (const juce::String& name)
{
    std::erase_if (formulaLines, [&] (const auto& line) { return line->getName().equalsIgnoreCase (name); });
}

bool MainBlock::hasFormula (const juce::String& name) const
{
    return std::ranges::any_of (formulaLines, [&] (const auto& line) { return line->getName().equalsIgnoreCase (name); });
}

bool MainBlock::hasOverlay (const juce::String& code) const
{
    return std::ranges::any_of (overlays, [&] (const auto& overlay) { return overlay->getCode().equalsIgnoreCase (code); });
}

// Lays another security over the price line, in a colour that no other has. Nothing happens when all colours are taken.
void MainBlock::addOverlay (const juce::String& code)
{
    const auto freeColour = std::ranges::find_if (overlayColours, [this] (int colourId)
    {
        return std::ranges::none_of (overlays, [=] (const auto& overlay) { return overlay->getColourId() == colourId; });
    });
    if (freeColour == overlayColours.end() || hasOverlay (code))
        return;

    const auto whenMinutesChange = [this]
    {
        relayout();
        if (onLegendChanged)
            onLegendChanged();
    };
    overlays.push_back (std::make_unique<MinAddBlock> (code, data.getNumDays(), *freeColour, whenMinutesChange));
}

// Overlays are numbered from 1; 0 removes all of them.
void MainBlock::removeOverlay (int number)
{
    if (number == 0)
    {
        overlays.clear();
        hiddenOverlayCode.clear();
    }
    else if (number > 0 && number <= getNumOverlays())
        overlays.erase (overlays.begin() + number - 1);
    relayout();
}

// An overlay of the security that the chart itself shows now is hidden. It returns when the chart shows another one.
void MainBlock::securityChanged()
{
    const auto isOfChart = [this] (const juce::String& code) { return code.equalsIgnoreCase (data.getCode()); };
    if (! isOfChart (hiddenOverlayCode))
    {
        const auto returningCode = hiddenOverlayCode;
        const bool isOneHidden = std::erase_if (overlays, [&] (const auto& overlay) { return isOfChart (overlay->getCode()); }) > 0;
        hiddenOverlayCode = isOneHidden ? data.getCode() : juce::String();
        if (returningCode.isNotEmpty())
            addOverlay (returningCode);
    }
    relayout();
}

// All that the user has laid over the price line, for his next visit. The hidden one is among them.
juce::StringArray MainBlock::getOverlayCodes() const
{
    juce::StringArray codes;
    for (const auto& overlay : overlays)
        codes.add (overlay->getCode());
    if (hiddenOverlayCode.isNotEmpty())
        codes.add (hiddenOverlayCode);
    return codes;
}

juce::StringArray MainBlock::getOverlayNames() const
{
    juce::StringArray names;
    for (const auto& overlay : overlays)
        names.add (overlay->getName());
    return names;
}

void MainBlock::setOverlayDays (int days)
{
    for (auto& overlay : overlays)
        overlay->setDays (days);
}

void MainBlock::reloadOverlays()
{
    for (auto& overlay : overlays)
        overlay->reload();
}

void MainBlock::setOverlaysActive (bool areActive)
{
    for (auto& overlay : overlays)
        overlay->setActive (areActive);
}

std::vector<LegendEntry> MainBlock::buildLegend (int64_t time) const
{
    auto entries = priceLegend (time);
    const auto append = [&] (const std::vector<LegendEntry>& more) { entries.insert (entries.end(), more.begin(), more.end()); };
    for (const auto& line : formulaLines)
        append (line->legendEntries (time));
    for (const auto& overlay : overlays)
        append (overlay->legendEntries (time));
    return entries;
}

// The price at that time, or else the latest one. A small chart without other panes also shows the change.
std::vector<LegendEntry> MainBlock::priceLegend (int64_t time) const
{
    const double previousClose = data.getPreviousClose();
    if (prices.empty() || previousClose <= 0)
        return {};

    const auto sameTime = std::ranges::find (prices, time, &MinPoint::time);
    const double price = sameTime != prices.end() ? sameTime->price : prices.back().price;
    const int colour = price > previousClose ? skin::minute::rise : skin::minute::fall;
    const auto text = formatFixed (price, data.getDecimals());
    if (compactLegend)
        return { { "  " + text, colour }, { "  " + formatFixed ((price - previousClose) / previousClose * 100, 2) + "%", colour } };
    return { { "现价:"_s, skin::minute::legendText }, { text, colour } };
}

void MainBlock::showValuesAt (double y)
{
    priceAxis.showValueAt (y);
    percentAxis.showValueAt (y);
}

void MainBlock::showPrice (double price) { showValuesAt (priceAxis.yOfValue (price)); }

void MainBlock::hideValues()
{
    priceAxis.hideCursorValue();
    percentAxis.hideCursorValue();
}

// The point of the price line so many minutes after that time, or before it when the step is negative. It never leaves the line.
std::optional<MainBlock::LinePoint> MainBlock::stepCursor (int64_t time, int step) const
{
    if (prices.empty())
        return {};
    const auto current = std::ranges::upper_bound (prices, time, {}, &MinPoint::time) - prices.begin() - 1;
    const auto last = (std::ptrdiff_t) prices.size() - 1;
    return pointOfMinute ((size_t) juce::jlimit<std::ptrdiff_t> (0, last, current + step));
}

// The last or the first point of the price line.
std::optional<MainBlock::LinePoint> MainBlock::edgeCursor (bool last) const
{
    if (prices.empty())
        return {};
    return pointOfMinute (last ? prices.size() - 1 : 0);
}

// The point in this pane, whose axis lies at the left of the price line. Without a place of its own, it stands at the upper edge.
MainBlock::LinePoint MainBlock::pointOfMinute (size_t index) const
{
    const auto& [x, y] = points[index];
    return { juce::Point<double> (x + axisWidth, y == noPoint ? 0.0 : y).roundToInt(), prices[index].time, prices[index].price };
}

// Where a value of one of the indicator's lines stands in the pane; noPoint when there is none.
double MainFormulaBlock::yOfValue (const QZFormulaLine& line, double value, const MainPercentY& percentAxis) const
{
    const double previousClose = formulaData.getData().getPreviousClose();
    const bool isMissing = value == -DBL_MAX || (line.name == leadingLineIndicator && value == 0);
    if (isMissing || previousClose <= 0)
        return noPoint;
    if (line.name != trendIndicator)
        return percentAxis.yOfPrice (previousClose, value);

    // Trend sticks stand on the middle of the pane. The longest one takes a quarter of its height.
    const double height = percentAxis.getHeight(), largest = getRange().max;
    return height / 2 - (largest > 0 ? value * height / 4 / largest : 0.0);
}

// Finds the places of the indicator's lines and texts in the pane.
void MainFormulaBlock::layoutLines (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    const double previousClose = formulaData.getData().getPreviousClose();
    const auto layOut = [&] (auto& output, const std::vector<int64_t>& times, auto yOfMinute)
    {
        output.points.clear();
        for (size_t minute = 0; minute < std::min (output.values.size(), times.size()); ++minute)
        {
            const double x = timeAxis.xOfTime (times[minute]);
            const bool isOnShow = x >= 0;
            output.points.emplace_back (x - axisWidth, isOnShow ? yOfMinute (minute) : noPoint);
        }
    };

    for (const auto& [date, day] : formulaData.getResults())
        for (const auto& [line, texts] : day.outputs)
            if (line != nullptr)
                layOut (*line, day.times, [&] (size_t minute) { return yOfValue (*line, line->values[minute], percentAxis); });
            else
                layOut (*texts, day.times, [&] (size_t minute)
                {
                    const bool hasText = texts->isMarked (minute) && previousClose > 0;
                    return hasText ? percentAxis.yOfPrice (previousClose, texts->prices[minute]) : noPoint;
                });
}

void MainFormulaBlock::draw (juce::Graphics& g, const juce::Component& view) const
{
    const int yOfZero = view.getHeight() / 2;            // of trend sticks: no other indicator over the price line has sticks
    for (const auto& [date, day] : formulaData.getResults())
        for (const auto& [line, texts] : day.outputs)
        {
            if (texts != nullptr)
                drawMarks (g, *texts);
            else if (line->kind == QZFormulaLine::sticks)
                drawSticks (g, *line, yOfZero, view.findColour (skin::minute::rise), view.findColour (skin::minute::fall));
            else if (line->kind == QZFormulaLine::curve)
                drawCurve (g, line->points, line->colour != QZFormulaLine::noColour
                                            ? CLookAndFeelMgr::getInstance()->getFormulaColour ((int) line->colour)
                                            : view.findColour (skin::minute::legendValue));
        }
}

// Writes the text at the price of each marked minute. It never reaches over the upper edge of the pane.
void MainFormulaBlock::drawMarks (juce::Graphics& g, const QZFormulaDraw& marks)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (marks.label);
    const auto width = (double) getTextWidth (font, text), height = (double) font.getHeight();
    g.setFont (font);
    g.setColour (CLookAndFeelMgr::getInstance()->getFormulaColour ((int) marks.colour));
    for (const auto& [x, y] : marks.points)
    {
        if (y == noPoint)
            continue;
        const double top = std::max (0.0, y - height * 0.5);
        drawText (g, text, juce::Rectangle<double> (x - width * 0.5, top, width, height).toFloat(), juce::Justification::centredBottom);
    }
}

// Names and figures of the indicator at that time. Those of an index have none, as they are read by their shape.
std::vector<LegendEntry> MainFormulaBlock::legendEntries (int64_t time) const
{
    const int decimals = std::max (formulaData.getData().getDecimals(), 2);
    std::vector<LegendEntry> entries;
    for (const auto& [name, colour, value] : formulaData.valuesAt (time))
    {
        if (name == leadingLineIndicator || name == trendIndicator)              // the lines of an index
            continue;
        entries.push_back ({ name == averagePriceIndicator ? "均价:"_s : name + ":", skin::minute::legendText });
        entries.push_back ({ value != -DBL_MAX ? formatFixed (value, decimals) : juce::String ("--"), skin::minute::legendValue });
    }
    return entries;
}
