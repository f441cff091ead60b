// The contents of the message boxes. They stand on white in both skins and end the dialog around them with a DialogResult.
#pragma once

#include "widgets/Dialogs.h"

// One line of text over a separator.
class CQZMessageBox : public CBaseMessageComponent
{
public:
    explicit CQZMessageBox (const juce::String& message, PanelButtons buttons = PanelButtons::ok);

    void paint (juce::Graphics&) override;
    void resized() override;

protected:
    juce::String message;
};

class CclearMessageBox : public CQZMessageBox            // 是 and 否
{
public:
    explicit CclearMessageBox (const juce::String& message);

    void paint (juce::Graphics&) override;
    void resized() override;
};

// Icon and heading in one row, up to three lines below.
class CMessageComponent : public CBaseMessageComponent
{
public:
    explicit CMessageComponent (const MessageText& text);

    void paint (juce::Graphics&) override;

protected:
    MessageText text;

private:
    void paintIconAndHeading (juce::Graphics&, int y, int height);
    void paintMessage (juce::Graphics&, int usualY);

    juce::Image icon;
    juce::Colour headingColour;
};

// The heading as a text of several lines, with a small label for the owner's remarks.
class CMessageComponentEx : public CMessageComponent
{
public:
    explicit CMessageComponentEx (const MessageText& text);

    juce::Label remark;

    void paint (juce::Graphics&) override;
    void resized() override;
};

// A large icon, one line, and one or two wide buttons.
class MsgComponent : public juce::Component
{
public:
    explicit MsgComponent (const MessageText& text);

    bool keyPressed (const juce::KeyPress&) override;
    void paint (juce::Graphics&) override;
    void resized() override;

protected:
    void showText (const juce::String& text);            // in as many lines as it needs
    void paintIcon (juce::Graphics&, int y) const;

    CHvButton ok, cancel;
    juce::Label label;
    juce::Image icon;
};

class CResizableMsgComponent : public MsgComponent       // compact, with a text size and colour of its own
{
public:
    explicit CResizableMsgComponent (const MessageText& text);

    void paint (juce::Graphics&) override;
    void resized() override;
};

// A warning mark over a text.
class PromptComp : public juce::Component
{
public:
    explicit PromptComp (const juce::String& text);

    bool keyPressed (const juce::KeyPress&) override;    // Return: the user has read it
    void paint (juce::Graphics&) override;

private:
    juce::String text;
    juce::Image icon;
};
