#include "info/RollingNews.h"

#include <ranges>

#include <dvex/ssxw.h>

#include "QZ_Common/Json.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int stepTime = 40, gap = 60, margin = 12;      // a pixel in 40 milliseconds
constexpr size_t mostItems = 10;
}

// All headlines side by side. They are drawn anew at each step, because a kept picture would be soft on screens with a scale.
class RollingNewsComponent::Row final : public juce::Component
{
public:
    explicit Row (RollingNewsComponent& ticker) : owner (ticker) { setMouseCursor (juce::MouseCursor::PointingHandCursor); }

    // Puts the headlines side by side. `ends` holds the right edge of each.
    void setItems (std::vector<Item> newItems)
    {
        items = std::move (newItems);
        ends.clear();
        int x = 0;
        for (const auto& item : items)
        {
            x += getTextWidth (font, item.title) + margin;
            ends.push_back (x);
            x += gap;
        }
        hovered = none;
        pressed = none;
        setSize (ends.empty() ? 0 : ends.back(), getHeight());
        repaint();
    }
    bool isEmpty() const { return items.empty(); }

    void paint (juce::Graphics& g) override
    {
        int x = 0;
        for (size_t i = 0; i < items.size(); ++i)
        {
            const bool isUnderMouse = static_cast<int> (i) == hovered;
            g.setFont (isUnderMouse ? font.withStyle (juce::Font::underlined) : font);
            g.setColour (findColour (isUnderMouse ? skin::link::textHover : skin::link::text));
            drawText (g, items[i].title, x, 0, ends[i] - x, getHeight(), juce::Justification::centred, false);
            x = ends[i] + gap;
        }
    }

    void mouseEnter (const juce::MouseEvent& event) override { owner.mouseOverRow (true); mouseMove (event); }
    void mouseMove (const juce::MouseEvent& event) override { setHovered (itemAt (event.x)); }
    void mouseExit (const juce::MouseEvent&) override { setHovered (none); owner.mouseOverRow (false); }

    // The user begins to click a headline, or to drag all headlines sideways.
    void mouseDown (const juce::MouseEvent& event) override
    {
        pressed = itemAt (event.x);
        lastDragX = event.getScreenPosition().x;
        setMouseCursor (juce::MouseCursor::LeftRightResizeCursor);
    }
    void mouseDrag (const juce::MouseEvent& event) override
    {
        if (event.mouseWasDraggedSinceMouseDown())
            pressed = none;                              // a drag moves the headlines, and opens no article
        const int x = event.getScreenPosition().x;
        const int distance = x - lastDragX;
        lastDragX = x;
        owner.rowDragged (static_cast<float> (distance));
    }
    void mouseUp (const juce::MouseEvent& event) override
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
        const int released = itemAt (event.x);
        const bool isClick = released != none && released == pressed;
        pressed = none;
        if (isClick && owner.onArticle)
            owner.onArticle (items[static_cast<size_t> (released)].url);
    }

private:
    static constexpr int none = -1;

    // The number of the headline at this place, or none in the gap between two headlines.
    int itemAt (int x) const
    {
        int start = 0;
        for (size_t i = 0; i < ends.size(); ++i)
        {
            if (x >= start && x < ends[i])
                return static_cast<int> (i);
            start = ends[i] + gap;
        }
        return none;
    }

    void setHovered (int index)
    {
        if (hovered != index)
            repaint();
        hovered = index;
    }

    RollingNewsComponent& owner;
    const juce::Font font = makeYaHeiFont (18.0f);
    std::vector<Item> items;
    std::vector<int> ends;                               // right edge of each
    int hovered = none, pressed = none;                  // numbers of headlines
    int lastDragX = 0;
};

RollingNewsComponent::RollingNewsComponent()
    : row (std::make_unique<Row> (*this)), newsFeed (companyNews::subscribe, companyNews::unsubscribe),
      newsQuestion ([this] (const juce::var& answer) { takeNews (readNested (answer["data"], "nodeContent")); })
{
    addAndMakeVisible (*row);
    newsFeed.addCallback ([this] (const std::string& json, const std::string&) { newNewsArrived (json); });
    resumedSubscription = newsFeed.resumed.subscribe ([this] { newsQuestion.ask (companyNews::get); });
    newsQuestion.ask (companyNews::get);
}

RollingNewsComponent::~RollingNewsComponent() = default;

// Takes over news that have just been published, in place of all earlier ones.
void RollingNewsComponent::newNewsArrived (const std::string& json) { newsQuestion.cancel(); takeNews (parseJson (json)["ShangShiGongSiXinWen"]); }

// The server has sent the newest headlines. They will be shown when the present headlines have passed.
void RollingNewsComponent::takeNews (const juce::var& news)
{
    auto* articles = news.getDynamicObject();
    if (articles == nullptr || articles->getProperties().isEmpty())
        return;
    nextItems.clear();
    for (const auto& article : articles->getProperties() | std::views::take (mostItems))
        nextItems.push_back ({ .title = "【快讯】"_s + readText (article.value, "xwbt"), .url = readText (article.value, "url") });
    if (row->isEmpty())
        showNextItems();
}

// The newest headlines come in from the right. If there are no new headlines, the former ones come in again.
void RollingNewsComponent::showNextItems()
{
    if (! nextItems.empty())
        row->setItems (nextItems);
    nextItems.clear();
    moveTo (getWidth());
    startOrStopMoving();
}

// The headlines stand still while the window is minimised or the mouse is over them.
void RollingNewsComponent::startOrStopMoving()
{
    lastStep = juce::Time::getMillisecondCounter();
    if (! paused && ! isMouseOverRow && ! row->isEmpty())
        startTimer (stepTime);
    else
        stopTimer();
}

// Headlines run through the status bar, from the right to the left. Called regularly, this moves them on by as many
// pixels as fit the time that has passed.
void RollingNewsComponent::timerCallback()
{
    // After a long pause, in which the computer may have slept, they move on by only 10 pixels.
    constexpr juce::uint32 timePerPixel = stepTime, longestStep = 10u * stepTime;
    const auto now = juce::Time::getMillisecondCounter();
    const auto elapsed = juce::jmin (now - lastStep, longestStep);
    lastStep = now;

    // When the last headline has left the bar, the next ones come in.
    const double newPosition = position - static_cast<double> (elapsed) / timePerPixel;
    const bool havePassed = newPosition + row->getWidth() <= 0;
    if (havePassed)
        showNextItems();
    else
        moveTo (newPosition);
}

void RollingNewsComponent::moveTo (double x) { position = x; row->setTopLeftPosition (juce::roundToInt (x), 0); }

// The user drags the headlines along. When they have left the strip at one side, they come back from the other.
void RollingNewsComponent::rowDragged (float distance)
{
    const double newPosition = position + distance;
    if (newPosition > getWidth())
        moveTo (-row->getWidth());
    else if (newPosition < -row->getWidth())
        moveTo (getWidth());
    else
        moveTo (newPosition);
}

void RollingNewsComponent::resized() { row->setSize (row->getWidth(), getHeight()); }
