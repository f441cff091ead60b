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

// A chart has two scales, one in prices and one in percent. This fits both to all lines that the chart shows: its price
// line, indicators (lines that are calculated from the trades), and overlays (the price lines of other securities).
void MainBlock::applyRanges()
{
    // Collect the lowest and the highest price of each line. The lines are compared by their changes since the day
    // before, so each range needs the previous close, too: the last price of that day.
    auto& rangesOfLines = percentAxis.rangesOfLines;
    rangesOfLines.clearRanges();

    // An indicator whose values aren't prices is left out, as it has a scale of its own.
    for (const auto& line : formulaLines)
        if (line->showsPrices())
            rangesOfLines.setRange (line->getName(), line->getRange(), data.getPreviousClose());

    // Each overlay has the previous close of its own security.
    for (const auto& overlay : overlays)
        rangesOfLines.setRange (overlay->getCode(), overlay->getRange (timeAxis), overlay->getPreviousClose());

    // `percentAxis` adds the price line, and finds the range of all lines. `priceAxis` then takes over this range.
    percentAxis.computeRange();
    priceAxis.computeRange();
}

// Finds the points of all lines in the pane.
void MainBlock::layoutLines()
{
    points.clear();
    for (const auto& [price, time] : prices)
        points.push_back (timeAxis.pointInPane (time, percentAxis.yOfPrice (data.getPreviousClose(), price)));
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

void MainBlock::addFormula (const juce::String& name)
{
    if (! hasFormula (name))
        formulaLines.push_back (std::make_unique<MainFormulaBlock> (data, name));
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

// Lays another security over the price line, in a colour that no other overlay has. Nothing happens when all colours are taken.
void MainBlock::addOverlay (const juce::String& code)
{
    const auto isFree = [this] (int colourId)
    {
        return std::ranges::none_of (overlays, [=] (const auto& overlay) { return overlay->getColourId() == colourId; });
    };
    const auto colour = std::ranges::find_if (overlayColours, isFree);
    if (colour == overlayColours.end())
        return;
    const auto whenMinutesChange = [this] { overlaysChanged(); };
    overlays.push_back (std::make_unique<MinAddBlock> (code, data.getNumDays(), *colour, whenMinutesChange));
    overlaysChanged();
}

void MainBlock::removeOverlay (int index)
{
    if (index < getNumOverlays())                        // the overlay may have gone while its menu was open
        overlays.erase (overlays.begin() + index);
    overlaysChanged();
}

void MainBlock::removeAllOverlays()
{
    overlays.clear();
    hiddenOverlayCode.clear();
    overlaysChanged();
}

void MainBlock::overlaysChanged()
{
    relayout();
    onOverlaysChanged();
}

// The user can lay the price lines of other securities over a chart, as overlays. Now the chart itself shows another
// security. An overlay with the same security would repeat the chart's own line. So the overlay is hidden: removed now,
// and added again when the chart shows something else.
void MainBlock::securityChanged()
{
    const juce::String newCode = data.getCode(), hiddenUntilNow = hiddenOverlayCode;

    // Hide the overlay with the new security, if there is one: remember its code, and remove the overlay.
    hiddenOverlayCode = hasOverlay (newCode) ? newCode : juce::String();
    std::erase_if (overlays, [&] (const auto& overlay) { return overlay->getCode().equalsIgnoreCase (newCode); });

    // Add the overlay that was hidden because the chart itself showed the same security until now.
    if (hiddenUntilNow.isNotEmpty())
        addOverlay (hiddenUntilNow);
    overlaysChanged();
}

// All that the user has laid over the price line, for his next visit. The hidden overlay is among them.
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

// What the title says about the price, the indicators over it and the overlays at this minute.
std::vector<LegendEntry> MainBlock::buildLegend (int64_t time) const
{
    auto legend = priceLegend (time);
    const auto append = [&] (const std::vector<LegendEntry>& entries) { legend.insert (legend.end(), entries.begin(), entries.end()); };
    for (const auto& line : formulaLines)
        append (line->legendEntries (time));
    for (const auto& overlay : overlays)
        append (overlay->legendEntries (time));
    return legend;
}

// Writes the price at this minute, or else the latest price, for the line of texts above the chart. The colour compares
// it with the previous close, the last price of the day before.
std::vector<LegendEntry> MainBlock::priceLegend (int64_t time) const
{
    const double previousClose = data.getPreviousClose();
    if (prices.empty() || previousClose <= 0)
        return {};
    const auto sameTime = std::ranges::find (prices, time, &MinPoint::time);
    const double price = sameTime != prices.end() ? sameTime->price : prices.back().price;
    const int colour = price > previousClose ? skin::minute::rise : skin::minute::fall;
    const auto priceText = formatFixed (price, data.getDecimals());
    if (! compactLegend)
        return { { "现价:"_s, skin::minute::legendText }, { priceText, colour } };

    // The compact legend has no caption, but also shows the change in percent.
    const double changeInPercent = (price - previousClose) / previousClose * 100;
    return { { "  " + priceText, colour }, { "  " + formatFixed (changeInPercent, 2) + "%", colour } };
}

// The point of the price line so many minutes after this time, or before it when the step is negative. The ends of the line are the limits.
std::optional<MainBlock::LinePoint> MainBlock::stepCursor (int64_t time, int step) const
{
    if (prices.empty())
        return {};
    const auto firstLater = std::ranges::upper_bound (prices, time, {}, &MinPoint::time);
    const int current = (int) (firstLater - prices.begin()) - 1, last = (int) prices.size() - 1;
    return pointOfMinute ((size_t) juce::jlimit (0, last, current + step));
}

// The last or the first point of the price line.
std::optional<MainBlock::LinePoint> MainBlock::edgeCursor (bool isLast) const
{
    if (prices.empty())
        return {};
    return pointOfMinute (isLast ? prices.size() - 1 : 0);
}

// The point in this pane, whose axis lies at the left of the price line. Where nothing is drawn, the point is at the upper edge.
MainBlock::LinePoint MainBlock::pointOfMinute (size_t index) const
{
    const auto& [x, y] = points[index];
    return { juce::Point<double> (x + axisWidth, y == notDrawn ? 0.0 : y).roundToInt(), prices[index].time, prices[index].price };
}

// How far below the top of the pane the indicator is drawn at this minute.
double MainFormulaBlock::yOfMinute (const FormulaOutput& output, size_t minute, const MainPercentY& percentAxis) const
{
    const double value = output.getDrawnValue (minute);
    if (value == missingValue)
        return notDrawn;
    if (! showsPrices())
        return yOnOwnScale (value, percentAxis.getHeight());
    return percentAxis.yOfPrice (formulaData.getData().getPreviousClose(), value);
}

// Where a value stands that isn't a price: 0 in the middle of the pane, and the largest value a quarter of the height above.
double MainFormulaBlock::yOnOwnScale (double value, double heightOfPane) const
{
    const double largestValue = getRange().max;
    return heightOfPane / 2 - value * heightOfPane / 4 / largestValue;
}

// Finds the points of the indicator's lines and texts in the pane. Each day has lines and texts of its own.
void MainFormulaBlock::layoutLines (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    for (const auto& [date, day] : formulaData.getResults())
        for (const auto& output : day.outputs)
        {
            FormulaSeries& lineOfDay = output.getSeries();
            lineOfDay.points.clear();
            for (size_t minute = 0; minute < day.times.size(); ++minute)
                lineOfDay.points.push_back (timeAxis.pointInPane (day.times[minute], yOfMinute (output, minute, percentAxis)));
        }
}

// Draws the indicator over the price line. Each output is either a text or a line, drawn as sticks from the middle of the pane or as a curve.
void MainFormulaBlock::draw (juce::Graphics& g, const juce::Component& view) const
{
    for (const auto& [date, day] : formulaData.getResults())
        for (const auto& [lineOfDay, textOfDay] : day.outputs)
            if (textOfDay != nullptr)
                writeAtMarkedMinutes (g, *textOfDay);
            else if (lineOfDay->kind == QZFormulaLine::sticks)
                drawSticks (g, *lineOfDay, view.getHeight() / 2, view.findColour (skin::minute::rise), view.findColour (skin::minute::fall));
            else
                drawCurve (g, lineOfDay->points, view.findColour (skin::minute::legendValue));
}

// Writes the text at the price of each marked minute. At the upper edge of the pane, the text moves inside.
void MainFormulaBlock::writeAtMarkedMinutes (juce::Graphics& g, const QZFormulaDraw& marks)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (marks.label);
    const auto width = (double) getTextWidth (font, text), height = (double) font.getHeight();
    g.setFont (font);
    g.setColour (CLookAndFeelMgr::getInstance()->getFormulaColour ((int) marks.colour));
    for (const auto& [x, y] : marks.points)
    {
        if (y == notDrawn)
            continue;
        const double left = x - width * 0.5, top = std::max (0.0, y - height * 0.5);
        drawText (g, text, juce::Rectangle<double> (left, top, width, height).toFloat(), juce::Justification::centredBottom);
    }
}

// The names and values of the indicator's lines at this minute, as the title of the chart shows them.
std::vector<LegendEntry> MainFormulaBlock::legendEntries (int64_t time) const
{
    const bool onlyShapeCounts = getName() == leadingLineIndicator || getName() == trendIndicator;
    if (onlyShapeCounts)
        return {};
    const int decimals = std::max (formulaData.getData().getDecimals(), 2);
    std::vector<LegendEntry> entries;
    for (const auto& line : formulaData.valuesAt (time))
    {
        const auto caption = getName() == averagePriceIndicator ? "均价"_s : line.name;
        const auto value = line.value == missingValue ? juce::String ("--") : formatFixed (line.value, decimals);
        entries.push_back ({ caption + ":", skin::minute::legendText });
        entries.push_back ({ value, skin::minute::legendValue });
    }
    return entries;
}
