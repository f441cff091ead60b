#include "mystock/StockSelect.h"

#include "QZ_Common/Securities.h"
#include "constants/ConstantText.h"
#include "mystock/MyStockManager.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"

namespace
{
constexpr juce::uint32 textColour = 0xff333333, chosenGround = 0xffadd8e6, selectedGround = 0xffe6e6e6, lineColour = 0xffc8c8c8;
constexpr int columns = 4, footerHeight = 40;

struct Board { ConstantText name, id; };
constexpr Board boards[] { { "沪深A股", "qz_1_sec_8" }, { "上证A股", "SHind365" }, { "深证A股", "SZI00051" }, { "中小板", "SZI00052" },
                           { "创业板", "SZI00131" }, { "上证B股", "SHind366" }, { "深证B股", "SZI00132" } };

struct BlockKind { ConstantText name; v1::eBlockType type; };
constexpr BlockKind blockKinds[]
{
    { "地区板块", v1::eBlockType::region }, { "行业板块", v1::eBlockType::industry }, { "热门概念板块", v1::eBlockType::conceptBlock }
};
}

// An entry of the tree; a click on one with a list shows it.
class CStockSelect::BlockItem : public juce::TreeViewItem
{
public:
    explicit BlockItem (const juce::String& newText, std::function<void()> onClick = {}) : text (newText), showList (std::move (onClick)) {}

    BlockItem& add (const juce::String& itemText, std::function<void()> onClick = {})
    {
        auto item = std::make_unique<BlockItem> (itemText, std::move (onClick));
        auto& added = *item;
        addSubItem (item.release());                     // the parent owns it
        return added;
    }

    bool mightContainSubItems() override { return getNumSubItems() > 0; }
    juce::String getUniqueName() const override { return text; }
    int getItemHeight() const override { return 24; }

    // A left click shows the list that belongs to this entry of the tree. An entry without a list opens or closes.
    void itemClicked (const juce::MouseEvent& event) override
    {
        const bool hasList = showList != nullptr;
        if (! hasList)
            setOpen (! isOpen());
        else if (! event.mods.isPopupMenu())
            showList();
    }

    void paintItem (juce::Graphics& g, int width, int height) override
    {
        if (isSelected())
        {
            g.setColour (juce::Colour (selectedGround));
            g.fillRect (0, 0, width, height);
        }
        g.setColour (juce::Colour (textColour));
        g.setFont (makeYaHeiFont (16.0f));
        drawText (g, text, 2, 0, width - 2, height, juce::Justification::centredLeft, true);
    }

    void paintOpenCloseButton (juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour, bool) override
    {
        const auto picture = loadImageFile (isOpen() ? "openbutton" : "closebutton");
        if (picture.isValid())
            g.drawImageAt (picture, (int) area.getCentreX() - picture.getWidth() / 2, (int) area.getCentreY() - picture.getHeight() / 2);
    }

private:
    juce::String text;
    std::function<void()> showList;
};

