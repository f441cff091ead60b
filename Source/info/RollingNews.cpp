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
            g.setColour (findColour (over ? skin::link::textOver : skin::link::text));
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
        owner.rowDragged (static_cast<float> (x - std::exchange (lastDragX, x)));
    }
    void mouseUp (const juce::MouseEvent& event) override
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
        const int released = itemAt (event.x);
        if (released >= 0 && released == std::exchange (pressed, -1) && owner.onArticle)
            owner.onArticle (items[static_cast<size_t> (released)].url);
    }

private:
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
        if (std::exchange (hovered, index) != index)
            repaint();
    }

    RollingNewsComponent& owner;
    const juce::Font font = makeYaHeiFont (18.0f);
    std::vector<Item> items;
    std::vector<int> ends;                               // right edge of each
    int hovered = -1, pressed = -1, lastDragX = 0;
};

RollingNewsComponent::RollingNewsComponent()
    : row (std::make_unique<Row> (*this)), feed (companyNews::subscribe, companyNews::unsubscribe),
      question ([this] (const juce::var& answer) { readNews (readNested (answer["data"], "nodeContent")); })
{
    addAndMakeVisible (*row);
    feed.addCallback ([this] (const std::string& json, const std::string&)
    {
        question.cancel();                               // this news is newer than an answer on its way
        readNews (parseJson (json)["ShangShiGongSiXinWen"]);
    });
    renewed = feed.renewed.keep ([this] { question.ask (companyNews::get); });
    question.ask (companyNews::get);
}

RollingNewsComponent::~RollingNewsComponent() = default;

void RollingNewsComponent::readNews (const juce::var& news)
{
    auto* object = news.getDynamicObject();
    if (object == nullptr || object->getProperties().isEmpty())
        return;
    waiting.clear();
    for (const auto& entry : object->getProperties())
        if (waiting.size() < mostItems)
            waiting.push_back ({ "【快讯】"_s + readText (entry.value, "xwbt"), readText (entry.value, "url") });
    if (row->isEmpty())
        showNext();
}

void RollingNewsComponent::showNext()
{
    if (! waiting.empty())
        row->setItems (std::exchange (waiting, {}));
    moveTo (getWidth());
    runOrRest();
}

void RollingNewsComponent::runOrRest()
{
    lastStep = juce::Time::getMillisecondCounter();
    if (! paused && ! underMouse && ! row->isEmpty())
        startTimer (stepTime);
    else
        stopTimer();
}

void RollingNewsComponent::timerCallback()
{
    const auto now = juce::Time::getMillisecondCounter();
    const auto elapsed = juce::jmin (now - std::exchange (lastStep, now), 10u * stepTime);       // no leap after the computer slept
    position -= static_cast<double> (elapsed) / stepTime;
    if (position + row->getWidth() <= 0)
        showNext();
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
    underMouse = isOver;
    runOrRest();
}

// Past one edge it comes back from the other.
void RollingNewsComponent::rowDragged (float by)
{
    const double next = position + by;
    moveTo (next > getWidth() ? -row->getWidth() : next < -row->getWidth() ? getWidth() : next);
}

void RollingNewsComponent::setPaused (bool shouldBePaused)
{
    paused = shouldBePaused;
    runOrRest();
}

void RollingNewsComponent::resized() { row->setSize (row->getWidth(), getHeight()); }
