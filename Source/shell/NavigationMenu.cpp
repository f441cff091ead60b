#include "shell/NavigationMenu.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"
#include "constants/Pages.h"
#include "shell/NavigationManager.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int stripWidth = 16, plusButtonWidth = 18, gap = 1;
constexpr int widestMargin = 22, smallestMargin = 4;     // of a caption, both sides together
constexpr float normalCharacterWidth = 1.0f, smallestCharacterWidth = 0.8f;
constexpr ConstantText groupNames[] { "看势", "观点", "打榜", "选股" };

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
        g.setColour (findColour (over ? skin::button::frameOn : skin::button::frame));
        constexpr float lineThickness = 0.5f;
        g.drawRect (getLocalBounds().withTrimmedBottom (1).toFloat(), lineThickness);
    }
};

class CAddItemButton final : public CHvButton
{
public:
    // Draws a plus sign in place of a caption.
    void drawText (juce::Graphics& g, bool over, bool) override
    {
        const auto centre = getLocalBounds().getCentre();
        constexpr int horizontalReach = 3, verticalReach = 4;                    // of the lines, from the centre
        g.setColour (getTextColour (over));
        g.fillRect (centre.x - horizontalReach, centre.y, 2 * horizontalReach + 1, 1);
        g.fillRect (centre.x, centre.y - verticalReach, 1, 2 * verticalReach + 1);
    }
};
}

//======================================================================================================================
// A single page, such as 首页, is just a button. A group is a strip with its name, columns of two entries, and a button to choose them.
class CNavigationMenu::Item final : public juce::Component
{
public:
    Item (CNavigationMenu& owner, const stMenuItem& pageOrGroup)
        : title (pageOrGroup.menu_name), isGroup (isOneOf (title, groupNames))
    {
        if (isGroup)
        {
            for (const auto& entry : pageOrGroup.children)
                if (entry.visible)
                    addEntry (owner, entry);
            plusButton = std::make_unique<CAddItemButton>();
            plusButton->onClick = [&owner, pageOrGroup] { owner.editGroup (pageOrGroup); };
            addAndMakeVisible (*plusButton);
        }
        else
            addEntry (owner, pageOrGroup);
        updateColours();
    }

    // Changes how much room the captions in the navigation bar take, so that all of them fit into the window. `margin`
    // is the free room at both sides of a caption together. A `characterWidth` of 1 is the usual one.
    void setSpacing (int margin, float characterWidth)
    {
        textMargin = margin;
        for (auto& entry : buttons)
            entry.button->setFont (makeYaHeiFont (16.0f).withHorizontalScale (characterWidth));
    }

    // The width that a page or a group needs. A group consists of the strip with its name, columns of two entries, and the button with the plus sign.
    int getPreferredWidth() const
    {
        if (! isGroup)
            return getButtonWidth (0);
        int width = stripWidth + plusButtonWidth;
        for (size_t i = 0; i < buttons.size(); i += 2)
            width += getColumnWidth (i) + gap;
        return width;
    }

    void lookAndFeelChanged() override { updateColours(); }

    // Places the entries of a group in columns of two, and the button with the plus sign behind them.
    void resized() override
    {
        if (! isGroup)
            return buttons.front().button->setBounds (getLocalBounds());
        int x = stripWidth;
        for (size_t i = 0; i < buttons.size(); i += 2)
        {
            const int width = getColumnWidth (i);
            placeColumn (i, { x, 0, width, getHeight() });
            x += width + gap;
        }
        plusButton->setBounds (x, 0, plusButtonWidth, getHeight());
    }

    // A group has a blue strip at its left, with its name written downwards.
    void paint (juce::Graphics& g) override
    {
        if (! isGroup)
            return;
        g.setColour (juce::Colour (0xff169dff));
        g.fillRect (0, 0, stripWidth, getHeight());
        g.setColour (juce::Colours::white);
        g.setFont (makeYaHeiFont (16.0f));
        const int lineHeight = getHeight() / title.length();
        for (int i = 0; i < title.length(); ++i)
            drawText (g, title.substring (i, i + 1), 0, i * lineHeight, stripWidth, lineHeight, juce::Justification::centred, false);
    }

private:
    struct Entry { std::unique_ptr<CHvButton> button; bool isHighlighted = false; };

    static bool hasOutline (const stMenuItem& entry) { return entry.important != 0; }
    static bool isHighlightedForUser (const stMenuItem& entry) { return (entry.important & CUserMgr::getInstance()->getUserLevel()) != 0; }

