#include "formula/editor/InsertFunction.h"

#include "formula/FunctionTable.h"
#include "formula/Text.h"
#include "formula/editor/CodeTokeniser.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 22, headerHeight = 28;

void drawCellText (juce::Graphics& g, const juce::String& text, juce::Rectangle<int> area)
{
    g.setColour (juce::Colour (formulaColours::text));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, text, area, juce::Justification::centredLeft);
}
}

class CInsertFunctionComponent::Functions final : public juce::ListBoxModel
{
public:
    explicit Functions (CInsertFunctionComponent& newOwner) : owner (newOwner) {}

    std::vector<const FormulaFunction*> shown;

    int getNumRows() override { return (int) shown.size(); }
    void selectedRowsChanged (int) override { owner.showHelp(); }
    void listBoxItemDoubleClicked (int, const juce::MouseEvent&) override { owner.chooseFunction(); }
    void returnKeyPressed (int) override { owner.chooseFunction(); }
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override
    {
        if (row >= getNumRows())
            return;
        if (selected)
            g.fillAll (juce::Colour (formulaColours::marked));
        const auto& function = *shown[(size_t) row];
        juce::Rectangle<int> area (width, height);
        drawCellText (g, toText (function.name), area.removeFromLeft (owner.nameColumnWidth).withTrimmedLeft (10));
        drawCellText (g, toText (function.chineseName), area.withTrimmedLeft (10));
    }

private:
    CInsertFunctionComponent& owner;
};

class CInsertFunctionComponent::Header final : public juce::Component
{
public:
    explicit Header (CInsertFunctionComponent& newOwner) : owner (newOwner) { setRepaintsOnMouseActivity (true); }

    void mouseMove (const juce::MouseEvent& event) override
    {
        setMouseCursor (isOnBorder (event) ? juce::MouseCursor::LeftRightResizeCursor : juce::MouseCursor::NormalCursor);
        repaint();
    }
    void mouseDown (const juce::MouseEvent& event) override { isResizing = isOnBorder (event); }
    void mouseDrag (const juce::MouseEvent& event) override
    {
        if (isResizing)
            owner.setNameColumnWidth (event.x);
    }
    void mouseUp (const juce::MouseEvent& event) override
    {
        if (! isResizing && getLocalBounds().contains (event.getPosition()))
            owner.sortBy (getColumn (event.x));
    }

    void paint (juce::Graphics& g) override
    {
        g.fillAll (findColour (skin::formula::tableHeader));
        auto area = getLocalBounds();
        paintTitle (g, nameColumn, "名称"_s, area.removeFromLeft (owner.nameColumnWidth));
        paintTitle (g, aliasColumn, "中文别名"_s, area);
        g.setColour (juce::Colour (formulaColours::frame));
        g.fillRect (getLocalBounds().removeFromBottom (1));
    }

private:
    int getColumn (int x) const { return x < owner.nameColumnWidth ? nameColumn : aliasColumn; }

    void paintTitle (juce::Graphics& g, int column, const juce::String& title, juce::Rectangle<int> area) const
    {
        const bool isUnderMouse = isMouseOver() && getColumn (getMouseXYRelative().x) == column;
        g.setColour (juce::Colour (isUnderMouse ? formulaColours::accent : 0xff3a486d));
        if (column == owner.sortColumn)
        {
            g.setColour (juce::Colour (formulaColours::accent));
            g.fillRect (area.withTrimmedBottom (1));
            g.setColour (juce::Colours::white);
            const float x = (float) area.getRight() - 15.0f;
            const juce::Line<float> downwards (x, 6.0f, x, (float) getHeight() - 7.0f);
            g.drawArrow (owner.isAscending() ? downwards.reversed() : downwards, 2.0f, 8.0f, 8.0f);
        }
        g.setFont (makeYaHeiFont (16.0f));
        drawText (g, title, area.withTrimmedLeft (10), juce::Justification::centredLeft);
    }
    bool isOnBorder (const juce::MouseEvent& event) const { return std::abs (event.x - owner.nameColumnWidth) <= 3; }

