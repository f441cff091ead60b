#include "K_Chart/page/BarInfoWindow.h"

#include <dvex/lookups.h>

#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/Text.h"
#include "constants/Labels.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int margin = 8, topMargin = 3, bottomMargin = 5, spaceAroundTime = 2, smallestValueWidth = 60;

bool isKnown (double value) { return value > invalidValue; }
double toLots (int64_t shares) { return static_cast<double> (shares) / 100.0; }

int getColourOfChange (double change)
{
    if (change > 0.0)
        return skin::kline::rise;
    return change < 0.0 ? skin::kline::fall : skin::kline::flat;
}

// In percent; "--" if a value is missing or the whole is 0.
juce::String formatRatio (double part, double whole)
{
    if (! isKnown (part) || ! isKnown (whole) || whole <= 0.0)
        return "--";
    return formatFixed (part / whole * 100.0, 2) + "%";
}

// A price or a change of prices, coloured as risen or fallen against the reference; "--" if it is missing.
BarFigure describePrice (const juce::String& title, double price, double reference, int decimals)
{
    if (! isKnown (price))
        return { title, "--" };
    return { title, formatFixed (price, decimals), getColourOfChange (price - reference) };
}
}

// When a bar began: "2023/01/05,四" for days and longer bars, "14:35,四" for minutes and hours; "--" without a bar. time: in seconds.
juce::String describeBarTime (int64_t time, int period)
{
    if (time <= 0)
        return "--";
    const juce::Time start (time * 1000);                // the toolkit counts milliseconds
    const juce::String weekday = WeekdayChars[start.getDayOfWeek()];
    return start.formatted (period < dayBars ? "%H:%M" : "%Y/%m/%d") + "," + weekday;
}

// All figures of a bar, each with its title and colour. An index has no turnover rate, and only shares of the STAR market are traded after hours.
std::vector<BarFigure> describeBar (const v1::HisQuote& bar, const v1::ObjInfo& security, bool isOldest)
{
    const int decimals = security.getDecimal();
    const double priceBefore = isOldest ? 0.0 : bar.previousClose;               // all prices of the oldest bar are coloured as risen

    std::vector<BarFigure> figures;
    figures.push_back (describePrice ("开  盘"_s, bar.open, priceBefore, decimals));
    figures.push_back (describePrice ("最高价"_s, bar.high, priceBefore, decimals));
    figures.push_back (describePrice ("最低价"_s, bar.low, priceBefore, decimals));
    figures.push_back (describePrice ("收  盘"_s, bar.close, priceBefore, decimals));
    figures.push_back ({ "成交量"_s, formatAmount (toLots (bar.volume), 1) });
    figures.push_back ({ "成交额"_s, formatAmount (bar.amount, 1) });

    constexpr double noChange = 0.0;
    const bool hasChange = isKnown (bar.close) && isKnown (bar.previousClose);
    const double change = hasChange ? bar.close - bar.previousClose : invalidValue;
    const auto changeFigure = describePrice ("涨  跌"_s, change, noChange, decimals);
    figures.push_back (changeFigure);
    figures.push_back ({ "涨  幅"_s, formatRatio (change, bar.previousClose), changeFigure.colourId });

    if (! security.isIndex())
    {
        const auto tradableShares = static_cast<double> (dvex::QZdata_getCapital (security.code, bar.time));
        figures.push_back ({ "换  手"_s, formatRatio (static_cast<double> (bar.volume), tradableShares) });
    }
    figures.push_back ({ "振  幅"_s, formatRatio (bar.high - bar.low, bar.previousClose) });
    if (security.isSciTechInno())
    {
        figures.push_back ({ "盘后手"_s, formatAmount (toLots (bar.afterHoursVolume), 1) });
        figures.push_back ({ "盘后额"_s, formatAmount (bar.afterHoursAmount, 1) });
    }
    return figures;
}

CQZ_ReticleView::CQZ_ReticleView (const CK_Data& shown) : series (shown), font (makeYaHeiFont (17.0f))
{
    setOpaque (true);
    setMouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor);
}

