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

    explicit CParamComponent (int formulaType);
    ~CParamComponent() override;

    void setRows (const std::vector<ParamRow>& rows);    // without telling anybody
    void mergeWithSource (const std::vector<ParamRow>& formerSource, const std::vector<ParamRow>& source);
    bool readRows (std::vector<ParamRow>& rows) const;   // the complete ones; false: something stands below them
    bool isEditing() const;

    std::function<void()> onEdited;                      // by the user

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    class CParamTextEditor;
    using Texts = juce::StringArray;                     // of a row's cells, the name first

    juce::Rectangle<int> getCell (int row, int column) const;                    // row -1: the header
    CParamTextEditor& getEditor (int row, int column) const { return *cells[(size_t) (row * (numColumns - 1) + column - 1)]; }
    Texts toTexts (const ParamRow& row) const;
    std::vector<Texts> getTypedRows() const;
    void setTexts (const std::vector<Texts>& rows);
    void markRow();

    const int numColumns;
    std::vector<std::unique_ptr<CParamTextEditor>> cells;
};
