// A table of 5,000 invented securities whose prices keep moving: for looking at the table and for measuring it.
#pragma once

#include <random>

#include "widgets/Table.h"

class SampleTable : public juce::Component, private CTableView::Listener
{
public:
    static constexpr int numSecurities = 5000;

    SampleTable();

    void updateVisibleRows();                            // new prices in each row on screen
    CTableController& getTable() { return table; }

    void resized() override;

private:
    struct Security { juce::String code, name; double price, previousClose, volume; };

    Security inventSecurity (const juce::String& code);
    void visibleRangeChanged (int first, int end) override;
    void sortOrderChanged (int columnId, bool descending) override;
    void rowMoved (int from, int to) override;
    void fillRow (int row);

    std::vector<Security> securities;
    std::mt19937 random { 1 };
    juce::Range<int> visibleRows;
    CTableController table { this };
};