    CInsertFunctionComponent& owner;
    bool isResizing = false;
};

CInsertFunctionComponent::CInsertFunctionComponent() : functions (std::make_unique<Functions> (*this)), header (std::make_unique<Header> (*this))
{
    for (auto* child : std::initializer_list<juce::Component*> { &categoryList, header.get(), &functionList, &helpField, &ok, &cancel })
        addAndMakeVisible (child);
    helpField.showSeveralLines();
    helpField.setReadOnly (true);
    helpField.setFont (makeYaHeiFont (16.0f));
    helpField.setEscapeAndReturnKeysConsumed (false);

    fillCategories();
    functionList.setModel (functions.get());
    functionList.setRowHeight (rowHeight);
    categoryList.setModel (this);
    categoryList.setRowHeight (rowHeight);
    categoryList.selectRow (0);

    searchBox.findMatches = [this] (const juce::String& keyword) { return findMatches (keyword); };
    searchBox.onChosen = [this] (const juce::String& name) { selectFunction (name); };
    searchBox.addToParent (*this);
    ok.onClick = [this] { chooseFunction(); };
    cancel.onClick = [this] { endDialog (*this, dialogCancel); };
    setSize (800, 650);
}

// Sorts the functions of the formula language into their categories. A few are kept from the user.
void CInsertFunctionComponent::fillCategories()
{
    for (const auto& function : getFormulaFunctions())
    {
        if (function.category == FormulaFunction::hiddenCategory || function.name.empty())
            continue;
        const auto name = toText (getFunctionCategoryName (function.category));
        auto category = std::ranges::find (categories, name, &Category::name);
        if (category == categories.end())
            category = categories.insert (category, { name, {} });
        category->functions.push_back (&function);
    }
}

CInsertFunctionComponent::~CInsertFunctionComponent()
{
    categoryList.setModel (nullptr);
    functionList.setModel (nullptr);
}

void CInsertFunctionComponent::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected)
{
    if (row >= getNumRows())
        return;
    if (selected)
        g.fillAll (juce::Colour (formulaColours::marked));
    constexpr int leftMargin = 23;
    drawCellText (g, categories[(size_t) row].name, { leftMargin, 0, width - leftMargin, height });
}

// Lists the functions of the selected category, sorted by name or by the Pinyin initials of their Chinese name.
void CInsertFunctionComponent::listFunctions()
{
    const int selectedCategory = categoryList.getSelectedRow();
    if (selectedCategory < 0)
        return;
    struct Entry { std::string sortKey; const FormulaFunction* function; };
    std::vector<Entry> entries;
    for (const auto* function : categories[(size_t) selectedCategory].functions)
        entries.push_back ({ sortColumn == nameColumn ? std::string (function->name) : toPinyinInitials (function->chineseName, std::string::npos),
                             function });
    if (isAscending())
        std::ranges::stable_sort (entries, std::less(), &Entry::sortKey);
    else
        std::ranges::stable_sort (entries, std::greater(), &Entry::sortKey);

    functions->shown.clear();
    for (const auto& entry : entries)
        functions->shown.push_back (entry.function);
    functionList.updateContent();
    functionList.deselectAllRows();
    functionList.selectRow (0);
    functionList.repaint();
}

void CInsertFunctionComponent::showHelp()
{
    const int row = functionList.getSelectedRow();
    helpField.setText (row >= 0 && row < functions->getNumRows() ? toText (functions->shown[(size_t) row]->help) : juce::String(), false);
}

// Sorts the functions by a column whose title was clicked. Each click on a title turns the order of its column around.
void CInsertFunctionComponent::sortBy (int column)
{
    sortColumn = column;
    auto& isColumnAscending = ascending[(size_t) (column - nameColumn)];
    isColumnAscending = ! isColumnAscending;
    header->repaint();
    listFunctions();
}

void CInsertFunctionComponent::setNameColumnWidth (int width)
{
    nameColumnWidth = juce::jlimit (smallestNameColumn, largestNameColumn, width);
    header->repaint();
    functionList.repaint();
}

