#include "K_Chart/page/BarInfoWindow.h"

#include <dvex/lookups.h>

#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/Text.h"
#include "constants/Labels.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int margin = 8, rowGap = 6, smallestValueWidth = 60;
constexpr double sharesPerLot = 100.0;

bool isKnown (double value) { return value > invalidValue; }

int getColourOfChange (double change)
{
    return change > 0.0 ? skin::kline::rise : change < 0.0 ? skin::kline::fall : skin::kline::flat;
}

// In percent; "--" if a value is missing or the whole is 0.
juce::String formatRatio (double part, double whole)
{
    return isKnown (part) && isKnown (whole) && whole > 0.0 ? formatFixed (part / whole * 100.0, 2) + "%" : juce::String ("--");
}
}

// "2023/01/05,四" for a day or longer, "14:35,四" for minutes and hours; "--" without a bar. time: in seconds.
juce::String describeBarTime (int64_t time, int period)
{
    if (time <= 0)
        return "--";
    const juce::Time day (time * 1000);
    const juce::String weekday = WeekdayChars[day.getDayOfWeek()];
    return day.formatted (period < dayBars ? "%H:%M" : "%Y/%m/%d") + "," + weekday;
}

// One row for each figure of a bar. An index has no turnover, and only STAR shares are traded after hours.
std::vector<BarFigure> describeBar (const v1::HisQuote& bar, const v1::ObjInfo& security, bool isOldest)
{
    const int decimals = security.getDecimal(), neutralColour = skin::kline::neutralValue;
    const bool hasChange = isKnown (bar.close) && isKnown (bar.previousClose);
    const double change = hasChange ? bar.close - bar.previousClose : invalidValue;
    const int changeColour = hasChange ? getColourOfChange (change) : neutralColour;

    std::vector<BarFigure> figures;
    const double priceBefore = isOldest ? 0.0 : bar.previousClose;               // no bar came before the oldest: its prices count as risen
    const auto addPrice = [&] (const juce::String& title, double price)
    {
        figures.push_back (isKnown (price) ? BarFigure { title, formatFixed (price, decimals), getColourOfChange (price - priceBefore) }
                                           : BarFigure { title, "--", neutralColour });
    };
    addPrice ("开  盘"_s, bar.open);
    addPrice ("最高价"_s, bar.high);
    addPrice ("最低价"_s, bar.low);
    addPrice ("收  盘"_s, bar.close);

    figures.push_back ({ "成交量"_s, formatAmount (static_cast<double> (bar.volume) / sharesPerLot, 1), neutralColour });
    figures.push_back ({ "成交额"_s, formatAmount (bar.amount, 1), neutralColour });
    figures.push_back ({ "涨  跌"_s, hasChange ? formatFixed (change, decimals) : juce::String ("--"), changeColour });
    figures.push_back ({ "涨  幅"_s, formatRatio (change, bar.previousClose), changeColour });
    if (! security.isIndex())
    {
        const auto tradableShares = static_cast<double> (dvex::QZdata_getCapital (security.code, bar.time));
        figures.push_back ({ "换  手"_s, formatRatio (static_cast<double> (bar.volume), tradableShares), neutralColour });
    }
    figures.push_back ({ "振  幅"_s, formatRatio (bar.high - bar.low, bar.previousClose), neutralColour });
    if (security.isSciTechInno())
    {
        figures.push_back ({ "盘后手"_s, formatAmount (static_cast<double> (bar.afterHoursVolume) / sharesPerLot, 1), neutralColour });
        figures.push_back ({ "盘后额"_s, formatAmount (bar.afterHoursAmount, 1), neutralColour });
    }
    return figures;
}

//======================================================================================================================
CQZ_ReticleView::CQZ_ReticleView (const CK_Data& shown) : series (shown), font (makeYaHeiFont (17.0f))
{
    setOpaque (true);
    setMouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor);
}

// Shows the figures of the bar under the cross-hair. Without a bar, the former figures stay, unless the security is another one.
void CQZ_ReticleView::update()
{
    const int slot = series.getAnchorOffset();
    const int index = series.getFirstIndex() + slot;
    const bool isOnBar = slot >= 0 && index <= series.getLastIndex();
    const auto bar = isOnBar ? series.getBar (index) : std::nullopt;
    const bool isNewSecurity = code != series.getCode();
    if (! bar && ! isNewSecurity)
        return;

    const auto shownBar = bar.value_or (v1::HisQuote());                         // without a bar: every figure reads "--"
    code = series.getCode();
    time = describeBarTime (shownBar.time, series.getPeriod());
    figures = describeBar (shownBar, series.getSecurity(), index == 0);
    fitSize (isNewSecurity);
    repaint();
}

// As wide as the widest value so far of this security, so that it doesn't change its width at every bar.
void CQZ_ReticleView::fitSize (bool mayShrink)
{
    int widest = smallestValueWidth;
    for (const auto& figure : figures)
        widest = juce::jmax (widest, getTextWidth (font, figure.text));

    const int titleWidth = getTextWidth (font, "成交量:"_s);
    const int width = juce::jmax (titleWidth + widest + 3 * margin, getTextWidth (font, time) + 2 * margin);
    const int height = ((int) font.getHeight() + rowGap) * ((int) figures.size() + 1) + 10;
    setSize (mayShrink ? width : juce::jmax (width, getWidth()), height);
    keepOnChart();                                       // the window may have grown beyond the edge
    constrainer.setMinimumOnscreenAmounts (height, getWidth(), height, getWidth());        // nor can it be dragged beyond
}

void CQZ_ReticleView::lookAndFeelChanged() { repaint(); }

void CQZ_ReticleView::parentSizeChanged() { keepOnChart(); }

void CQZ_ReticleView::keepOnChart()
{
    setTopLeftPosition (getBounds().constrainedWithin (getParentComponent()->getLocalBounds()).getPosition());
}

void CQZ_ReticleView::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::kline::labelFill));
    g.setFont (font);

    auto area = getLocalBounds().reduced (margin, 0).withTrimmedTop (3);
    const int rowHeight = (int) font.getHeight() + rowGap;
    g.setColour (findColour (skin::kline::labelText));
    drawText (g, time, area.removeFromTop (rowHeight + 2), juce::Justification::centred, false);
    for (const auto& figure : figures)
    {
        const auto row = area.removeFromTop (rowHeight);
        g.setColour (findColour (skin::kline::labelText));
        drawText (g, figure.title + ":", row, juce::Justification::centredLeft, false);
        g.setColour (findColour (figure.colourId));
        drawText (g, figure.text, row, juce::Justification::centredRight, false);
    }

    g.setColour (findColour (skin::kline::labelBorder));
    g.drawRect (getLocalBounds());
}

void CQZ_ReticleView::mouseDown (const juce::MouseEvent& event) { dragger.startDraggingComponent (this, event); }
void CQZ_ReticleView::mouseDrag (const juce::MouseEvent& event) { dragger.dragComponent (this, event, &constrainer); }
