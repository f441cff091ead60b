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
        if (getToggleState())
            g.fillAll (juce::Colour (0xffe1e1e1));
        else if (over)
            g.fillAll (juce::Colour (0xfff0f0f0));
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
        constexpr int radioGroup = 1;
        const std::pair<Family, juce::String> families[] { { common, "常用"_s }, { regions, "地区板块"_s }, { concepts, "概念板块"_s },
                                                           { industries, "行业板块"_s }, { groups, "自定义板块"_s } };
        for (const auto& [family, title] : families)
        {
            auto& button = buttons.emplace_back (std::make_unique<PageButton> (title));
            button->setRadioGroupId (radioGroup, juce::dontSendNotification);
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

// The content of the dialog 选股范围, where the user chooses blocks: named lists of shares, such as those of an industry.
// He searches them by their names, or clicks them on pages. The `preselected` ones are chosen when the dialog opens.
blockChooseComponent::blockChooseComponent (const std::vector<v1::stBlock>& preselected)
    : data (std::make_shared<block_chooser::Data> (preselected)),

      // A button for each family of blocks, such as industries. A click on the button shows the page with these blocks.
      familyList (std::make_unique<pageSignComponent> ([this] (int family) { showPage (family); })),
      chosenArea (std::make_unique<AlterNativeAreaComponent> (data)),
      searchField (std::make_unique<CBlockLookComponent>()),
      selectAll ({ .on = loadImageFile ("formula_edit_checked"), .off = loadImageFile ("formula_edit_uncheck"),
                   .offOver = loadImageFile ("formula_edit_hang") }, "全选"_s)
{
    addPageView();
    addAndMakeVisible (*familyList);
    addAndMakeVisible (*chosenArea);
    addSelectAll();

    // A block that the user clicks among the matches of his search is added to the chosen blocks.
    searchField->onChosen = [this] (const v1::stBlock& block) { data->addBlocks ({ block }); };
    searchField->attachTo (*this);
    showPage (common);
    setSize (700, 510);
}

blockChooseComponent::~blockChooseComponent() = default;

// Adds the part of the dialog that shows a page with blocks, which are named lists of shares. A page can be scrolled.
void blockChooseComponent::addPageView()
{
    pageView.setWantsKeyboardFocus (false);
    pageView.setScrollBarsShown (true, false);
    pageView.setScrollBarThickness (13);
    pageView.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
    addAndMakeVisible (pageView);
}

// Adds the check box 全选 (select all), which chooses all blocks of the page on show. Blocks are named lists of shares.
void blockChooseComponent::addSelectAll()
{
    selectAll.setFont (makeYaHeiFont (19.0f));
    selectAll.setColour (juce::ToggleButton::textColourId, juce::Colour (0xff333333));

    // Only switching the box on does something. When the user switches the box off, all blocks stay chosen.
    selectAll.onClick = [this]
    {
        if (selectAll.getToggleState())
            page->selectAll();
    };

    // The box is hidden at first, as the dialog opens with the only page that doesn't have it.
    addChildComponent (selectAll);

    // When the user chooses or removes a block, the box is set anew: on if all blocks of the page are chosen, else off.
    blockChoiceChanges = data->changed.subscribe ([this] { updateSelectAll(); });
}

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
        page = std::make_unique<Detail> (data, family);  // regions, concepts or industries

    selectAll.setVisible (family != common);
    updateSelectAll();
    resized();
    pageView.setViewedComponent (page.get(), false);
}

// 全选 is on while all blocks of the page are chosen.
void blockChooseComponent::updateSelectAll() { selectAll.setToggleState (page->isAllChosen(), juce::dontSendNotification); }

void blockChooseComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (0xfffafafa));
    g.fillRect (pageView.getBounds());
}

void blockChooseComponent::resized()
{
    auto right = getLocalBounds().reduced (20);
    auto left = right.removeFromLeft (200);
    searchField->setBounds (left.removeFromTop (30));
    familyList->setBounds (left.withTrimmedTop (10));

    right.removeFromLeft (9);
    chosenArea->setBounds (right.removeFromTop (80));
    selectAll.setBounds (right.removeFromTop (20).withTrimmedTop (2).removeFromRight (selectAll.getSuitWidth()));
    pageView.setBounds (right.withTrimmedTop (2));
    if (page != nullptr)
        page->place (pageView.getWidth() - pageView.getScrollBarThickness(), pageView.getHeight());
}

// Opens the dialog 选股范围, and returns the blocks that are chosen when it closes. While this dialog is open, a second one isn't opened.
std::vector<v1::stBlock> runBlockChooser (const std::vector<v1::stBlock>& preselected)
{
    static bool isOpen = false;
    if (isOpen)
        return preselected;
    const juce::ScopedValueSetter<bool> openUntilReturn (isOpen, true);
    blockChooseComponent chooser (preselected);
    return runComponentInDialog (chooser, "选股范围"_s) == dialogCancel ? preselected : chooser.getChosenBlocks();
}
