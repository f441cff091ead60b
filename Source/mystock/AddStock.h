// 添加股票: adds securities to a watch list, or removes them. They come from a search, today's searches or a file.
#pragma once

#include "mystock/CodeList.h"
#include "mystock/StockImport.h"
#include "platform/file_dialog/FileDialog.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"
#include "widgets/TextEditors.h"

class CodeListComponent : public juce::Component, private juce::TextEditor::Listener, private juce::KeyListener, private juce::Timer
{
public:
    enum class State { explanation, history, search, choosingFile, readingFile, imported };

    explicit CodeListComponent (const GroupName& group);
    ~CodeListComponent() override;

    void search (const juce::String& text);              // empty: what was added today
    void startImport (const juce::File& file);
    State getState() const { return state; }
    const CCodeList& getList() const { return list; }

    void paint (juce::Graphics&) override;
    void resized() override;
    void parentHierarchyChanged() override;
    bool keyPressed (const juce::KeyPress& key) override;
    void mouseDown (const juce::MouseEvent& event) override;

private:
    void setState (State newState);
    void chooseFile();
    void showImport (StockImport::Result result, const std::vector<v1::ObjInfo>& found);
    void updateButtonText();
    juce::Rectangle<int> getFrame() const;
    void placeSearchRow (juce::Rectangle<int> row);

    void textEditorTextChanged (juce::TextEditor&) override { searchNewText(); }
    void searchNewText();
    bool passToList (const juce::KeyPress& key);
    bool keyPressed (const juce::KeyPress& key, juce::Component*) override { return passToList (key); }  // typed into the search field
    void timerCallback() override;

    State state = State::explanation;
    juce::String searchedText;
    CCodeList list;
    CCustomTextEditor editor;
    juce::ImageComponent searchIcon;
    juce::ImageButton clearButton, importButton, backButton;
    CHvButton uploadButton;
    DoubleClickCountsOnce<CHvButton> toggleAllButton;
    double progress = 0.0;
    juce::ProgressBar progressBar { progress };
    bool buttonAddsAll = true;                           // else it takes all out
    std::unique_ptr<platform::FileDialog> fileDialog;
};
