#include "K_Chart/page/TitleButtons.h"

#include "constants/ConstantText.h"
#include "widgets/DoubleClicks.h"
#include "widgets/SkinColourIds.h"

namespace
{
struct ButtonRow { const char *id, *text; int width; };
constexpr ButtonRow buttonRows[] {                       // from the right
    { "zixuan", "加自选", 55 }, { "chuangkou", "窗口", 40 }, { "die", "叠加", 40 },
    { "zhibiaocanshu", "指标参数", 70 }, { "huaxian", "画线", 40 }, { "chufuquan", "除复权", 50 } };

struct IndexRow { const char *name, *code; };
constexpr IndexRow indexRows[] {
    { "上证指数", "SH000001" }, { "上证50", "SH000016" }, { "沪深300", "SH000300" },
    { "深证成指", "SZ399001" }, { "创业板指", "SZ399006" } };

constexpr int listWidth = 100, menuItemHeight = 24;
constexpr int rightMargin = 1, sharedFrame = 1;          // sharedFrame: neighbouring buttons have one line between them
}

juce::String Title_Buttons::getFirstIndex() { return indexRows[0].code; }

Title_Buttons::Title_Buttons (Form form, Listener& owner) : listener (owner)
{
    if (form == Form::buttons)
        createButtons();
    else
        createIndexList();
}

void Title_Buttons::createIndexList()
{
    indexList = std::make_unique<juce::ComboBox>();
    for (const auto& [name, code] : indexRows)
        indexList->addItem (juce::String::fromUTF8 (name), indexList->getNumItems() + 1);
    indexList->setSelectedId (1, juce::dontSendNotification);
    indexList->setMouseCursor (juce::MouseCursor::PointingHandCursor);
    indexList->onChange = [this]
    {
        if (const int row = indexList->getSelectedItemIndex(); row >= 0)
            listener.indexChosen (indexRows[row].code);
    };
    addAndMakeVisible (*indexList);
    Title_Buttons::lookAndFeelChanged();
}

void Title_Buttons::createButtons()
{
    for (const auto& [id, text, width] : buttonRows)
    {
        const auto kind = static_cast<ChartButton> (buttons.size());
        const bool wouldUndoItself = kind == ChartButton::myStock;               // by a double click, as 加自选 (add) turns into 删自选 (remove) at once
        auto& button = *buttons.emplace_back (wouldUndoItself ? std::make_unique<DoubleClickCountsOnce<titleButton>> (id)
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

void Title_Buttons::lookAndFeelChanged()
{
    if (indexList == nullptr)
        return;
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

void Title_Buttons::setButtonVisible (ChartButton button, bool visible)
{
    if (buttons.empty() || buttons[(size_t) button]->isVisible() == visible)     // the form with the list has no buttons
        return;
    buttons[(size_t) button]->setVisible (visible);
    resized();
}

// The width has room for the buttons that are hidden at present, too.
int Title_Buttons::getPreferredWidth() const
{
    if (indexList != nullptr)
        return listWidth;
    int width = rightMargin;
    for (const auto& row : buttonRows)
        width += row.width;
    return width;
}

void Title_Buttons::resized()
{
    auto area = getLocalBounds().withTrimmedRight (rightMargin);
    if (indexList != nullptr)
        indexList->setBounds (area.removeFromRight (listWidth - rightMargin));
    for (size_t i = 0; i < buttons.size(); ++i)
        if (buttons[i]->isVisible())
        {
            buttons[i]->setBounds (area.removeFromRight (buttonRows[i].width));
            area.setWidth (area.getWidth() + sharedFrame);
        }
}

// Opens the menu that the listener has for the button; a button without a menu does something itself.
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
        if (id != 0)
            self.listener.buttonMenuChosen (id);
    });
}

void Title_Buttons::paint (juce::Graphics& g) { g.fillAll (findColour (skin::tabBar::background)); }
