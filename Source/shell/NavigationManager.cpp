#include "shell/NavigationManager.h"

#include "QZ_Common/FunctionRights.h"
#include "shell/NavigationData.h"
#include "widgets/Bubble.h"
#include "widgets/Buttons.h"
#include "widgets/Dialogs.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int dialogWidth = 600, dialogHeight = 380, listWidth = 242, listHeight = 298, listOutline = 1, buttonWidth = 80, buttonHeight = 30;

// One of the two lists: the entries of a group that the user sees, or the hidden ones.
class CLBModel final : public juce::ListBoxModel
{
public:
    explicit CLBModel (std::function<void()> functionThatMovesEntry) : moveToOtherList (std::move (functionThatMovesEntry)) {}

    int getNumRows() override { return static_cast<int> (entries.size()); }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool isSelected) override
    {
        if (row < 0 || row >= getNumRows())
            return;
        g.fillAll (isSelected ? juce::Colour (0xffd1d1d1) : juce::Colours::white);
        g.setColour (juce::Colours::black);
        g.setFont (makeYaHeiFont (18.0f));
        constexpr int margin = 28;
        drawText (g, entries[static_cast<size_t> (row)].menu_name, margin, 0, width - margin, height, juce::Justification::centredLeft, true);
    }

    // Moves the entry to the other list. The toolkit also calls this for a third quick click, which is ignored.
    void listBoxItemDoubleClicked (int, const juce::MouseEvent& event) override
    {
        if (! isThirdClick (event))
            moveToOtherList();
    }

    void entriesChanged()
    {
        box.updateContent();
        box.repaint();
    }

    MenuItems entries;
    juce::ListBox box { {}, this };

private:
    std::function<void()> moveToOtherList;
};

class CNavigationMgrComponent final : public juce::Component
{
public:
    explicit CNavigationMgrComponent (const stMenuItem& editedGroup) : group (editedGroup)
    {
        for (auto* list : { &hidden.box, &shown.box })
        {
            list->setOutlineThickness (listOutline);
            list->setColour (juce::ListBox::outlineColourId, juce::Colour (0xffe1e1e1));
            list->setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
            list->setRowHeight (30);
            addAndMakeVisible (list);
        }

        const std::pair<CHvButtonEx*, std::function<void()>> actions[]
        {
            { &showButton, [this] { moveSelectedEntry (hidden, shown); } },
            { &hideButton, [this] { moveSelectedEntry (shown, hidden); } },
            { &upButton, [this] { exchangeWithNeighbour (-1); } },
            { &downButton, [this] { exchangeWithNeighbour (1); } },
            { &restoreButton, [this] { restore(); } },
            { &okButton, [this] { saveChoice(); } },
            { &cancelButton, [this] { endDialog (*this, dialogCancel); } },
        };
        for (const auto& [button, action] : actions)
        {
            const bool isMain = button == &okButton;
            button->setColour (skin::button::fill, juce::Colour (isMain ? 0xff169dff : 0xffcccccc));
            button->setColour (skin::button::fillHover, juce::Colour (isMain ? 0xff169dff : 0xff999999));
            button->setColour (skin::button::fillOn, juce::Colour (isMain ? 0xff169dff : 0xff666666));
            for (const int textColour : { skin::button::text, skin::button::textHover, skin::button::textOn })
                button->setColour (textColour, isMain ? juce::Colours::white : juce::Colours::black);
            button->setFont (makeYaHeiFont (18.0f));
            button->onClick = action;
            addAndMakeVisible (button);
        }
        fillLists (group.children);
        setSize (dialogWidth, dialogHeight);
    }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::white); }

    // Places the parts of the dialog in which the user chooses the entries of a group in the navigation bar. The hidden
    // entries stand in a list at the left, and the visible ones in a list at the right.
    void resized() override
    {
        // The right outline of the list at the right lies outside the dialog, and so isn't seen.
        hidden.box.setBounds (0, 0, listWidth, listHeight);
        shown.box.setBounds (getWidth() - listWidth + listOutline, 0, listWidth, listHeight);

        // Between the lists, buttons move the selected entry to the other list, or up and down.
        constexpr int gap = 10;
        int y = 2 * gap;
        for (auto* button : { &showButton, &hideButton, &upButton, &downButton })
        {
            button->setBounds ((getWidth() - buttonWidth) / 2, y, buttonWidth, buttonHeight);
            y += buttonHeight + gap;
        }

        const int bottomRow = getHeight() - buttonHeight - gap;
        restoreButton.setBounds (gap, bottomRow, buttonWidth, buttonHeight);
        cancelButton.setBounds (getWidth() - gap - buttonWidth, bottomRow, buttonWidth, buttonHeight);
        okButton.setBounds (cancelButton.getX() - gap - buttonWidth, bottomRow, buttonWidth, buttonHeight);
    }

