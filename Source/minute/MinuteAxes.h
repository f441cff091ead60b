// The axes of minute charts: trading days side by side, and values beside each pane. The panes take their grid lines from the marks.
#pragma once

#include <span>

#include <juce_gui_basics/juce_gui_basics.h>

#include "minute/ValueRanges.h"

struct AxisMark
{
    double position = 0;                                                         // x or y in the axis
    double value = 0;                                                            // a time on the time axis
    juce::String text {};
    bool drawLine = true, dashed = false;                                        // of the panes' grid
    int colourId = 0;                                                            // of the text at a value
};

constexpr int noDate = 0;                                                        // of the day on the axis of a chart without data
struct AxisDay : AxisMark                                                        // its position is the left edge of the day
{
    std::span<const AxisMark> getMarksBetweenEnds() const { return std::span (marks).subspan (1, marks.size() - 2); }
    bool contains (double time) const { return time >= marks.front().value && time <= marks.back().value; }
    const AxisMark& getLastMarkUntil (double time) const { return *std::prev (std::ranges::upper_bound (marks, time, {}, &AxisMark::value)); }
    int date = noDate;                                                           // yyyymmdd
    std::vector<AxisMark> marks;                                                 // times, from the opening to the close
};

int minutesBetween (int from, int to);                                           // hhmm; over midnight when to is before from
constexpr int64_t noTime = -1;                                                   // where a time is asked for that isn't there
constexpr double notDrawn = -DBL_MAX;                                            // in place of y, where a line has no value or isn't on show

// The value or time at the cursor, over an axis.
class AxisLabel : public juce::Component
{
public:
    AxisLabel();
    void setText (const juce::String& newText);
    const juce::String& getText() const { return text; }
    void paint (juce::Graphics&) override;

private:
    juce::String text;
};

class BasicXCoordinate : public juce::Component
{
public:
    BasicXCoordinate();

    virtual void refreshDates() {}                                               // days from the data, then updateScale
    void updateScale();
    double xOfTime (int64_t time) const;                                         // -1: not on show
    int64_t timeAtX (double x) const;                                            // noTime without days
    const std::vector<AxisDay>& getDays() const { return days; }

    bool isOnShow (int64_t time) const { return xOfTime (time) >= 0; }
    std::pair<double, double> pointInPane (int64_t time, double y) const;        // where the panes draw this minute
    int xInPane (const AxisMark& mark) const { return (int) (mark.position - getLeftMargin()); }

    // The label of the cursor, which is the mouse or the cross-hair
    void showTimeAt (double x) { showTimeAt (x, timeAtX (x)); }
    void showTimeAt (double x, int64_t time);                                    // the time is given, as minutes may share a pixel
    void hideCursorTime() { label.setVisible (false); }
    int64_t getCursorTime() const { return cursorTime; }                         // the latest that was shown

    virtual std::vector<std::pair<int, int>> getTradingPeriods() const = 0;      // from, to as hhmm
    virtual int getLeftMargin() const = 0;
    virtual int getRightMargin() const = 0;
    virtual juce::String getHoverTimeText() const;

    void paint (juce::Graphics&) override;
    void resized() override { updateScale(); }

protected:
    virtual void buildDays();                                                    // with their marks
    virtual int getMarkTextX (int x, int textWidth) const { return x - textWidth / 2; }

    std::vector<int> dates;                                                      // on show, as yyyymmdd, ascending
    std::vector<AxisDay> days;

private:
    void buildMarks (AxisDay& day) const;
    void addMarksWithinPeriod (AxisDay& day, double startOfPeriod, int from, int to) const;
    const AxisDay& getDayAt (double x) const;
    double xAfterMark (const AxisMark& markedTime, double time) const;
    int findTimeOfDay (double minutesOfTrading) const;

    double minuteWidth = 0, dayWidth = 0;
    int64_t cursorTime = noTime;
    AxisLabel label;
};

class BasicYCoodinate : public juce::Component
{
public:
    explicit BasicYCoodinate (juce::Justification side);                         // left or right of the pane

    virtual void computeRange() {}                                               // from the data's range
    virtual void buildMarks() { marks.clear(); }
    virtual void showValueAt (double /*y*/) {}                                   // in the cursor label
    void hideCursorValue() { label.setVisible (false); }

    const std::vector<AxisMark>& getMarks() const { return marks; }
    const ValueRange& getRange() const { return range; }
    double valueAtY (double y) const;                                            // 0 without a range
    double yOfValue (double value) const;                                        // half the height without a range
    double yInsideFrame (double value) const;                                    // the same for a line, which the frame would hide at an edge

    void paint (juce::Graphics&) override;
    void resized() override { label.setSize (std::max (0, getWidth() - 4), 18); }

protected:
    virtual int getMarkTextY (int y) const;
    int countIntervals() const;                                                  // an even number; each is about 30 pixels high or more
    void showLabel (double y, const juce::String& text);
    void showRange (const ValueRange& newRange) { range = newRange; buildMarks(); repaint(); }

    ValueRange range;                                                            // from the bottom to the top edge
    std::vector<AxisMark> marks;

private:
    const bool isLeftOfPane;
    AxisLabel label;
};