CStockSelect::CStockSelect()
    : icon (loadImageFile ("popup_icon_shares_default")), root (std::make_unique<BlockItem> ("板块"_s)),
      searchList ({ .historyKind = stockChooserHistory, .showCategory = false, .categoryMask = searchedShares | searchedSectors | searchedIndices,
                    .background = juce::Colours::white, .text = juce::Colour (textColour),
                    .clickableHistory = true, .marksHistory = false, .historyCaption = "搜索历史"_s }),
      okButton ("确 定"_s), cancelButton ("取 消"_s)
{
    auto& boardItems = root->add ("系统板块"_s);
    for (const auto& board : boards)
        boardItems.add (board.name, [this, id = juce::String (board.id)] { showBlock (id); });
    auto& groupItems = root->add ("自选股"_s);
    for (const auto& group : CMyStockMgr::getInstance()->getGroups())
        groupItems.add (group.name.text, [this, name = group.name] { showGroup (name); });
    for (const auto& kind : blockKinds)
    {
        auto& kindItem = root->add (kind.name);
        std::vector<v1::stBlock> blocks;
        v1::QZdata_GetBlockInfoWithType (kind.type, blocks);
        for (const auto& block : blocks)
            if (juce::String (block.name).trim().isNotEmpty())
                kindItem.add (juce::String (block.name), [this, id = juce::String (block.id)] { showBlock (id); });
    }
    tree.setRootItem (root.get());
    tree.setRootItemVisible (false);
    tree.getViewport()->setWantsKeyboardFocus (false);   // the tree has the keyboard
    tree.setColour (juce::TreeView::backgroundColourId, juce::Colours::white);
    tree.setColour (juce::TreeView::selectedItemBackgroundColourId, {});
    tree.getViewport()->getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xff9c9fa9));
    addAndMakeVisible (tree);

    grid.setModel (this);
    grid.setRowHeight (25);
    grid.setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
    grid.setColour (juce::ListBox::outlineColourId, {});
    grid.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xff9c9fa9));
    addAndMakeVisible (grid);

    cancelButton.styleAsCancel();
    for (auto* button : { &okButton, &cancelButton })
    {
        button->setFont (makeYaHeiFont (16.0f));
        button->setCornerSize (3.0f);
        addAndMakeVisible (button);
    }
    okButton.setMouseClickGrabsKeyboardFocus (false);    // the field would lose what is typed there
    okButton.onClick = [this]
    {
        editor.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));          // takes the share that was searched for
        if (result.code.isEmpty())
            confirm();
    };
    cancelButton.onClick = [this] { endDialog (*this, dialogCancel); };

    editor.setExplicitFocusOrder (1);                    // has the keyboard when the dialog opens
    editor.keepsFocusWhenEmpty = true;
    editor.listener = this;
    editor.setKeyboardSpirit (&searchList);
    editor.setBorder ({});
    editor.setIndents (6, 0);
    editor.setFont (makeYaHeiFont (16.0f));
    editor.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    editor.setColour (juce::TextEditor::outlineColourId, juce::Colour (0xff3a4053));
    editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (0xff3a4053));
    editor.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
    editor.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
    addAndMakeVisible (editor);

    searchList.setTitleShown (false);
    searchList.setHelpText ({});                         // the usual text offers functions and indicators, which aren't found here
    searchList.listener = this;
    addChildComponent (searchList);
    setSize (600, 400);
}

CStockSelect::~CStockSelect() { tree.setRootItem (nullptr); }

// Lists these securities beside the tree. No security is chosen yet.
void CStockSelect::showCodes (const juce::StringArray& codes)
{
    listedSecurities.clear();
    for (const auto& code : codes)
    {
        const auto name = findName (code);
        listedSecurities.push_back ({ code.toStdString(), (name.isEmpty() ? code : name).toStdString() });
    }
    chosenIndex = -1;
    grid.deselectAllRows();
    grid.updateContent();
    grid.scrollToEnsureRowIsOnscreen (0);
    grid.repaint();
    if (editor.isShowing())
        editor.grabKeyboardFocus();
}

void CStockSelect::showBlock (const juce::String& blockId)
{
    juce::StringArray codes;
    for (const auto& code : findBlock (blockId).members)
        codes.add (juce::String (code));
    showCodes (codes);
}

void CStockSelect::showGroup (const GroupName& group) { showCodes (CMyStockMgr::getInstance()->getGroupStocks (group)); }

void CStockSelect::choose (int index)
{
    chosenIndex = juce::isPositiveAndBelow (index, (int) listedSecurities.size()) ? index : -1;
    grid.repaint();
}

// Closes the dialog with the security that is chosen in the list. If no security is chosen, the user is told, and the dialog stays open.
bool CStockSelect::confirm()
{
    const auto security = chosenIndex >= 0 ? findSecurity (listedSecurities[(size_t) chosenIndex].code) : v1::ObjInfo();
    const bool isAnyChosen = ! security.name.empty();
    if (! isAnyChosen)
    {
        showMessageComponentDialog ({ .heading = "请先选择股票"_s });
        return false;
    }
    accept (security);
    return true;
}

