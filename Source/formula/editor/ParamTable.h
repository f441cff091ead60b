// The table of a formula's parameters: as many rows as a formula can have, filled from the top.
#pragma once

#include "formula/editor/FormulaWidgets.h"

struct ParamRow
{
    juce::String name {};
    double defaultValue = 0, minValue = 0, maxValue = 0, step = 0;               // step: of trading systems

    bool operator== (const ParamRow&) const = default;
};
std::vector<ParamRow> toRows (const std::vector<FormulaParam>& params);

class CParamComponent final : public juce::Component
{
public:
    static constexpr int numRows = 16;
    const bool hasStepColumn;                            // for trading formulas: tests vary a parameter by its step

    explicit CParamComponent (int formulaType);
    ~CParamComponent() override;

    void setRows (const std::vector<ParamRow>& params);  // without telling anybody
    void updateFromSource (const std::vector<ParamRow>& oldSourceParams, const std::vector<ParamRow>& newSourceParams);
    bool readRows (std::vector<ParamRow>& params) const; // the complete ones; false: something stands below them
    bool isEditing() const;

    std::function<void()> onEdited = [] {};              // by the user

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    class CParamTextEditor;
    using Row = std::vector<std::unique_ptr<CParamTextEditor>>;                  // its cells, the name first
    using Texts = juce::StringArray;                     // of a row's cells

    int getColumnLeft (int column) const;
    juce::Rectangle<int> getCellArea (int row, int column) const;
    Texts toTexts (const ParamRow& param) const;
    std::optional<ParamRow> readRow (const Row& row) const;
    static bool isEmpty (const Row& row);
    std::vector<Texts> getTypedRows() const;
    void setTexts (const std::vector<Texts>& texts);
    void updateRowColours();

    const int numColumns;
    std::array<Row, numRows> cells;
};
