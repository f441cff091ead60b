// Securities with an action each: 添加 puts one into a watch-list group, 删除 takes it out.
#pragma once

#include <dvex/lookups.h>

#include "shell/framework/WatchLists.h"

class CCodeList : public juce::Component, private juce::ListBoxModel
{
public:
    explicit CCodeList (const GroupName& group);

    void setResults (const std::vector<v1::ObjInfo>& newResults);
    int  getNumResults() const { return (int) results.size(); }
    bool isInGroup (int row) const;
    void toggle (int row);                               // with a message when it can't be added
    bool addAll();                                       // one change with what fits; true: all were added
    bool removeAll();

    std::function<void()> onToggled;                     // the user added or removed one

    bool keyPressed (const juce::KeyPress&) override;
    void resized() override;

private:
    void reportIfFailed (WatchListResult result);
    int  getNumRows() override { return getNumResults(); }
    void paintListBoxItem (int row, juce::Graphics&, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent&) override;
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent&) override;
    void returnKeyPressed (int row) override { toggle (row); }
    juce::MouseCursor getMouseCursorForRow (int) override { return juce::MouseCursor::PointingHandCursor; }

    const GroupName group;
    std::vector<v1::ObjInfo> results;
    juce::ListBox list;
    CallbackHandle changes;
};
