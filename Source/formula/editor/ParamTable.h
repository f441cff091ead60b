// The table of a formula's parameters: as many rows as a formula can have, filled from the top.
#pragma once

#include "formula/editor/FormulaWidgets.h"

struct ParamRow
{
    juce::String name {};
    double defaultValue = 0, minValue = 0, maxValue = 0, step = 0;               // step: of trading systems
};

class CParamComponent final : public juce::Component
{
public:
    static constexpr int numRows = 16;

    explicit CParamComponent (int formulaType);
    ~CParamComponent() override;

    void setRows (const std::vector<ParamRow>& rows);    // without telling anybody
    bool readRows (std::vector<ParamRow>& rows) const;   // the complete ones; false: something stands behind them
    bool isEditing() const;

    std::function<void()> onEdited;                      // by the user

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    class CParamTextEditor;

    juce::Rectangle<int> getCell (int row, int column) const;                    // row -1: the header
    CParamTextEditor& getEditor (int row, int column) const { return *cells[(size_t) (row * (numColumns - 1) + column - 1)]; }
    void markRow();

    const int numColumns;
    std::vector<std::unique_ptr<CParamTextEditor>> cells;
};
