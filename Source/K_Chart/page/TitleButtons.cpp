#include "K_Chart/page/TitleButtons.h"

#include "constants/ConstantText.h"
#include "widgets/DoubleClicks.h"
#include "widgets/SkinColourIds.h"

namespace
{
struct ButtonDescription { const char *id, *text; int width; };
constexpr ButtonDescription buttonDescriptions[] {       // from the right
    { "zixuan", "加自选", 55 }, { "chuangkou", "窗口", 40 }, { "die", "叠加", 40 },
    { "zhibiaocanshu", "指标参数", 70 }, { "huaxian", "画线", 40 }, { "chufuquan", "除复权", 50 } };

struct IndexRow { const char *name, *code; };
constexpr IndexRow indexRows[] {
    { "上证指数", "SH000001" }, { "上证50", "SH000016" }, { "沪深300", "SH000300" },
    { "深证成指", "SZ399001" }, { "创业板指", "SZ399006" } };

constexpr int listWidth = 100, menuItemHeight = 24;
constexpr int rightMargin = 1, frameWidth = 1;
}

juce::String Title_Buttons::getFirstIndex() { return indexRows[0].code; }

// The title row of a full chart has buttons, and that of the home page's chart a list of indices.
Title_Buttons::Title_Buttons (Form form, Listener& owner) : listener (owner)
{
    if (form == Form::buttons)
        createButtons();
    else
        createIndexList();
}

// Makes the list from which the user chooses the index that the chart shows.
void Title_Buttons::createIndexList()
{
    indexList = std::make_unique<juce::ComboBox>();
    for (const auto& [name, code] : indexRows)
        indexList->addItem (juce::String::fromUTF8 (name), indexList->getNumItems() + 1);
    indexList->setSelectedId (1, juce::dontSendNotification);
    indexList->setMouseCursor (juce::MouseCursor::PointingHandCursor);
    indexList->onChange = [this]
    {
        const int row = indexList->getSelectedItemIndex();
        if (row >= 0)                                    // below 0: the chart shows an index that isn't in the list
            listener.indexChosen (indexRows[row].code);
    };
    addAndMakeVisible (*indexList);
    setColoursOfIndexList();
}

// Makes the buttons above a chart. Each has a row in buttonDescriptions, in the order of the enum ChartButton.
void Title_Buttons::createButtons()
{
    for (const auto& [id, text, width] : buttonDescriptions)
    {
        const auto kind = static_cast<ChartButton> (buttons.size());

        // The button myStock adds the share in the chart to the user's own list (加自选). A click turns it at once into a
        // button that removes the share (删自选). So a double click must count as one click, or nothing would change.
        const bool turnsIntoOpposite = kind == ChartButton::myStock;
        auto& button = *buttons.emplace_back (turnsIntoOpposite ? std::make_unique<DoubleClickCountsOnce<titleButton>> (id)
                                                                : std::make_unique<titleButton> (id));
        button.setText (juce::String::fromUTF8 (text));
        button.onClick = [this, kind] { clicked (kind); };
        addAndMakeVisible (button);
    }
}

// The box may name an index that its list lacks. The listener isn't told.
void Title_Buttons::showNameInIndexList (const juce::String& name)
{
    if (indexList != nullptr)
        indexList->setText (name, juce::dontSendNotification);
}

void Title_Buttons::setColoursOfIndexList()
{
    const auto text = findColour (skin::chartButton::text);
    indexList->setColour (juce::ComboBox::backgroundColourId, juce::Colours::transparentBlack);
    indexList->setColour (juce::ComboBox::buttonColourId, juce::Colours::transparentBlack);
    indexList->setColour (juce::ComboBox::outlineColourId, findColour (skin::chartButton::frame));
    indexList->setColour (juce::ComboBox::textColourId, text);
    indexList->setColour (juce::ComboBox::arrowColourId, text);
}

void Title_Buttons::setMyStockState (bool inMyStock)
{
    if (! buttons.empty())
        buttons.front()->setText (inMyStock ? "删自选"_s : "加自选"_s);
}

// Shows or hides a button. A title row with the list of indices has no buttons.
void Title_Buttons::setButtonVisible (ChartButton button, bool visible)
{
    if (buttons.empty())
        return;
    buttons[(size_t) button]->setVisible (visible);
    resized();
}

int Title_Buttons::getPreferredWidth() const
{
    if (indexList != nullptr)                            // it stands in place of the buttons
        return listWidth;
    int width = rightMargin;
    for (const auto& button : buttonDescriptions)
        width += button.width;
    return width;
}

// Places the list of indices, or the buttons side by side from the right. Neighbours share a line of their frames, and hidden buttons leave no gap.
void Title_Buttons::resized()
{
    auto area = getLocalBounds().withTrimmedRight (rightMargin);
    if (indexList != nullptr)
        return indexList->setBounds (area);
    for (size_t i = 0; i < buttons.size(); ++i)
    {
        if (! buttons[i]->isVisible())
            continue;
        buttons[i]->setBounds (area.removeFromRight (buttonDescriptions[i].width));
        area.setRight (buttons[i]->getX() + frameWidth);
    }
}

// The user has clicked a button. If the listener has a menu for the button, the menu opens. Any other button acts at once.
void Title_Buttons::clicked (ChartButton button)
{
    const auto& clickedButton = *buttons[(size_t) button];
    PopupMenu menu (this);
    listener.fillButtonMenu (button, menu);
    if (menu.isEmpty())
        return listener.chartButtonClicked (button);
    const auto options = juce::PopupMenu::Options().withTargetScreenArea (clickedButton.getScreenBounds()).withStandardItemHeight (menuItemHeight);
    menu.showAsync (options, *this, [] (Title_Buttons& self, int id)
    {
        if (id != 0)                                     // 0: the user has closed the menu
            self.listener.buttonMenuChosen (id);
    });
}

void Title_Buttons::paint (juce::Graphics& g) { g.fillAll (findColour (skin::tabBar::background)); }
