#include "selection/BlockChooser.h"

#include "selection/conditions/BlockLookup.h"
#include "selection/conditions/ChooserPages.h"
#include "selection/conditions/ChosenBlocks.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"

namespace block_chooser
{
class PageButton : public juce::TextButton
{
public:
    using juce::TextButton::TextButton;

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        if (getToggleState() || over)
            g.fillAll (juce::Colour (getToggleState() ? 0xffe1e1e1 : 0xfff0f0f0));
        g.setFont (makeYaHeiFont (19.0f));
        g.setColour (juce::Colours::black);
        drawText (g, getButtonText(), getLocalBounds().withTrimmedLeft (15), juce::Justification::centredLeft, false);
    }
};

class pageSignComponent : public juce::Component
{
public:
    // The list at the left of the block chooser: one button for each family of blocks, of which one is on.
    explicit pageSignComponent (std::function<void (int family)> onFamilyChosen)
    {
        const std::pair<Family, juce::String> pages[] { { common, "常用"_s }, { regions, "地区板块"_s }, { concepts, "概念板块"_s },
                                                        { industries, "行业板块"_s }, { groups, "自定义板块"_s } };
        for (const auto& [family, title] : pages)
        {
            auto& button = buttons.emplace_back (std::make_unique<PageButton> (title));
            button->setRadioGroupId (1, juce::dontSendNotification);
            button->setClickingTogglesState (true);
            button->setToggleState (family == common, juce::dontSendNotification);
            button->onClick = [onFamilyChosen, chosenFamily = family] { onFamilyChosen (chosenFamily); };
            addAndMakeVisible (*button);
        }
    }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colour (0xfffafafa)); }
    void resized() override
    {
        constexpr int buttonHeight = 30;
        for (int y = 0; const auto& button : buttons)
        {
            button->setBounds (0, y, getWidth(), buttonHeight);
            y += buttonHeight;
        }
    }

private:
    std::vector<std::unique_ptr<PageButton>> buttons;
};
}

using namespace block_chooser;

blockChooseComponent::blockChooseComponent (const std::vector<v1::stBlock>& preselected)
    : data (std::make_shared<block_chooser::Data> (preselected)),
      pageList (std::make_unique<pageSignComponent> ([this] (int family) { showPage (family); })),
      chosenArea (std::make_unique<AlterNativeAreaComponent> (data)),
      lookup (std::make_unique<CBlockLookComponent>()),
      selectAll ({ .on = loadImageFile ("formula_edit_checked"), .off = loadImageFile ("formula_edit_uncheck"),
                   .offOver = loadImageFile ("formula_edit_hang") }, "全选"_s)
{
    pageView.setWantsKeyboardFocus (false);              // the buttons on its page take the keyboard
    pageView.setScrollBarsShown (true, false);
    pageView.setScrollBarThickness (13);
    pageView.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
    addAndMakeVisible (pageView);
    addAndMakeVisible (*pageList);
    addAndMakeVisible (*chosenArea);

    selectAll.setFont (makeYaHeiFont (19.0f));
    selectAll.setColour (juce::ToggleButton::textColourId, juce::Colour (0xff333333));
    selectAll.onClick = [this]                           // when it is switched off, the blocks stay chosen
    {
        if (selectAll.getToggleState())
            page->selectAll();
    };
    addChildComponent (selectAll);

    lookup->onChosen = [this] (const v1::stBlock& block) { data->addBlocks ({ block }); };
    lookup->attachTo (*this);
    showPage (common);
    setSize (700, 510);
}

blockChooseComponent::~blockChooseComponent() = default;

const std::vector<v1::stBlock>& blockChooseComponent::getChosenBlocks() const { return data->getSelection(); }

// Shows the blocks of a family, each as a button.
void blockChooseComponent::showPage (int family)
{
    if (family == shownFamily)
        return;
    shownFamily = family;
    pageView.setViewedComponent (nullptr, false);
    if (family == common)
        page = std::make_unique<BX1> (data);             // common blocks, and those used last
    else if (family == groups)
        page = std::make_unique<BX3> (data);             // the user's watch lists
    else
        page = std::make_unique<Detail> (data, family);  // blocks of the exchange, by their initial

    // The page was made first, so it hears of a change first. When 全选 is updated, the buttons of the page are up to date.
    blockChoiceChanges = data->changed.subscribe ([this] { updateSelectAll(); });
    selectAll.setVisible (family != common);
    updateSelectAll();
    resized();
    pageView.setViewedComponent (page.get(), false);
    pageView.setViewPosition (0, 0);
}

// 全选 is on while all blocks of the page are chosen.
void blockChooseComponent::updateSelectAll() { selectAll.setToggleState (page->isAllChosen(), juce::dontSendNotification); }

void blockChooseComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (0xfffafafa));
    g.fillRect (pageView.getBounds());                   // also where the scroll bar would be
}

void blockChooseComponent::resized()
{
    constexpr int margin = 20, listWidth = 200, rightX = 229;
    lookup->setBounds (margin, margin, listWidth, 30);
    pageList->setBounds (margin, 60, listWidth, getHeight() - 80);
    chosenArea->setBounds (rightX, margin, getWidth() - rightX - margin, 80);
    selectAll.setBounds (getWidth() - margin - selectAll.getSuitWidth(), 102, selectAll.getSuitWidth(), 18);
    pageView.setBounds (rightX, 122, getWidth() - rightX - margin, getHeight() - 142);
    if (page != nullptr)
        page->place (pageView.getWidth() - pageView.getScrollBarThickness(), pageView.getHeight());
}

// Opens the dialog 选股范围, and returns the blocks that are chosen when it closes. While this dialog is open, a second one isn't opened.
std::vector<v1::stBlock> chooseBlocks (const std::vector<v1::stBlock>& preselected)
{
    static bool isOpen = false;
    if (isOpen)
        return preselected;
    const juce::ScopedValueSetter<bool> opened (isOpen, true);
    blockChooseComponent chooser (preselected);
    return runComponentInDialog (chooser, "选股范围"_s) == dialogCancel ? preselected : chooser.getChosenBlocks();
}
