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

// Describes a price, or the change of a price, for the small window that tells the figures of a day, for instance. The
// colour shows a rise or a fall against the reference: the price before or, for a change, 0.
BarFigure describePrice (const juce::String& title, double price, double reference, int decimals)
{
    if (! isKnown (price))
        return { title, "--" };
    return { title, formatFixed (price, decimals), getColourOfChange (price - reference) };
}
}

// Writes when a bar of the chart ends, and on which weekday: "14:35,四" if the bar stands for some minutes,
// "2023/01/05,四" if it stands for a day or more, and "--" if there is no bar.
juce::String describeBarTime (int64_t time, int period)
{
    if (time <= 0)
        return "--";

    // `time` is in seconds, but the toolkit counts milliseconds.
    const juce::Time timeOfBar (time * 1000);
    const juce::String weekday = WeekdayChars[timeOfBar.getDayOfWeek()];
    const bool isShorterThanDay = period < dayBars;
    return timeOfBar.formatted (isShorterThanDay ? "%H:%M" : "%Y/%m/%d") + "," + weekday;
}

// Lists what a small window tells about a bar of the chart, each figure with its title and colour.
// A bar stands for a day or another period of trade in a share or an index (`security`).
std::vector<BarFigure> describeBar (const v1::HisQuote& bar, const v1::ObjInfo& security, bool isOldest)
{
    const int decimals = security.getDecimal();

    // Colours tell whether a price is above or below the last one before the bar. In the oldest bar, all look risen.
    const double priceBefore = isOldest ? 0.0 : bar.previousClose;

    // The first, highest, lowest and last price, then how many lots of 100 shares were traded, and for how much money.
    std::vector<BarFigure> figures;
    figures.push_back (describePrice ("开  盘"_s, bar.open, priceBefore, decimals));
    figures.push_back (describePrice ("最高价"_s, bar.high, priceBefore, decimals));
    figures.push_back (describePrice ("最低价"_s, bar.low, priceBefore, decimals));
    figures.push_back (describePrice ("收  盘"_s, bar.close, priceBefore, decimals));
    figures.push_back ({ "成交量"_s, formatAmount (toLots (bar.volume), 1) });
    figures.push_back ({ "成交额"_s, formatAmount (bar.amount, 1) });

    // The change since the last price before the bar, as a price and in percent.
    constexpr double noChange = 0.0;
    const bool hasChange = isKnown (bar.close) && isKnown (bar.previousClose);
    const double change = hasChange ? bar.close - bar.previousClose : invalidValue;
    const auto changeFigure = describePrice ("涨  跌"_s, change, noChange, decimals);
    figures.push_back (changeFigure);
    figures.push_back ({ "涨  幅"_s, formatRatio (change, bar.previousClose), changeFigure.colourId });

    // The turnover rate: which part of a company's tradable shares was traded. An index has no shares.
    if (! security.isIndex())
    {
        const auto tradableShares = static_cast<double> (dvex::QZdata_getCapital (security.code, bar.time));
        figures.push_back ({ "换  手"_s, formatRatio (static_cast<double> (bar.volume), tradableShares) });
    }

    // How far the highest and the lowest price are apart, in percent.
    figures.push_back ({ "振  幅"_s, formatRatio (bar.high - bar.low, bar.previousClose) });

    // Only shares of the exchange's board for science and technology are also traded after hours.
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
    // Bars are numbered from the oldest one, 0. The number is -1 if there is no cross-hair.
    const int number = series.getBarUnderCrossHair();
    const auto bar = series.getBar (number);

    // When the user scrolls to older bars, the bar with the cross-hair may leave the chart at the right edge.
    const int lastBarOnShow = series.getLastIndex();
    const bool isScrolledOut = number > lastBarOnShow;

    // Without a bar to show, the window keeps its former figures, unless the chart now shows another share.
    const bool isNewSecurity = series.getCode() != shownCode;
    if (bar && ! isScrolledOut)
        showBar (*bar, /*isOldest*/ number == 0);
    else if (isNewSecurity)
        showBar (/*an empty bar*/ {}, /*isOldest*/ false);
}

// Shows the figures of one bar of the chart in this small window: the prices of a day, for instance, and how much was
// traded. The oldest bar has none before it with which its prices could be compared.
void CQZ_ReticleView::showBar (const v1::HisQuote& bar, bool isOldest)
{
    // The window may only become narrower for another share. Otherwise, its width would change from bar to bar.
    const bool mayBecomeNarrower = series.getCode() != shownCode;
    shownCode = series.getCode();
    figures = describeBar (bar, series.getSecurity(), isOldest);
    time = describeBarTime (bar.time, series.getPeriod());
    fitSize (mayBecomeNarrower);
    repaint();
}

// Makes this small window large enough for its rows. The first tells the time of a bar on the chart, each other row a
// figure of this bar, with the title at the left and the value at the right.
void CQZ_ReticleView::fitSize (bool mayBecomeNarrower)
{
    // The widest value decides how much room the values get.
    int valueWidth = smallestValueWidth;
    for (const auto& figure : figures)
        valueWidth = juce::jmax (valueWidth, getTextWidth (font, figure.text));

    // No title is wider than this one.
    const int titleWidth = getTextWidth (font, "成交量:"_s);
    const int widthOfFigures = margin + titleWidth + margin + valueWidth + margin;
    const int widthOfTime = margin + getTextWidth (font, time) + margin;
    const int neededWidth = juce::jmax (widthOfFigures, widthOfTime);

    // From bar to bar, the window only becomes wider, so that it doesn't jump. Only another share may make it narrower.
    const int width = mayBecomeNarrower ? neededWidth : juce::jmax (neededWidth, getWidth());

    // The first row is for the time.
    const int numRows = 1 + (int) figures.size();
    const int height = topMargin + spaceAroundTime + numRows * getRowHeight() + bottomMargin;
    setSize (width, height);
    keepOnChart();

    // The whole window must stay visible when the user drags it, so he can't drag it off the chart.
    constrainer.setMinimumOnscreenAmounts (height, width, height, width);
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