// Closes the dialog. Its result is the chosen security, together with all codes of the list that is on show.
void CStockSelect::accept (const v1::ObjInfo& security)
{
    result = { .code = juce::String (security.code), .name = juce::String (security.name) };
    for (const auto& listedSecurity : listedSecurities)
        result.codes.add (juce::String (listedSecurity.code));
    endDialog (*this, dialogOk);
}

// A code may be typed anywhere in the dialog.
bool CStockSelect::keyPressed (const juce::KeyPress& key)
{
    if (editor.hasKeyboardFocus (true) || ! MyEditor::beginsSearch (key))
        return false;
    editor.grabKeyboardFocus();
    return editor.keyPressed (key);
}

// The matches stand above the search field, which is at the bottom of the dialog.
void CStockSelect::placeSearchList()
{
    constexpr bool above = true;
    searchList.place (editor, { 220, 190 }, above);
}

bool CStockSelect::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    placeSearchList();
    return searchList.handleKey (key, text);
}

void CStockSelect::editorClicked()
{
    placeSearchList();
    searchList.loadHistory (pickedShares | pickedSectors | pickedIndices);
}

// Each row of the list has four securities beside each other. The last row may have fewer.
int CStockSelect::getNumRows() { return ((int) listedSecurities.size() + columns - 1) / columns; }

// Which of the four securities in a row lies at x.
int CStockSelect::getIndexAt (int row, int x) const
{
    const int width = juce::jmax (1, grid.getVisibleRowWidth() / columns);
    return row * columns + juce::jlimit (0, columns - 1, x / width);
}

void CStockSelect::listBoxItemClicked (int row, const juce::MouseEvent& event) { choose (getIndexAt (row, event.x)); }

void CStockSelect::listBoxItemDoubleClicked (int, const juce::MouseEvent&)
{
    if (chosenIndex >= 0)
        confirm();
}

void CStockSelect::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool)
{
    g.setFont (makeYaHeiFont (16.0f));
    for (int column = 0; column < columns; ++column)
    {
        const int index = row * columns + column;
        if (index >= (int) listedSecurities.size())
            return;
        auto cell = juce::Rectangle<int> (column * (width / columns), 0, width / columns, height);
        if (index == chosenIndex)
        {
            g.setColour (juce::Colour (chosenGround));
            g.fillRect (cell);
        }
        cell.removeFromLeft (8);
        g.setOpacity (1.0f);
        if (icon.isValid())
            g.drawImageAt (icon, cell.getX(), (height - icon.getHeight()) / 2);
        g.setColour (juce::Colour (textColour));
        drawText (g, juce::String (listedSecurities[(size_t) index].name), cell.withTrimmedLeft (20), juce::Justification::centredLeft, true);
    }
}

// The lines between the tree, the list and the search field, and the caption of the field.
void CStockSelect::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (lineColour));
    g.fillRect (0, getHeight() - footerHeight, getWidth(), 1);
    g.fillRect (getWidth() / 4, 0, 1, getHeight() - footerHeight);
    g.setColour (juce::Colour (textColour));
    g.setFont (makeYaHeiFont (14.0f));
    drawText (g, "股票代码/简称"_s, 12, getHeight() - footerHeight, 86, footerHeight, juce::Justification::centredLeft);
}

void CStockSelect::resized()
{
    const int quarter = getWidth() / 4, height = getHeight() - footerHeight - 1, y = getHeight() - 35;
    tree.setBounds (1, 1, quarter - 2, height);
    grid.setBounds (quarter + 1, 1, getWidth() - quarter - 2, height);
    editor.setBounds (100, y, 160, 30);
    okButton.setBounds (getWidth() - 160, y, 70, 30);
    cancelButton.setBounds (getWidth() - 80, y, 70, 30);
}
