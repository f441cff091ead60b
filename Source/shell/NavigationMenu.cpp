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

// Its caption may be as wide as itself.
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
    void drawText (juce::Graphics& g, bool over, bool) override
    {
        g.setColour (getTextColour (over));
        g.fillRect ((getWidth() - 6) / 2, getHeight() / 2, 7, 1);
        g.fillRect (getWidth() / 2, (getHeight() - 8) / 2, 1, 9);
    }
};
}

//======================================================================================================================
class CNavigationMenu::Item final : public juce::Component
{
public:
    Item (CNavigationMenu& owner, const stMenuItem& group)
        : isPage (group.children.empty() && std::none_of (std::begin (groupNames), std::end (groupNames),
                                                          [&] (ConstantText name) { return name == group.menu_name; })),
          title (isPage ? juce::String() : group.menu_name)
    {
        if (isPage)
            addEntry (owner, group);
        for (const auto& entry : group.children)
            if (entry.visible)
                addEntry (owner, entry);

        if (! isPage)
        {
            addButton = std::make_unique<CAddItemButton>();
            addButton->onClick = [&owner, group] { owner.editGroup (group); };
            addAndMakeVisible (*addButton);
        }
        lookAndFeelChanged();
    }

    void setSpacing (int margin, float scale)
    {
        textMargin = margin;
        for (auto& entry : buttons)
            entry.button->setFont (makeYaHeiFont (16.0f).withHorizontalScale (scale));
    }

    int getPreferredWidth() const
    {
        if (isPage)
            return widthOf (0);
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

    void resized() override
    {
        if (isPage)
        {
            buttons.front().button->setBounds (getLocalBounds());
            return;
        }

        const int half = getHeight() / 2;
        int x = stripWidth;
        for (size_t i = 0; i < buttons.size(); i += 2)
        {
            const int width = columnWidth (i);
            const bool alone = i + 1 == buttons.size();
            buttons[i].button->setBounds (x, 0, width, alone ? getHeight() : half);
            if (! alone)
                buttons[i + 1].button->setBounds (x, half + 1, width, half);
            x += width + 1;
        }
        addButton->setBounds (x, 0, addButtonWidth, getHeight());
    }

    void paint (juce::Graphics& g) override
    {
        if (isPage)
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

    void addEntry (CNavigationMenu& owner, const stMenuItem& entry)
    {
        auto button = ! isPage && entry.important != 0 ? std::make_unique<CBoderLineButton> (entry.menu_name)
                                                       : std::make_unique<EntryButton> (entry.menu_name);
        button->onClick = [&owner, id = entry.id] { owner.choose (id); };
        addAndMakeVisible (*button);
        buttons.push_back ({ std::move (button), (CUserMgr::getInstance()->getUserLevel() & entry.important) != 0 });
    }

    void setColours (juce::Button& button, bool isHighlighted) const
    {
        button.setColour (fill, findColour (skin::navigation::background));
        button.setColour (fillOver, findColour (skin::navigation::background));
        button.setColour (text, findColour (isHighlighted ? skin::navigation::highlighted : skin::navigation::text));
        button.setColour (textOver, findColour (isHighlighted ? skin::navigation::highlightedOver : skin::navigation::textOver));
    }

    int widthOf (size_t index) const { return getTextWidth (buttons[index].button->getFont(), buttons[index].button->getButtonText()) + textMargin; }
    int columnWidth (size_t index) const { return juce::jmax (widthOf (index), index + 1 < buttons.size() ? widthOf (index + 1) : 0); }

    const bool isPage;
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
    {
        data->onChanged = nullptr;
        data->saveMenus();
    }
}

void CNavigationMenu::reloadMenus()
{
    CNavigationData::getInstance()->loadMenus (CUserMgr::getInstance()->getUserLevel());
    rebuild();
}

// A button of the old row may have asked for this.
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

void CNavigationMenu::resized()
{
    const auto fits = [this] (int margin, float scale)
    {
        int width = 0;
        for (auto& item : items)
        {
            item->setSpacing (margin, scale);
            width += item->getPreferredWidth() + 1;
        }
        return width <= getWidth();
    };
    int margin = widestMargin;                           // the captions move closer, then they become narrower
    float scale = 1.0f;
    while (! fits (margin, scale) && scale > smallestScale)
        if (margin > smallestMargin)
            --margin;
        else
            scale -= 0.02f;

    auto area = getLocalBounds();
    for (auto& item : items)
    {
        item->setBounds (area.removeFromLeft (item->getPreferredWidth()));
        area.removeFromLeft (1);
    }
}

void CNavigationMenu::paint (juce::Graphics& g) { g.fillAll (findColour (skin::navigation::background)); }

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