// This small window tells the prices and other figures of the bar under the chart's cross-hair. A bar stands for a day,
// for instance. The window is updated when the cross-hair has moved or the chart has changed.
void CQZ_ReticleView::update()
{
    const int number = series.getBarUnderCrossHair();
    const auto bar = series.getBar (number);

    // Where there is no bar, the last figures stay until the chart shows another security.
    const int lastBarOnShow = series.getLastIndex();
    const bool isBarOnShow = bar && number <= lastBarOnShow;
    if (isBarOnShow)
        showBar (*bar, /*isOldest*/ number == 0);
    else if (isShowingFormerSecurity())
        clearFigures();
}

// Whether the figures are still those of another share than the one that the chart shows now.
bool CQZ_ReticleView::isShowingFormerSecurity() const { return series.getCode() != shownCode; }

void CQZ_ReticleView::clearFigures() { showBar (/*an empty bar*/ {}, /*isOldest*/ false); }

// Shows the figures of a bar. The window may become narrower only for another security, so that its width doesn't change from bar to bar.
void CQZ_ReticleView::showBar (const v1::HisQuote& bar, bool isOldest)
{
    const bool mayBecomeNarrower = isShowingFormerSecurity();
    shownCode = series.getCode();
    figures = describeBar (bar, series.getSecurity(), isOldest);
    time = describeBarTime (bar.time, series.getPeriod());
    fitSize (mayBecomeNarrower);
    repaint();
}

// Makes the window large enough for all figures.
void CQZ_ReticleView::fitSize (bool mayBecomeNarrower)
{
    int valueWidth = smallestValueWidth;
    for (const auto& figure : figures)
        valueWidth = juce::jmax (valueWidth, getTextWidth (font, figure.text));

    const int titleWidth = getTextWidth (font, "成交量:"_s);                     // no other title is wider
    const int widthOfFigures = margin + titleWidth + margin + valueWidth + margin;
    const int widthOfTime = margin + getTextWidth (font, time) + margin;
    const int neededWidth = juce::jmax (widthOfFigures, widthOfTime);
    const int width = mayBecomeNarrower ? neededWidth : juce::jmax (neededWidth, getWidth());

    const int numRows = 1 + (int) figures.size();        // the time stands above the figures
    const int height = topMargin + spaceAroundTime + numRows * getRowHeight() + bottomMargin;
    setSize (width, height);
    keepOnChart();
    constrainer.setMinimumOnscreenAmounts (height, width, height, width);        // the user can't drag it off the chart
}

void CQZ_ReticleView::lookAndFeelChanged() { repaint(); }
void CQZ_ReticleView::parentSizeChanged() { keepOnChart(); }

// The window may have grown beyond the edge of the chart, or the chart may have become smaller.
void CQZ_ReticleView::keepOnChart() { setTopLeftPosition (getBounds().constrainedWithin (getParentComponent()->getLocalBounds()).getPosition()); }

void CQZ_ReticleView::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::kline::labelFill));
    g.setFont (font);
    auto area = getLocalBounds().reduced (margin, 0).withTrimmedTop (topMargin);
    g.setColour (findColour (skin::kline::labelText));
    drawText (g, time, area.removeFromTop (getRowHeight() + spaceAroundTime), juce::Justification::centred);

    for (const auto& figure : figures)
    {
        const auto row = area.removeFromTop (getRowHeight());
        g.setColour (findColour (skin::kline::labelText));
        drawText (g, figure.title + ":", row, juce::Justification::centredLeft);
        g.setColour (findColour (figure.colourId));
        drawText (g, figure.text, row, juce::Justification::centredRight);
    }
    g.setColour (findColour (skin::kline::labelBorder));
    g.drawRect (getLocalBounds());
}

void CQZ_ReticleView::mouseDown (const juce::MouseEvent& event) { dragger.startDraggingComponent (this, event); }
void CQZ_ReticleView::mouseDrag (const juce::MouseEvent& event) { dragger.dragComponent (this, event, &constrainer); }
