// 代码批量操作: ticks many codes of a list and removes them from their group or puts them into another.
#pragma once

#include "shell/framework/WatchLists.h"
#include "widgets/Buttons.h"

class BatchOperationPanel : public juce::Component, private juce::ListBoxModel
{
public:
    BatchOperationPanel();
    ~BatchOperationPanel() override;

    void setStocks (const juce::StringArray& codes, const juce::StringArray& selected, const GroupName& group);
    void showPanel (bool canRemove);

    juce::String getTitle() const;                       // "代码批量操作[3/25]"

    void paint (juce::Graphics&) override;
    void resized() override;

    JUCE_DECLARE_SINGLETON (BatchOperationPanel, true)

private:
    struct Row { juce::String code, name; bool ticked = false; };

    int  getNumRows() override { return (int) rows.size(); }
    void paintListBoxItem (int row, juce::Graphics&, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent&) override;

    juce::StringArray getTickedCodes() const;
    void setTicks (const std::function<bool (int row)>& isTicked);
    void tickVisibleRows();
    void removeTicked();
    void addTicked();
    void refreshTitleAndList();

    std::vector<Row> rows;
    int clickedRow = -1;
    GroupName group;
    juce::ListBox list;
    std::vector<std::unique_ptr<CHvButton>> buttons;
};
