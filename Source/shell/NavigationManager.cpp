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
constexpr int dialogWidth = 600, dialogHeight = 380, listWidth = 242, listHeight = 298;
using namespace skin::button;

// One of the two lists: the entries of a group that the user sees, or the hidden ones.
class CLBModel final : public juce::ListBoxModel
{
public:
    explicit CLBModel (std::function<void()> onDoubleClick) : doubleClicked (std::move (onDoubleClick)) {}

    int getNumRows() override { return static_cast<int> (entries.size()); }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool isSelected) override
    {
        if (row < 0 || row >= getNumRows())
            return;
        g.fillAll (isSelected ? juce::Colour (0xffd1d1d1) : juce::Colours::white);
        g.setColour (juce::Colours::black);
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, entries[static_cast<size_t> (row)].menu_name, 28, 0, width - 28, height, juce::Justification::centredLeft, true);
    }

    // Moves the entry to the other list. The toolkit also calls this for a third quick click, which would move the next entry, too.
    void listBoxItemDoubleClicked (int, const juce::MouseEvent& event) override
    {
        if (! isThirdClick (event))
            doubleClicked();
    }

    MenuItems entries;

private:
    std::function<void()> doubleClicked;
};

class CNavigationMgrComponent final : public juce::Component
{
public:
    explicit CNavigationMgrComponent (const stMenuItem& editedGroup) : group (editedGroup)
    {
        for (auto* list : { &hiddenList, &shownList })
        {
            list->setOutlineThickness (1);
            list->setColour (juce::ListBox::outlineColourId, juce::Colour (0xffe1e1e1));
            list->setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
            list->setRowHeight (30);
            addAndMakeVisible (list);
        }

        const std::pair<CHvButtonEx*, std::function<void()>> actions[]
        {
            { &showButton, [this] { move (hidden, hiddenList, shown, shownList); } },
            { &hideButton, [this] { move (shown, shownList, hidden, hiddenList); } },
            { &upButton, [this] { moveWithinList (-1); } },
            { &downButton, [this] { moveWithinList (1); } },
            { &restoreButton, [this] { restore(); } },
            { &okButton, [this] { apply(); } },
            { &cancelButton, [this] { endDialog (*this, dialogCancel); } },
        };
        for (const auto& [button, run] : actions)
        {
            const bool isMain = button == &okButton;
            button->setColour (fill, juce::Colour (isMain ? 0xff169dff : 0xffcccccc));
            button->setColour (fillOver, juce::Colour (isMain ? 0xff169dff : 0xff999999));
            button->setColour (fillOn, juce::Colour (isMain ? 0xff169dff : 0xff666666));
            for (const int colour : { text, textOver, textOn })
                button->setColour (colour, isMain ? juce::Colours::white : juce::Colours::black);
            button->setFont (makeYaHeiFont (18.0f));
            button->onClick = run;
            addAndMakeVisible (button);
        }
        fillLists (group.children);
        setSize (dialogWidth, dialogHeight);
    }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::white); }

    void resized() override
    {
        hiddenList.setBounds (0, 0, listWidth, listHeight);
        shownList.setBounds (getWidth() - listWidth + 1, 0, listWidth, listHeight);
        int y = 20;
        for (auto* button : { &showButton, &hideButton, &upButton, &downButton })
        {
            button->setBounds ((getWidth() - 80) / 2, y, 80, 30);
            y += 40;
        }
        const int bottom = getHeight() - 40;
        restoreButton.setBounds (10, bottom, 80, 30);
        okButton.setBounds (getWidth() - 180, bottom, 80, 30);
        cancelButton.setBounds (getWidth() - 90, bottom, 80, 30);
    }

private:
    // Visible entries stand in one list. The other one offers those that the user may make visible.
    void fillLists (const MenuItems& entries)
    {
        shown.entries.clear();
        hidden.entries.clear();
        for (const auto& entry : entries)
            if (entry.visible)
                shown.entries.push_back (entry);
            else if (Function_Mgr::getInstance()->checkPermission (entry.funcid) != FunctionRight::notUsable)
                hidden.entries.push_back (entry);
        for (auto* list : { &hiddenList, &shownList })
        {
            list->updateContent();
            list->deselectAllRows();
            list->repaint();
        }
    }

    // Moves the selected entry to the end of the other list.
    static void move (CLBModel& from, juce::ListBox& fromList, CLBModel& to, juce::ListBox& toList)
    {
        const int row = fromList.getSelectedRow();
        if (row < 0 || row >= from.getNumRows())
            return;

        const auto entry = from.entries[static_cast<size_t> (row)];
        if (entry.gifted)
        {
            showBubble ("赠送功能不可以设定隐藏哦，请调整增减项目设置。"_s);
            return;
        }
        from.entries.erase (from.entries.begin() + row);
        to.entries.push_back (entry);
        for (auto* list : { &fromList, &toList })
        {
            list->updateContent();
            list->repaint();
        }
        if (from.entries.empty())
            fromList.deselectAllRows();
        else
            fromList.selectRow (0);
        toList.selectRow (to.getNumRows() - 1);
    }

    // Moves the selected entry among the visible ones: up by -1, down by 1.
    void moveWithinList (int step)
    {
        const int row = shownList.getSelectedRow(), target = row + step;
        if (row < 0 || target < 0 || target >= shown.getNumRows())
            return;
        std::swap (shown.entries[static_cast<size_t> (row)], shown.entries[static_cast<size_t> (target)]);
        shownList.selectRow (target);
        shownList.repaint();
    }

    // Shows the group as it was before the user changed it.
    void restore()
    {
        for (const auto& formerGroup : CNavigationData::getInstance()->getNavigationToRestore())
            if (formerGroup.menu_name == group.menu_name)
                fillLists (formerGroup.children);
    }

    // Saves the user's choice. If the navigation has no room for it, the dialog stays open.
    void apply()
    {
        MenuItems children;
        for (auto* model : { &shown, &hidden })
            for (auto entry : model->entries)
            {
                entry.visible = model == &shown;
                children.push_back (std::move (entry));
            }

        if (CNavigationData::getInstance()->editGroup (group.menu_name, children))
            endDialog (*this, dialogOk);
        else
            showMessageComponentDialog ({ .heading = "很抱歉，项目超过导航数量限制，请减少自定义导航的显示项目后再操作"_s });
    }

    const stMenuItem group;
    CLBModel hidden { [this] { move (hidden, hiddenList, shown, shownList); } }, shown { [this] { move (shown, shownList, hidden, hiddenList); } };
    juce::ListBox hiddenList { {}, &hidden }, shownList { {}, &shown };
    CHvButtonEx showButton { ">" }, hideButton { "<" }, upButton { "上移"_s }, downButton { "下移"_s }, restoreButton { "恢复默认"_s }, okButton { "确定"_s },
        cancelButton { "取消"_s };
};
}

// Lets the user choose which entries of a group he sees in the navigation bar, and in which order. False: he has cancelled.
bool showNavigationManager (const stMenuItem& group)
{
    CNavigationMgrComponent content (group);
    return runComponentInDialog (content, group.menu_name + "增减项目设置"_s) == dialogOk;
}
