#include "info/RollingNews.h"

#include <dvex/ssxw.h>

#include "QZ_Common/Json.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int stepTime = 40, gap = 60, margin = 12;      // a pixel in 40 milliseconds
constexpr size_t mostItems = 10;
}

// All headlines side by side, which the ticker moves along. What shows is drawn at each step: a kept picture would be soft on
// screens with a scale.
class RollingNewsComponent::Row final : public juce::Component
{
public:
    explicit Row (RollingNewsComponent& ticker) : owner (ticker)
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    }

    // Lays the headlines out side by side; `ends` has the right edge of each.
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
        hovered = pressed = -1;
        setSize (juce::jmax (0, x - gap), getHeight());
        repaint();
    }
    bool isEmpty() const { return items.empty(); }

    void paint (juce::Graphics& g) override
    {
        int x = 0;
        for (size_t i = 0; i < items.size(); ++i)
        {
            const bool over = static_cast<int> (i) == hovered;
            g.setFont (over ? font.withStyle (juce::Font::underlined) : font);
            g.setColour (findColour (over ? skin::link::textHover : skin::link::text));
            drawText (g, items[i].title, x, 0, ends[i] - x, getHeight(), juce::Justification::centred, false);
            x = ends[i] + gap;
        }
    }

    void mouseEnter (const juce::MouseEvent& event) override
    {
        owner.mouseOverRow (true);
        mouseMove (event);
    }
    void mouseMove (const juce::MouseEvent& event) override { setHovered (itemAt (event.x)); }
    void mouseExit (const juce::MouseEvent&) override
    {
        setHovered (-1);
        owner.mouseOverRow (false);
    }

    void mouseDown (const juce::MouseEvent& event) override
    {
        pressed = itemAt (event.x);
        lastDragX = event.getScreenPosition().x;
        setMouseCursor (juce::MouseCursor::LeftRightResizeCursor);
    }
    void mouseDrag (const juce::MouseEvent& event) override
    {
        if (event.mouseWasDraggedSinceMouseDown())
            pressed = -1;                                // the user moves the row, and wants no article
        const int x = event.getScreenPosition().x;
        const int distance = x - lastDragX;
        lastDragX = x;
        owner.rowDragged (static_cast<float> (distance));
    }
    void mouseUp (const juce::MouseEvent& event) override
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
        const int released = itemAt (event.x);
        const bool isClick = released >= 0 && released == pressed;
        pressed = -1;
        if (isClick && owner.onArticle)
            owner.onArticle (items[static_cast<size_t> (released)].url);
    }

private:
    // The headline at this place; -1: the gap between two.
    int itemAt (int x) const
    {
        int start = 0;
        for (size_t i = 0; i < ends.size(); ++i)
        {
            if (x >= start && x < ends[i])
                return static_cast<int> (i);
            start = ends[i] + gap;
        }
        return -1;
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
    int hovered = -1, pressed = -1, lastDragX = 0;
};

RollingNewsComponent::RollingNewsComponent()
    : row (std::make_unique<Row> (*this)), feed (companyNews::subscribe, companyNews::unsubscribe),
      question ([this] (const juce::var& answer) { takeNews (readNested (answer["data"], "nodeContent")); })
{
    addAndMakeVisible (*row);
    feed.addCallback ([this] (const std::string& json, const std::string&)
    {
        question.cancel();                               // this news is newer than an answer on its way
        takeNews (parseJson (json)["ShangShiGongSiXinWen"]);
    });
    resumptions = feed.resumed.subscribe ([this] { question.ask (companyNews::get); });
    question.ask (companyNews::get);
}

RollingNewsComponent::~RollingNewsComponent() = default;

// The server has sent the newest headlines. They come in when those on show have passed.
void RollingNewsComponent::takeNews (const juce::var& news)
{
    auto* object = news.getDynamicObject();
    if (object == nullptr || object->getProperties().isEmpty())
        return;
    nextItems.clear();
    for (const auto& entry : object->getProperties())
        if (nextItems.size() < mostItems)
            nextItems.push_back ({ "【快讯】"_s + readText (entry.value, "xwbt"), readText (entry.value, "url") });
    if (row->isEmpty())
        showNextItems();
}

// The newest headlines come in from the right. Without new ones, those that have passed come in again.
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

// Moves the headlines to the left: a pixel for each `stepTime`. After the computer has slept they go on where they were.
void RollingNewsComponent::timerCallback()
{
    constexpr juce::uint32 longestStep = 10u * stepTime;
    const auto now = juce::Time::getMillisecondCounter();
    const auto elapsed = juce::jmin (now - lastStep, longestStep);
    lastStep = now;
    position -= static_cast<double> (elapsed) / stepTime;

    const bool hasPassed = position + row->getWidth() <= 0;
    if (hasPassed)
        showNextItems();
    else
        moveTo (position);
}

void RollingNewsComponent::moveTo (double x)
{
    position = x;
    row->setTopLeftPosition (juce::roundToInt (x), 0);
}

void RollingNewsComponent::mouseOverRow (bool isOver)
{
    isMouseOverRow = isOver;
    startOrStopMoving();
}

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

void RollingNewsComponent::setPaused (bool shouldBePaused)
{
    paused = shouldBePaused;
    startOrStopMoving();
}

void RollingNewsComponent::resized() { row->setSize (row->getWidth(), getHeight()); }
