// Headlines that run by in the status bar. They stop under the mouse, can be dragged along, and open their article.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"

class RollingNewsComponent final : public juce::Component, private juce::Timer
{
public:
    RollingNewsComponent();
    ~RollingNewsComponent() override;

    void setPaused (bool shouldBePaused) { paused = shouldBePaused; startOrStopMoving(); }       // while the window is minimised
    std::function<void (const juce::String& address)> onArticle;

    struct Item { juce::String title {}, url {}; };

    void resized() override;

private:
    class Row;

    void newNewsArrived (const std::string& json);
    void takeNews (const juce::var& items);
    void showNextItems();                                // the newest list, from the right edge
    void moveTo (double x);
    void startOrStopMoving();
    void timerCallback() override;

    // Called by the row, which gets the mouse events.
    void mouseOverRow (bool isOver) { isMouseOverRow = isOver; startOrStopMoving(); }
    void rowDragged (float distance);

    std::unique_ptr<Row> row;
    std::vector<Item> nextItems;                         // comes in when the row has passed
    double position = 0;
    juce::uint32 lastStep = 0;
    bool paused = false, isMouseOverRow = false;

    JsonFeed newsFeed;
    LibraryQuestion newsQuestion;
    CallbackHandle resumedSubscription;
};
