#include "shell/NavigationMenu.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"
#include "constants/Pages.h"
#include "shell/NavigationManager.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int stripWidth = 16, addButtonWidth = 18;
constexpr int widestMargin = 22, smallestMargin = 4;     // of a caption, both sides together
constexpr float smallestScale = 0.8f;                    // of its characters' width
constexpr ConstantText groupNames[] { "看势", "观点", "打榜", "选股" };          // these groups have their strip even while they are empty

using namespace skin::button;

// A button whose caption may be as wide as the button itself.
class EntryButton : public CHvButton
{
public:
    using CHvButton::CHvButton;

    void drawText (juce::Graphics& g, bool over, bool down) override
    {
        g.setColour (getTextColour (over, down));
        g.setFont (getFont());
        ::drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centred, false);
    }
};

// An entry of a paid service stands out by its outline.
class CBoderLineButton final : public EntryButton
{
public:
    using EntryButton::EntryButton;

    void paintButton (juce::Graphics& g, bool over, bool down) override
    {
        EntryButton::paintButton (g, over, down);
        g.setColour (findColour (over ? frameOn : frame));
        g.drawRect (getLocalBounds().withTrimmedBottom (1).toFloat(), 0.5f);
    }
};

class CAddItemButton final : public CHvButton
{
public:
    // A plus sign in place of a caption: a level line and an upright one.
    void drawText (juce::Graphics& g, bool over, bool) override
    {
        g.setColour (getTextColour (over));
        g.fillRect ((getWidth() - 6) / 2, getHeight() / 2, 7, 1);
        g.fillRect (getWidth() / 2, (getHeight() - 8) / 2, 1, 9);
    }
};
}

//======================================================================================================================
// A single page, such as 首页, is just a button. A group is a strip with its name, columns of two entries, and a button to choose them.
class CNavigationMenu::Item final : public juce::Component
{
public:
    Item (CNavigationMenu& owner, const stMenuItem& group)
        : isSinglePage (group.children.empty() && std::none_of (std::begin (groupNames), std::end (groupNames),
                                                                [&] (ConstantText name) { return name == group.menu_name; })),
          title (isSinglePage ? juce::String() : group.menu_name)
    {
        if (isSinglePage)
            addEntry (owner, group);
        for (const auto& entry : group.children)
            if (entry.visible)
                addEntry (owner, entry);

        if (! isSinglePage)
        {
            addButton = std::make_unique<CAddItemButton>();
            addButton->onClick = [&owner, group] { owner.editGroup (group); };
            addAndMakeVisible (*addButton);
        }
        lookAndFeelChanged();
    }

    // How much room the captions take: the margin on both sides of each, and the width of their characters.
    void setSpacing (int margin, float scale)
    {
        textMargin = margin;
        for (auto& entry : buttons)
            entry.button->setFont (makeYaHeiFont (16.0f).withHorizontalScale (scale));
    }

    int getPreferredWidth() const
    {
        if (isSinglePage)
            return getButtonWidth (0);
        int width = stripWidth + addButtonWidth;
        for (size_t i = 0; i < buttons.size(); i += 2)
            width += columnWidth (i) + 1;
        return width;
    }

    void lookAndFeelChanged() override
    {
        for (auto& [button, isHighlighted] : buttons)
            setColours (*button, isHighlighted);
        if (addButton != nullptr)
            setColours (*addButton, false);
    }

    // The entries of a group stand in columns of two. If the last one has no neighbour below it, it gets the whole height.
    void resized() override
    {
        if (isSinglePage)
        {
            buttons.front().button->setBounds (getLocalBounds());
            return;
        }

        const int half = getHeight() / 2;
        int x = stripWidth;
        for (size_t i = 0; i < buttons.size(); i += 2)
        {
            const int width = columnWidth (i);
            const bool isAlone = i + 1 == buttons.size();
            buttons[i].button->setBounds (x, 0, width, isAlone ? getHeight() : half);
            if (! isAlone)
                buttons[i + 1].button->setBounds (x, half + 1, width, half);
            x += width + 1;
        }
        addButton->setBounds (x, 0, addButtonWidth, getHeight());
    }

    // A group has a blue strip at its left, with its name written downwards.
    void paint (juce::Graphics& g) override
    {
        if (isSinglePage)
            return;
        g.setColour (juce::Colour (0xff169dff));
        g.fillRect (0, 0, stripWidth, getHeight());
        g.setColour (juce::Colours::white);
        g.setFont (makeYaHeiFont (16.0f));
        const int lineHeight = getHeight() / juce::jmax (2, title.length());
        for (int i = 0; i < title.length(); ++i)
            drawText (g, title.substring (i, i + 1), 0, i * lineHeight, stripWidth, lineHeight, juce::Justification::centred, false);
    }

private:
    struct Entry { std::unique_ptr<CHvButton> button; bool isHighlighted = false; };

