// The main window: the frame without a title bar, its tray icon, and how it moves and closes.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

#include "MainComponent.h"

// The icon in the desktop's tray, with the menu to leave the program.
class TaskbarComponent final : public juce::SystemTrayIconComponent, private juce::Timer
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onTrayMenuItem (int id) = 0;
        virtual void onTrayDoubleClick() = 0;
    };
    enum MenuItem { exitItem = 2 };

    explicit TaskbarComponent (Listener& listener);

    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;

private:
    void timerCallback() override;

    Listener& listener;
};

class MainWindow final : public juce::DocumentWindow, private TaskbarComponent::Listener
{
public:
    static constexpr int smallestWidth = 1280, smallestHeight = 768;

    explicit MainWindow (const juce::String& title);
    ~MainWindow() override;

    MainContentComponent& getContent() { return *content; }

    bool keyPressed (const juce::KeyPress& key) override;
    void resized() override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;
    void minimisationStateChanged (bool isNowMinimised) override;
    void closeButtonPressed() override;

private:
    void onTrayMenuItem (int id) override;
    void onTrayDoubleClick() override { toFront (true); }
    bool isOnMenuBar (const juce::MouseEvent& event) const;

    juce::ComponentBoundsConstrainer limits;
    juce::ComponentDragger dragger;
    struct InvisibleBorder final : juce::ResizableBorderComponent
    {
        using ResizableBorderComponent::ResizableBorderComponent;
        void paint (juce::Graphics&) override {}
    };
    InvisibleBorder border { this, &limits };            // above the content, which fills the window
    std::unique_ptr<MainContentComponent> content;
    std::unique_ptr<TaskbarComponent> trayIcon;
};
