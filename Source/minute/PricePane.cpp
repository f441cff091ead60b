#include "minute/PricePane.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr std::array overlayColours { skin::minute::overlay1, skin::minute::overlay2, skin::minute::overlay3 };
constexpr const char* indexLines[] = { "LINGXIAN", "DKX" };
}

class MainBlock::View final : public MinuteIndicatorBaseView
{
public:
    explicit View (const MainBlock& pane) : MinuteIndicatorBaseView (pane.timeAxis, pane.percentAxis), block (pane) {}

private:
    void drawContent (juce::Graphics& g) override { block.drawLines (g); }

    const MainBlock& block;
};

MainBlock::MainBlock (const Min_Data& minuteData, const XCoordinate& axis)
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

// Everything drawn fits between the edges, apart from DKX, which has a scale of its own.
void MainBlock::applyRanges()
{
    auto& ranges = percentAxis.ranges;
    ranges.clearRanges();
    for (const auto& line : formulaLines)
        if (line->getName() != "DKX")
            ranges.setRange (line->getName(), line->getRange(), data.getPreviousClose());
    for (const auto& overlay : overlays)
        ranges.setRange (overlay->getCode(), overlay->getRange (timeAxis), overlay->getBase());
    percentAxis.computeRange();
    priceAxis.computeRange();
}

