// Key figures of the company's latest report, in two columns.
#pragma once

#include "stock/StockPanel.h"

struct FinancialFigure { juce::String label, value; };

std::vector<FinancialFigure> getFinancialFigures (const v1::Financial& record);      // "一" for what isn't published

class FinancialView : public StockPanel, private juce::ListBoxModel
{
public:
    explicit FinancialView (const PanelContext& context);

    void reloadData() override;
    void lookAndFeelChanged() override { repaint(); }
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void showSecurity() override;
    int getNumRows() override { return static_cast<int> (figures.size()) + 2; }            // two rows below the figures are empty
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override;

    std::vector<FinancialFigure> figures;
    juce::ListBox list;
};
