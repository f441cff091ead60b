// A run of bars that the user marks by dragging over the chart, to zoom in on it or for its statistics. It keeps its bars when the chart moves.
#pragma once

#include "K_Chart/page/MainPane.h"
#include "K_Chart/page/RangeStatistics.h"

class AreaOperator final
{
public:
    AreaOperator (juce::Component& owner, CK_MainBlock& candles);                // positions are in the owner's coordinates
    ~AreaOperator();

    void beginAt (juce::Point<float> position);
    void dragTo (juce::Point<float> position);
    bool endAt (juce::Point<float> position);            // true: a range is marked, showMenu asks what to do with it
    void cancel();

    void showMenu();                                     // 放大 or 区间统计
    void zoomToRange();
    void showRangeStatistics();                          // modal; the page may be gone afterwards
    void barsChanged();

    void paint (juce::Graphics& g, juce::Rectangle<int> panes);                  // over all panes

private:
    enum class State { idle, dragging, statistics };

    int findBar (float x) const;                         // its index; -1 without bars
    int getCentreOfBar (int index) const;
    juce::Rectangle<int> getMarkedArea() const;
    void repaint();                                      // where the range was and is
    juce::Rectangle<int> placeStatistics (juce::Rectangle<int> dialog) const;
    void moveStartOrEnd (RangeMove move);
    void moveStartLater();
    void moveEndEarlier() { if (startTime != endTime) moveToNeighbour (endTime, -1); }          // one bar stays marked
    void moveToNeighbour (int64_t& startOrEnd, int direction);
    void runStatisticsDialog();
    void keepInSight (int index);
    void cancelDrag() { if (state == State::dragging) cancel(); }
    void showRangeAndStatistics();

    juce::Component& page;
    CK_MainBlock& pricePane;
    State state = State::idle;
    int64_t startTime = 0, endTime = 0;                  // 0: none. While dragging the end may be the earlier one
    float startY = 0, endY = 0;
    juce::Rectangle<int> paintedArea;
    bool isWaitingForEarlierBar = false;                 // the range will start there as soon as the bar is loaded
    juce::Component::SafePointer<QZ_KStatistics> openStatistics;
};
