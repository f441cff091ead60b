// Which row of a list is under the mouse. It is repainted when that changes, since it gets a line of its own.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class RowHover final : private juce::MouseListener
{
public:
    explicit RowHover (juce::ListBox& itsList) : list (itsList) { list.addMouseListener (this, true); }
    ~RowHover() override { list.removeMouseListener (this); }

    int getRow() const { return row; }                   // -1: none

    std::function<void (juce::Point<int> position)> onMove;                      // in the list

private:
    // The mouse has moved over the list or one of its parts. Above the rows there may be a header, which has no row.
    void mouseMove (const juce::MouseEvent& event) override
    {
        const auto position = event.getEventRelativeTo (&list).getPosition();
        const bool isInHeader = position.y < list.getViewport()->getY();
        setRow (isInHeader ? -1 : list.getRowContainingPosition (position.x, position.y));
        if (onMove)
            onMove (position);
    }
    void mouseEnter (const juce::MouseEvent& event) override { mouseMove (event); }
    void mouseExit (const juce::MouseEvent&) override
    {
        if (! list.isMouseOver (true))
            setRow (-1);
    }
    void setRow (int newRow)
    {
        if (newRow == row)
            return;
        for (const int changed : { row, newRow })
            if (changed >= 0)
                list.repaintRow (changed);
        row = newRow;
    }

    juce::ListBox& list;
    int row = -1;

    JUCE_DECLARE_NON_COPYABLE (RowHover)
};