void MainBlock::layoutLines()
{
    const double base = data.getPreviousClose();
    points.clear();
    for (const auto& [price, time] : prices)
    {
        const double x = timeAxis.xOfTime (time);
        points.emplace_back (x - axisWidth, x < 0 || base <= 0 ? noPoint : percentAxis.yOfPrice (base, price));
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

void MainBlock::setupFormulaLines()
{
    for (const auto* name : indexLines)
        if (data.isMainIndex())
            addFormula (name);
        else
            removeFormula (name);
    if (data.getInfo().isIndex())
        removeFormula ("AVERAGE");
    else
        addFormula ("AVERAGE");
}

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

void MainBlock::addOverlay (const juce::String& code)
{
    const auto colour = std::ranges::find_if (overlayColours, [this] (int colourId)
    {
        return std::ranges::none_of (overlays, [=] (const auto& overlay) { return overlay->getColourId() == colourId; });
    });
    if (colour == overlayColours.end() || hasOverlay (code))
        return;
    overlays.push_back (std::make_unique<MinAddBlock> (code, data.getDays(), *colour, [this]
    {
        relayout();
        if (onLegendChanged)
            onLegendChanged();
    }));
}

void MainBlock::removeOverlay (int number)
{
    if (number == 0)
    {
        overlays.clear();
        putAside.clear();
    }
    else if (number > 0 && number <= getNumOverlays())
        overlays.erase (overlays.begin() + number - 1);
    relayout();
}

void MainBlock::securityChanged()
{
    const auto returning = std::exchange (putAside, {});
    const auto isOwn = [this] (const juce::String& code) { return code.equalsIgnoreCase (data.getCode()); };
    if (std::erase_if (overlays, [&] (const auto& overlay) { return isOwn (overlay->getCode()); }) > 0 || isOwn (returning))
        putAside = data.getCode();
    if (returning.isNotEmpty() && ! isOwn (returning))
        addOverlay (returning);
    relayout();
}

juce::StringArray MainBlock::getOverlayCodes() const
{
    juce::StringArray codes;
    for (const auto& overlay : overlays)
        codes.add (overlay->getCode());
    if (putAside.isNotEmpty())
        codes.add (putAside);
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

std::vector<LegendEntry> MainBlock::priceLegend (int64_t time) const
{
    const double base = data.getPreviousClose();
    if (prices.empty() || base <= 0)
        return {};

    const auto at = std::ranges::find (prices, time, &MinPoint::time);
    const double price = at != prices.end() ? at->price : prices.back().price;
    const int colour = price > base ? skin::minute::rise : skin::minute::fall;
    const auto text = formatFixed (price, data.getDecimals());
    if (compactLegend)
        return { { "  " + text, colour }, { "  " + formatFixed ((price - base) / base * 100, 2) + "%", colour } };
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
    priceAxis.hideValue();
    percentAxis.hideValue();
}

std::optional<MainBlock::LinePoint> MainBlock::stepCursor (int64_t time, int step) const
{
    if (prices.empty())
        return {};
    const auto after = std::ranges::upper_bound (prices, time, {}, &MinPoint::time) - prices.begin();
    return pointAt ((size_t) juce::jlimit<std::ptrdiff_t> (0, (std::ptrdiff_t) prices.size() - 1, after - 1 + step));
}

std::optional<MainBlock::LinePoint> MainBlock::edgeCursor (bool last) const
{
    if (prices.empty())
        return {};
    return pointAt (last ? prices.size() - 1 : 0);
}

MainBlock::LinePoint MainBlock::pointAt (size_t index) const
{
    const auto& [x, y] = points[index];
    return { juce::Point<double> (x + axisWidth, y == noPoint ? 0.0 : y).roundToInt(), prices[index].time, prices[index].price };
}

void MainFormulaBlock::layoutLines (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    const double base = formulaData.getData().getPreviousClose(), height = percentAxis.getHeight();
    const auto yOfPrice = [&] (double price) { return base > 0 ? percentAxis.yOfPrice (base, price) : noPoint; };
    const auto yOf = [&] (const QZFormulaLine& line, double value)
    {
        if (value == -DBL_MAX || base <= 0 || (line.name == "LINGXIAN" && value == 0))
            return noPoint;
        if (line.name == "DKX")                          // from the middle, a quarter of the height at most
            return height / 2 - (getRange().max > 0 ? value * height / 4 / getRange().max : 0.0);
        return yOfPrice (value);
    };
    const auto layOut = [&] (auto& output, const std::vector<int64_t>& times, auto yAt)
    {
        output.points.clear();
        for (size_t i = 0; i < std::min (output.values.size(), times.size()); ++i)
        {
            const double x = timeAxis.xOfTime (times[i]);
            output.points.emplace_back (x - axisWidth, x < 0 ? noPoint : yAt (i));
        }
    };

    for (const auto& [date, day] : formulaData.getResults())
        for (const auto& [line, draw] : day.outputs)
            if (line != nullptr)
                layOut (*line, day.times, [&] (size_t i) { return yOf (*line, line->values[i]); });
            else
                layOut (*draw, day.times, [&] (size_t i) { return draw->isMarked (i) ? yOfPrice (draw->prices[i]) : noPoint; });
}

void MainFormulaBlock::draw (juce::Graphics& g, const juce::Component& view) const
{
    for (const auto& [date, day] : formulaData.getResults())
        for (const auto& [line, marks] : day.outputs)
        {
            if (marks != nullptr)
                drawMarks (g, *marks);
            else if (line->kind == QZFormulaLine::curve)
                drawCurve (g, line->points, line->colour != QZFormulaLine::noColour
                                            ? CLookAndFeelMgr::getInstance()->getFormulaColour ((int) line->colour)
                                            : view.findColour (skin::minute::legendValue));
            else if (line->kind == QZFormulaLine::sticks)
                drawSticks (g, *line, view.getHeight() / 2, view.findColour (skin::minute::rise), view.findColour (skin::minute::fall));
        }
}

// The running top keeps a mark from standing above the one before it.
void MainFormulaBlock::drawMarks (juce::Graphics& g, const QZFormulaDraw& marks)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (marks.label);
    const auto width = (double) getTextWidth (font, text), height = (double) font.getHeight();
    g.setFont (font);
    g.setColour (CLookAndFeelMgr::getInstance()->getFormulaColour ((int) marks.colour));
    double top = 0;
    for (const auto& [x, y] : marks.points)
    {
        if (y == noPoint)
            continue;
        top = std::max (top, y - height * 0.5);
        drawText (g, text, juce::Rectangle<double> (x - width * 0.5, top, width, height).toFloat(), juce::Justification::centredBottom);
    }
}

std::vector<LegendEntry> MainFormulaBlock::legendEntries (int64_t time) const
{
    const int decimals = std::max (formulaData.getData().getDecimals(), 2);
    std::vector<LegendEntry> entries;
    for (const auto& [name, colour, value] : formulaData.valuesAt (time))
    {
        if (name == "LINGXIAN" || name == "DKX")
            continue;
        entries.push_back ({ name == "AVERAGE" ? "均价:"_s : name + ":", skin::minute::legendText });
        entries.push_back ({ value != -DBL_MAX ? formatFixed (value, decimals) : juce::String ("--"), skin::minute::legendValue });
    }
    return entries;
}