    // The entry says for which account levels it is important. These see it highlighted, and for all others it still has an outline.
    void addEntry (CNavigationMenu& owner, const stMenuItem& entry)
    {
        const int importantLevels = entry.important;
        const bool isHighlighted = (CUserMgr::getInstance()->getUserLevel() & importantLevels) != 0;
        const bool hasOutline = ! isSinglePage && importantLevels != 0;
        auto button = hasOutline ? std::make_unique<CBoderLineButton> (entry.menu_name) : std::make_unique<EntryButton> (entry.menu_name);
        button->onClick = [&owner, id = entry.id] { owner.choose (id); };
        addAndMakeVisible (*button);
        buttons.push_back ({ std::move (button), isHighlighted });
    }

    void setColours (juce::Button& button, bool isHighlighted) const
    {
        button.setColour (fill, findColour (skin::navigation::background));
        button.setColour (fillOver, findColour (skin::navigation::background));
        button.setColour (text, findColour (isHighlighted ? skin::navigation::highlighted : skin::navigation::text));
        button.setColour (textOver, findColour (isHighlighted ? skin::navigation::highlightedOver : skin::navigation::textOver));
    }

    int getButtonWidth (size_t index) const
    {
        const auto& button = *buttons[index].button;
        return getTextWidth (button.getFont(), button.getButtonText()) + textMargin;
    }

    // Of the column that begins with this button. The wider one of its two buttons counts.
    int columnWidth (size_t index) const
    {
        const bool isAlone = index + 1 == buttons.size();
        return isAlone ? getButtonWidth (index) : juce::jmax (getButtonWidth (index), getButtonWidth (index + 1));
    }

    const bool isSinglePage;
    const juce::String title;
    int textMargin = widestMargin;
    std::vector<Entry> buttons;
    std::unique_ptr<CAddItemButton> addButton;
};

//======================================================================================================================
CNavigationMenu::CNavigationMenu()
{
    setOpaque (true);
    CNavigationData::getInstance()->onChanged = [this] { rebuild(); };
    reloadMenus();
}

CNavigationMenu::~CNavigationMenu()
{
    if (auto* data = CNavigationData::getInstanceWithoutCreating())
        data->onChanged = nullptr;
}

// Shows the navigation of the current user.
void CNavigationMenu::reloadMenus()
{
    CNavigationData::getInstance()->loadMenus (CUserMgr::getInstance()->getUserLevel());
    rebuild();
}

// Makes the buttons anew. The old ones are destroyed later, since a click on one of them may have led here.
void CNavigationMenu::rebuild()
{
    removeAllChildren();
    destroyLater (std::exchange (items, {}));

    for (const auto& group : CNavigationData::getInstance()->getNavigation())
    {
        if (! group.visible)
            continue;
        items.push_back (std::make_unique<Item> (*this, group));
        addAndMakeVisible (*items.back());
    }
    resized();
    repaint();
}

// If the buttons don't fit into the bar, their captions first move closer to each other, then their characters become narrower.
void CNavigationMenu::resized()
{
    const auto fitsWith = [this] (int margin, float scale)
    {
        int width = 0;
        for (auto& item : items)
        {
            item->setSpacing (margin, scale);
            width += item->getPreferredWidth() + 1;
        }
        return width <= getWidth();
    };
    int margin = widestMargin;
    float scale = 1.0f;
    while (! fitsWith (margin, scale) && scale > smallestScale)
    {
        if (margin > smallestMargin)
            --margin;
        else
            scale -= 0.02f;
    }

    auto area = getLocalBounds();
    for (auto& item : items)
    {
        item->setBounds (area.removeFromLeft (item->getPreferredWidth()));
        area.removeFromLeft (1);
    }
}

void CNavigationMenu::paint (juce::Graphics& g) { g.fillAll (findColour (skin::navigation::background)); }

// The entry with this number was clicked.
void CNavigationMenu::choose (int id)
{
    const auto path = findMenuPath (CNavigationData::getInstance()->getNavigation(), id);
    if (listener != nullptr && ! path.empty())
        listener->entryChosen (path.front(), path);
}

void CNavigationMenu::editGroup (stMenuItem group)
{
    const SafePointer<Component> self (this);
    if (showNavigationManager (group) && self != nullptr)
        rebuild();
}