    // Adds the button of an entry. It may have an outline, and it may be highlighted for this user.
    void addEntry (CNavigationMenu& owner, const stMenuItem& entry)
    {
        auto button = hasOutline (entry) ? std::make_unique<CBoderLineButton> (entry.menu_name) : std::make_unique<EntryButton> (entry.menu_name);
        button->onClick = [&owner, id = entry.id] { owner.entryClicked (id); };
        addAndMakeVisible (*button);
        buttons.push_back ({ std::move (button), isHighlightedForUser (entry) });
    }

    // The buttons of the navigation bar stand in columns of two, one below the other. This places the two of a column.
    void placeColumn (size_t firstButton, juce::Rectangle<int> column)
    {
        // If only one button is left for the last column, it gets the whole height.
        const bool isAlone = firstButton + 1 == buttons.size();
        if (isAlone)
            return buttons[firstButton].button->setBounds (column);

        // The gap pushes the second button a pixel out of the column, where it is cut off.
        const int buttonHeight = column.getHeight() / 2;
        buttons[firstButton].button->setBounds (column.withHeight (buttonHeight));
        buttons[firstButton + 1].button->setBounds (column.withHeight (buttonHeight).translated (0, buttonHeight + gap));
    }

    void updateColours()
    {
        for (auto& [button, isHighlighted] : buttons)
            setColours (*button, isHighlighted);
        if (isGroup)
            setColours (*plusButton, false);
    }

    void setColours (juce::Button& button, bool isHighlighted) const
    {
        for (const int fill : { skin::button::fill, skin::button::fillHover })
            button.setColour (fill, findColour (skin::navigation::background));
        button.setColour (skin::button::text, findColour (isHighlighted ? skin::navigation::highlighted : skin::navigation::text));
        button.setColour (skin::button::textHover, findColour (isHighlighted ? skin::navigation::highlightedHover : skin::navigation::textHover));
    }

    int getButtonWidth (size_t index) const
    {
        const auto& button = *buttons[index].button;
        return getTextWidth (button.getFont(), button.getButtonText()) + textMargin;
    }

    // The width of the column that begins with this button. The wider one of its two buttons counts.
    int getColumnWidth (size_t index) const
    {
        const bool isAlone = index + 1 == buttons.size();
        return isAlone ? getButtonWidth (index) : juce::jmax (getButtonWidth (index), getButtonWidth (index + 1));
    }

    const juce::String title;
    const bool isGroup;
    int textMargin = widestMargin;
    std::vector<Entry> buttons;
    std::unique_ptr<CAddItemButton> plusButton;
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

void CNavigationMenu::reloadMenus()
{
    CNavigationData::getInstance()->loadMenus (CUserMgr::getInstance()->getUserLevel());
    rebuild();
}

// Makes the buttons anew. The old buttons are destroyed later, since a click on one of them may have led here.
void CNavigationMenu::rebuild()
{
    removeAllChildren();
    destroyLater (std::move (items));
    items.clear();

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

// Puts the pages and groups side by side.
void CNavigationMenu::resized()
{
    fitCaptions();
    auto area = getLocalBounds();
    for (auto& item : items)
    {
        item->setBounds (area.removeFromLeft (item->getPreferredWidth()));
        area.removeFromLeft (gap);
    }
}

// If the captions don't fit into the bar, first the margins between them shrink, and then their characters become narrower.
void CNavigationMenu::fitCaptions()
{
    int margin = widestMargin;
    float characterWidth = normalCharacterWidth;
    const auto applySpacing = [&]
    {
        for (auto& item : items)
            item->setSpacing (margin, characterWidth);
    };

    applySpacing();
    while (getNeededWidth() > getWidth() && characterWidth > smallestCharacterWidth)
    {
        if (margin > smallestMargin)
            --margin;
        else
            characterWidth -= 0.02f;
        applySpacing();
    }
}

int CNavigationMenu::getNeededWidth() const
{
    int width = 0;
    for (auto& item : items)
        width += item->getPreferredWidth() + gap;
    return width;
}

void CNavigationMenu::paint (juce::Graphics& g) { g.fillAll (findColour (skin::navigation::background)); }

void CNavigationMenu::entryClicked (int id)
{
    const auto path = findMenuPath (CNavigationData::getInstance()->getNavigation(), id);
    if (listener != nullptr && ! path.empty())
        listener->entryChosen (path.front(), path);
}

// The user has clicked the plus sign of a group. The navigation bar may be gone when he has answered the dialog.
void CNavigationMenu::editGroup (stMenuItem group)
{
    const SafePointer<Component> self (this);
    const bool hasChanged = letUserArrangeGroup (group);
    if (hasChanged && self != nullptr)
        rebuild();
}