private:
    // Visible entries stand in one list. The other list offers those that the user may make visible.
    void fillLists (const MenuItems& entries)
    {
        shown.entries.clear();
        hidden.entries.clear();
        for (const auto& entry : entries)
            if (entry.visible)
                shown.entries.push_back (entry);
            else if (Function_Mgr::getInstance()->checkPermission (entry.funcid) != FunctionRight::notUsable)
                hidden.entries.push_back (entry);

        for (auto* list : { &hidden, &shown })
        {
            list->entriesChanged();
            list->box.deselectAllRows();
        }
    }

    // Moves the selected entry to the end of the other list, and so shows or hides it in the navigation.
    static void moveSelectedEntry (CLBModel& from, CLBModel& to)
    {
        const int row = from.box.getSelectedRow();
        if (row < 0)
            return;
        auto entry = from.entries[static_cast<size_t> (row)];
        if (entry.gifted)
            return showBubble ("赠送功能不可以设定隐藏哦，请调整增减项目设置。"_s);

        entry.visible = ! entry.visible;
        from.entries.erase (from.entries.begin() + row);
        to.entries.push_back (entry);
        from.entriesChanged();
        to.entriesChanged();
        from.box.selectRow (0);
        to.box.selectRow (to.getNumRows() - 1);
    }

    // Moves the selected entry up or down among the visible entries. Its neighbour is the entry above it (-1) or below it (1).
    void exchangeWithNeighbour (int direction)
    {
        const int row = shown.box.getSelectedRow(), neighbour = row + direction;
        if (row < 0 || neighbour < 0 || neighbour >= shown.getNumRows())
            return;
        std::swap (shown.entries[static_cast<size_t> (row)], shown.entries[static_cast<size_t> (neighbour)]);
        shown.box.selectRow (neighbour);
        shown.box.repaint();
    }

    // Shows the group as the program has loaded it, without what the user has changed since then.
    void restore()
    {
        for (const auto& formerGroup : CNavigationData::getInstance()->getNavigationToRestore())
            if (formerGroup.menu_name == group.menu_name)
                fillLists (formerGroup.children);
    }

    // Saves the user's choice, and closes the dialog. If the entries don't fit into the navigation bar, the dialog stays open.
    void saveChoice()
    {
        auto choice = shown.entries;
        choice.insert (choice.end(), hidden.entries.begin(), hidden.entries.end());
        if (CNavigationData::getInstance()->editGroup (group.menu_name, choice))
            endDialog (*this, dialogOk);
        else
            showMessageComponentDialog ({ .heading = "很抱歉，项目超过导航数量限制，请减少自定义导航的显示项目后再操作"_s });
    }

    const stMenuItem group;
    CLBModel hidden { [this] { moveSelectedEntry (hidden, shown); } }, shown { [this] { moveSelectedEntry (shown, hidden); } };
    CHvButtonEx showButton { ">" }, hideButton { "<" }, upButton { "上移"_s }, downButton { "下移"_s }, restoreButton { "恢复默认"_s }, okButton { "确定"_s },
        cancelButton { "取消"_s };
};
}

// Lets the user choose in a dialog which entries of a group he sees in the navigation bar, and in which order. False: he has cancelled.
bool letUserArrangeGroup (const stMenuItem& group)
{
    CNavigationMgrComponent content (group);
    return runComponentInDialog (content, group.menu_name + "增减项目设置"_s) == dialogOk;
}
