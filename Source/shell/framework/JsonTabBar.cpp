#include "shell/framework/JsonTabBar.h"

#include "QZ_Common/Json.h"
#include "widgets/Buttons.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float fontHeight = 18.0f;
constexpr int barHeight = 30, entryWidth = 100, wideColumn = 100, narrowColumn = 30;

// The colours of an entry's buttons are those that the skin gives to the bar.
constexpr std::pair<int, int> buttonColours[] =
{
    { juce::TextButton::textColourOnId, skin::tabBar::textOn },
    { skin::button::textHover, skin::tabBar::textHover },
    { skin::button::text, skin::tabBar::text },
    { skin::button::fill, skin::tabBar::tab },
    { skin::button::fillHover, skin::tabBar::tabHover },
    { skin::button::fillOn, skin::tabBar::tabOn }
};

class EntryButton : public CHvButton
{
public:
    EntryButton (const juce::String& caption, const juce::String& id, int fontStyle) : CHvButton (caption)
    {
        setComponentID (id);
        setFont (makeYaHeiFont (fontHeight, fontStyle));
        takeColoursFromSkin();
    }

    void lookAndFeelChanged() override { takeColoursFromSkin(); }

private:
    void takeColoursFromSkin()
    {
        for (const auto& [colourOfButton, colourInSkin] : buttonColours)
            setColour (colourOfButton, getSkinColour (colourInSkin));
    }
};

juce::Rectangle<int> getInnerArea (const juce::Component& entry)
{
    return entry.getLocalBounds().withTrimmedLeft (5).withTrimmedRight (5).withTrimmedTop (1).withTrimmedBottom (1);
}

// An entry with a drop-down arrow.
class PopItem : public juce::Component
{
public:
    // Makes an entry of a tab bar: a button with a text, and beside it an arrow that points down, as for a menu.
    PopItem (const juce::String& text, const juce::String& id) : button (text, id, juce::Font::plain), arrow (id, ArrowDirection::down)
    {
        // The toolkit knows a button by a name and by an ID. For the arrow, both are `id`.
        arrow.setComponentID (id);
        addAndMakeVisible (button);
        addAndMakeVisible (arrow);
    }

    void resized() override
    {
        constexpr int captionWidth = 70;
        auto area = getInnerArea (*this);
        button.setBounds (area.removeFromLeft (captionWidth));
        arrow.setBounds (area);
    }

private:
    EntryButton button;
    CArrowButton arrow;
};

// A heading with its own entries below.
class GroupItem : public juce::Component
{
public:
    GroupItem (const juce::String& text, int fontStyle, const juce::Array<juce::var>& childEntries)
    {
        heading.setText (text, juce::dontSendNotification);
        heading.setFont (makeYaHeiFont (fontHeight, fontStyle));
        heading.setJustificationType (juce::Justification::centred);
        addAndMakeVisible (heading);

        for (const auto& child : childEntries)
        {
            auto button = std::make_unique<EntryButton> (child["name"].toString(), child.getProperty ("id", "0").toString(), juce::Font::plain);
            button->setJustification (juce::Justification::centredRight);
            addAndMakeVisible (*button);
            buttons.push_back (std::move (button));
        }
        constexpr int marginsOfGroup = 2, anyWidth = 10; // The bar sets the width.
        setSize (anyWidth, marginsOfGroup + headingHeight + childHeight * childEntries.size());
        lookAndFeelChanged();
    }

    void lookAndFeelChanged() override { heading.setColour (juce::Label::textColourId, getSkinColour (skin::tabBar::text)); }

    void resized() override
    {
        auto area = getInnerArea (*this);
        heading.setBounds (area.removeFromTop (headingHeight));
        for (const auto& button : buttons)
            button->setBounds (area.removeFromTop (childHeight));
    }

private:
    static constexpr int headingHeight = 30, childHeight = 28;
    juce::Label heading;
    std::vector<std::unique_ptr<EntryButton>> buttons;
};

// Makes an entry of a tab bar from its description in a page file. It can have entries of its own, called "childs".
std::unique_ptr<juce::Component> makeEntry (const juce::var& description, bool isBarUpright)
{
    const auto id = readText (description, "id");
    const auto text = readText (description, "name");
    const auto fontStyle = readBool (description, "bold") ? juce::Font::bold : juce::Font::plain;
    const auto childEntries = readElements (description, "childs");

    // An entry that is marked as "popup" gets an arrow instead of its child entries, which aren't shown.
    if (! childEntries.isEmpty() && readBool (description, "popup"))
        return std::make_unique<PopItem> (text, id);

    // In an upright bar, the child entries stand below their entry.
    if (! childEntries.isEmpty() && isBarUpright)
        return std::make_unique<GroupItem> (text, fontStyle, childEntries);

    return std::make_unique<EntryButton> (text, id, fontStyle);
}
}

TabBarControl::TabBarControl (const juce::String& name) : juce::Component (name) {}
TabBarControl::~TabBarControl() = default;

// Reads from a page file where the bar lies and which entries it has.
void TabBarControl::setConfig (const juce::var& description)
{
    edge = static_cast<Edge> (readInt (description, "position"));
    isNarrow = readInt (description, "style") != 0;

    const bool isUpright = edge == Edge::left || edge == Edge::right;
    for (const auto& entry : readElements (description, "objects"))
    {
        entries.push_back (makeEntry (entry, isUpright));
        const int heightOfGroup = entries.back()->getHeight(); // A group of entries has set its height already. For a single entry, this is 0.
        entryHeights.push_back (heightOfGroup > 0 ? heightOfGroup : barHeight);
        addAndMakeVisible (*entries.back());
    }
    resized();
}

void TabBarControl::paint (juce::Graphics& g) { g.fillAll (getSkinColour (skin::tabBar::background)); }

void TabBarControl::resized()
{
    auto area = getLocalBounds();
    if (edge == Edge::top || edge == Edge::bottom)
    {
        auto bar = edge == Edge::top ? area.removeFromTop (barHeight) : area.removeFromBottom (barHeight);
        for (const auto& entry : entries)
            entry->setBounds (bar.removeFromLeft (entryWidth));
    }
    else if (edge == Edge::left || edge == Edge::right)
    {
        const int barWidth = isNarrow ? narrowColumn : wideColumn;
        auto bar = edge == Edge::left ? area.removeFromLeft (barWidth) : area.removeFromRight (barWidth);
        for (size_t i = 0; i < entries.size(); ++i)
            entries[i]->setBounds (bar.removeFromTop (entryHeights[i]));
    }
}

// Shows nothing but the tab bar that the page file describes.
void TestComponent::applyLayoutParams (const juce::var& settings)
{
    if (const auto& description = settings["TabBar"]; description.isObject())
    {
        bar = std::make_unique<TabBarControl> (juce::String());
        bar->setConfig (description);
        addAndMakeVisible (*bar);
        resized();
    }
}

void TestComponent::resized()
{
    if (bar != nullptr)
        bar->setBounds (getLocalBounds());
}
