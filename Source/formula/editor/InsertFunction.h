// 插入函数: the functions of the language by category, with their help.
#pragma once

#include <array>

#include "formula/editor/SearchBox.h"

struct FormulaFunction;

class CInsertFunctionComponent final : public FormulaPanel, private juce::ListBoxModel
{
public:
    CInsertFunctionComponent();
    ~CInsertFunctionComponent() override;

    juce::StringArray findMatches (const juce::String& keyword) const;           // names that begin with the keyword come first
    void selectFunction (const juce::String& name);
    void sortBy (int column);                            // nameColumn or aliasColumn, each time the other way round than before
    juce::String getSelectedFunction() const;
    juce::StringArray getCategories() const;
    juce::StringArray getShownFunctions() const;

    static constexpr int nameColumn = 1, aliasColumn = 2;

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    static constexpr int smallestNameColumn = 150, largestNameColumn = 250;      // widths

    class Header;
    class Functions;
    struct Category { juce::String name; std::vector<const FormulaFunction*> functions; };

    int getNumRows() override { return (int) categories.size(); }
    void paintListBoxItem (int row, juce::Graphics&, int width, int height, bool selected) override;
    void selectedRowsChanged (int) override { listFunctions(); }
    void setNameColumnWidth (int width);
    bool isAscending() const { return ascending[(size_t) (sortColumn - nameColumn)]; }
    void fillCategories();
    void listFunctions();
    void showHelp();
    void chooseFunction();

    std::vector<Category> categories;
    juce::ListBox categoryList;
    std::unique_ptr<Functions> functions;
    std::unique_ptr<Header> header;
    juce::ListBox functionList;
    CCustomTextEditor helpField;
    CLookComponent searchBox;
    CFormulaDrawButton ok { "确 认"_s, CFormulaDrawButton::confirm, 100 }, cancel { "取 消"_s, CFormulaDrawButton::dismiss, 100 };
    int sortColumn = nameColumn, nameColumnWidth = smallestNameColumn;
    std::array<bool, 2> ascending { true, false };       // each column has its own direction
};

juce::String askFunction();                              // runs the dialog. Empty: none was chosen