juce::String CInsertFunctionComponent::getSelectedFunction() const
{
    const int row = functionList.getSelectedRow();
    return row >= 0 && row < functions->getNumRows() ? toText (functions->shown[(size_t) row]->name) : juce::String();
}

juce::StringArray CInsertFunctionComponent::getCategories() const
{
    juce::StringArray names;
    for (const auto& category : categories)
        names.add (category.name);
    return names;
}

juce::StringArray CInsertFunctionComponent::getShownFunctions() const
{
    juce::StringArray names;
    for (const auto* function : functions->shown)
        names.add (toText (function->name));
    return names;
}

// The functions whose name contains the keyword. Names that begin with the keyword come first, and short names before long ones.
juce::StringArray CInsertFunctionComponent::findMatches (const juce::String& keyword) const
{
    struct Match { juce::String name; int keywordPlace; };
    std::vector<Match> matches;
    for (const auto& category : categories)
        for (const auto* function : category.functions)
        {
            const auto name = toText (function->name);
            if (name.containsIgnoreCase (keyword))
                matches.push_back ({ name, name.indexOfIgnoreCase (keyword) });
        }
    std::ranges::stable_sort (matches, {}, [] (const Match& match) { return std::pair (match.keywordPlace, match.name.length()); });
    juce::StringArray names;
    for (const auto& match : matches)
        names.addIfNotAlreadyThere (match.name);         // two functions are called IF
    return names;
}

void CInsertFunctionComponent::selectFunction (const juce::String& name)
{
    const auto hasName = [&name] (const FormulaFunction* function) { return toText (function->name) == name; };
    const auto hasFunction = [&hasName] (const Category& category) { return std::ranges::any_of (category.functions, hasName); };
    const auto category = std::ranges::find_if (categories, hasFunction);
    if (category == categories.end())
        return;
    categoryList.selectRow ((int) (category - categories.begin()));
    functionList.selectRow (getShownFunctions().indexOf (name));
    functionList.grabKeyboardFocus();
}

void CInsertFunctionComponent::chooseFunction()
{
    if (getSelectedFunction().isNotEmpty())
        endDialog (*this, dialogOk);
}

// Places the parts of the dialog in which the user chooses a function for his formula: the categories at the left, the
// functions of a category at the right, and below these a help text.
void CInsertFunctionComponent::resized()
{
    constexpr int searchBoxWidth = 195, largestTableHeight = 410, smallestHelpHeight = 100, frameWidth = 1;
    auto area = getLocalBounds().reduced (20, 0).withTrimmedTop (30);

    // The buttons are at the bottom right, and the search box at the top right.
    auto buttons = area.removeFromBottom (50).withTrimmedTop (10).withHeight (30);
    cancel.setBounds (buttons.removeFromRight (100));
    ok.setBounds (buttons.withTrimmedRight (10).removeFromRight (100));
    searchBox.setBounds (area.getRight() - searchBoxWidth, 3, searchBoxWidth, 24);

    // The categories take 200 pixels at the left. The outermost pixel on each side is for their frame.
    categoryList.setBounds (area.removeFromLeft (200).reduced (frameWidth));

    // The rest begins on the last of these 200 pixels. So the categories and their neighbours at the right share one
    // line of their frames, instead of showing two lines side by side.
    area.setLeft (area.getX() - frameWidth);

    // The help text is at the bottom.
    helpField.setBounds (area.removeFromBottom (std::max (smallestHelpHeight, area.getHeight() - largestTableHeight)));

    // The functions stand below their header, and have a frame around both.
    auto table = area.reduced (frameWidth);
    header->setBounds (table.removeFromTop (headerHeight));
    functionList.setBounds (table);
}

void CInsertFunctionComponent::paint (juce::Graphics& g)
{
    FormulaPanel::paint (g);
    drawFrame (g, categoryList.getBounds().expanded (1));
    drawFrame (g, functionList.getBounds().withTop (header->getY()).expanded (1));
}

juce::String askFunction()
{
    CInsertFunctionComponent content;
    return runComponentInDialog (content, "插入函数"_s, { 800, 680 }) == dialogOk ? content.getSelectedFunction() : juce::String();
}
