// Head and note of the formula manager.
#pragma once

#include "formula/editor/FormulaWidgets.h"

enum ManagerTab { allFormulas, commonFormulas };         // 全部 and 常用

class CHeadLabel final : public juce::Component
{
public:
    CHeadLabel() { setRepaintsOnMouseActivity (true); }

    int getTab() const { return tab; }
    void setTab (int newTab);
    std::function<void()> onTabChanged;

    void paint (juce::Graphics&) override;
    void mouseMove (const juce::MouseEvent&) override { repaint(); }
    void mouseUp (const juce::MouseEvent&) override;

private:
    int findTab (int x) const;

    int tab = allFormulas;
};

// 用法注释 of the marked formula. Slides in from the right.
class NoteComponent final : public juce::Component
{
public:
    NoteComponent();

    void setNote (const juce::String& text) { note.setText (text, false); }
    void setInView (bool shouldBeInView);                // slides within its parent
    bool isInView() const { return inView; }
    int getNoteWidth() const;

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    CCustomTextEditor note;
    bool inView = false;
};
