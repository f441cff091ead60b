#include "widgets/MessagePanels.h"

#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr uint32_t darkText = 0xff333333, grey = 0xff999999;

// On the narrow buttons two characters stand apart: 确 定.
juce::String spread (const juce::String& text) { return text.length() == 2 ? text.substring (0, 1) + " " + text.substring (1) : text; }

// A text that is too wide for its line goes on below.
void drawMessage (juce::Graphics& g, const juce::Font& font, const juce::String& text, juce::Rectangle<int> area)
{
    g.setColour (juce::Colour (darkText));
    g.setFont (font);
    drawLines (g, wrapText (font, text, (float) area.getWidth()), area, juce::Justification::centred);
}

juce::Image loadLargeIcon (MessageIcon icon)
{
    switch (icon)
    {
        case MessageIcon::success: return loadImageFile ("popup_icon_ok");
        case MessageIcon::fail:    return loadImageFile ("popup_icon_warning_red");
        case MessageIcon::warning: return loadImageFile ("popup_icon_warning");
        case MessageIcon::none:    break;
    }
    return {};
}
}

//======================================================================================================================
CBaseMessageComponent::CBaseMessageComponent (PanelButtons buttons, bool newCentreSingleOk)
    : ok ("确 定"_s), cancel ("取 消"_s), centreSingleOk (newCentreSingleOk)
{
    cancel.styleAsCancel (0.2f);
    for (auto* button : { &ok, &cancel })
    {
        button->setFont (makeYaHeiFont (18.0f));
        button->setMouseCursor (juce::MouseCursor::PointingHandCursor);
        addChildComponent (button);
    }
    ok.onClick = [this] { endDialog (*this, dialogOk); };
    cancel.onClick = [this] { endDialog (*this, dialogCancel); };
    ok.setVisible (buttons != PanelButtons::none);
    cancel.setVisible (buttons == PanelButtons::okAndCancel);
    setSize (360, 200);
}

void CBaseMessageComponent::paint (juce::Graphics& g) { g.fillAll (juce::Colours::white); }

void CBaseMessageComponent::resized()
{
    constexpr int width = 70, height = 30;
    const int right = getWidth() - 80, y = getHeight() - 40;
    cancel.setBounds (right, y, width, height);
    ok.setBounds (cancel.isVisible() ? right - 80 : centreSingleOk ? (getWidth() - width) / 2 : right, y, width, height);
}

//======================================================================================================================
CInputComponent::CInputComponent (const juce::String& promptText, const juce::String& hintText)
    : CBaseMessageComponent (PanelButtons::okAndCancel)
{
    editor.setFont (makeYaHeiFont (18.0f));
    editor.setTextToShowWhenEmpty ("请输入新组名称"_s, juce::Colour (grey));
    editor.showsHintWhileFocused = true;
    editor.setIndents (10, 0);
    editor.setInputRestrictions (12);
    editor.setEscapeAndReturnKeysConsumed (false);       // Escape closes the dialog
    editor.onReturnKey = [this] { ok.triggerClick(); };
    addAndMakeVisible (editor);

    for (auto [label, text] : { std::pair (&prompt, promptText), std::pair (&hint, hintText) })
    {
        label->setText (text, juce::dontSendNotification);
        label->setFont (makeYaHeiFont (18.0f));
        label->setBorderSize ({});
        label->setColour (juce::Label::textColourId, juce::Colour (grey));
        addChildComponent (label);
        label->setVisible (text.isNotEmpty());
    }
    setSize (360, 186);
}

juce::String CInputComponent::getText() const { return editor.getText(); }
void CInputComponent::setText (const juce::String& text) { editor.setText (text, juce::dontSendNotification); }
void CInputComponent::setLabelColour (juce::Colour colour) { prompt.setColour (juce::Label::textColourId, colour); }

void CInputComponent::resized()
{
    constexpr int margin = 20, buttonWidth = 80, buttonHeight = 30, labelHeight = 18;
    const int width = getWidth() - 2 * margin;
    int y = (int) (0.3f * (float) getHeight());
    if (prompt.isVisible())
    {
        prompt.setBounds (margin, 26, getWidth() - margin, labelHeight);
        y = prompt.getBottom() + 13;
    }
    editor.setBounds (margin, y, width, 40);
    hint.setBounds (margin, editor.getBottom() + 11, getWidth() - margin, labelHeight);
    ok.setBounds (getWidth() - margin - buttonWidth, getHeight() - margin - buttonHeight, buttonWidth, buttonHeight);
    cancel.setBounds (ok.getBounds().translated (-buttonWidth - 30, 0));
}

//======================================================================================================================
CQZMessageBox::CQZMessageBox (const juce::String& newMessage, PanelButtons buttons) : CBaseMessageComponent (buttons), message (newMessage)
{
    cancel.styleAsCancel();
    ok.setFont (makeYaHeiFont (16.0f));
    cancel.setFont (makeYaHeiFont (16.0f));
    CQZMessageBox::resized();
}

void CQZMessageBox::resized()
{
    const int right = getWidth() - 80, y = getHeight() - 35;
    cancel.setBounds (right, y, 70, 30);
    ok.setBounds (cancel.isVisible() ? 200 : right, y, 70, 30);
}

void CQZMessageBox::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawMessage (g, makeYaHeiFont (19.0f), message, getLocalBounds().withTrimmedBottom (40).reduced (20, 4));
    g.setColour (juce::Colour (0xffcfcece));
    g.fillRect (0, getHeight() - 40, getWidth(), 1);
}

CclearMessageBox::CclearMessageBox (const juce::String& newMessage) : CQZMessageBox (newMessage, PanelButtons::okAndCancel)
{
    setOkText ("是"_s);
    setCancelText ("否"_s);
    CclearMessageBox::resized();
}

void CclearMessageBox::resized()
{
    ok.setBounds (cancel.isVisible() ? 52 : 235, 140, 70, 30);
    cancel.setBounds (getWidth() - 80, 140, 70, 30);
}

void CclearMessageBox::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawMessage (g, makeYaHeiFont (18.0f), message, getLocalBounds().withTrimmedBottom (50).reduced (20, 4));
}

//======================================================================================================================
CMessageComponent::CMessageComponent (const MessageText& newText)
    : CBaseMessageComponent (newText.cancelText.isEmpty() ? PanelButtons::ok : PanelButtons::okAndCancel, newText.centreSingleOk), text (newText)
{
    static constexpr struct { const char* picture; uint32_t colour; } icons[] = {
        { "", darkText }, { "success", 0xff01d56a }, { "fail", 0xffff2d4b }, { "warn", 0xffff2d4b }
    };
    const auto& choice = icons[(size_t) text.icon];
    if (text.icon != MessageIcon::none)
        icon = loadImageFile (choice.picture);
    headingColour = text.textColour.isTransparent() ? juce::Colour (choice.colour) : text.textColour;
    if (text.heading.isNotEmpty() && getTextWidth (makeYaHeiFont (text.textHeight), text.heading) + icon.getWidth() + 30 > getWidth())
    {
        text.message = text.message.isEmpty() ? text.heading : text.heading + "\n" + text.message;
        text.heading = {};
    }
    setOkText (spread (text.okText));
    setCancelText (spread (text.cancelText));
}

void CMessageComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);

    const bool hasHeading = text.heading.isNotEmpty();
    const int headingHeight = (int) text.textHeight;
    const auto headingFont = makeYaHeiFont ((float) headingHeight);
    const int headingWidth = hasHeading ? getTextWidth (headingFont, text.heading) : 0;
    const int y = getHeight() / (text.message.isNotEmpty() ? 5 : 3);
    int x = (getWidth() - icon.getWidth() - headingWidth) / 2;

    if (icon.isValid())
    {
        g.drawImageAt (icon, x, y);
        x += icon.getWidth() + 10;
    }
    if (hasHeading)
    {
        g.setColour (headingColour);
        g.setFont (headingFont);
        drawText (g, text.heading, x, y, getWidth() - x, icon.isValid() ? icon.getHeight() : headingHeight, juce::Justification::centredLeft);
    }
    if (text.message.isNotEmpty())
    {
        const int top = icon.isValid() ? y + 10 + icon.getHeight()
                        : hasHeading   ? y + 10 + headingHeight
                                       : getHeight() / 3;
        const auto font = makeYaHeiFont (18.0f);
        const auto lines = wrapText (font, text.message, (float) getWidth() - 40.0f);
        constexpr int boxHeight = 60;                    // three lines, which must end above the buttons
        const int boxTop = lines.size() > 2 ? std::min (top, ok.getY() - boxHeight) : top;
        g.setColour (juce::Colours::black);
        g.setFont (font);
        drawLines (g, lines, { 20, boxTop, getWidth() - 40, boxHeight }, juce::Justification::centredTop);
    }
}

//======================================================================================================================
CMessageComponentEx::CMessageComponentEx (const MessageText& newText) : CMessageComponent (newText)
{
    remark.setFont (makeYaHeiFont (15.0f));
    remark.setColour (juce::Label::textColourId, juce::Colour (grey));
    addAndMakeVisible (remark);
    CMessageComponentEx::resized();
}

void CMessageComponentEx::resized()
{
    CMessageComponent::resized();
    remark.setBounds (30, getHeight() - 35, std::max (0, ok.getX() - 40), 20);
}

void CMessageComponentEx::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    const auto font = makeYaHeiFont (22.0f);
    const auto area = getLocalBounds().withTrimmedTop (30).withTrimmedBottom (40).reduced (30, 0);
    g.setColour (juce::Colours::black);
    g.setFont (font);
    drawLines (g, wrapText (font, text.heading, (float) area.getWidth()), area, juce::Justification::topLeft);
}

//======================================================================================================================
MsgComponent::MsgComponent (const MessageText& text) : ok (text.okText), cancel (text.cancelText), icon (loadLargeIcon (text.icon))
{
    ok.setColour (skin::button::fill, juce::Colour (0xff2289e7));
    cancel.setColour (skin::button::fill, juce::Colour (grey));
    cancel.setColour (skin::button::fillOver, juce::Colour (0xff898989));
    cancel.setColour (skin::button::fillOn, juce::Colour (0xff898989));
    ok.onClick = [this] { endDialog (*this, dialogOk); };
    cancel.onClick = [this] { endDialog (*this, dialogCancel); };
    for (auto* button : { &ok, &cancel })
    {
        addChildComponent (button);
        button->setVisible (button->getButtonText().isNotEmpty());
    }

    label.setFont (makeYaHeiFont (16.0f));
    label.setJustificationType (juce::Justification::centred);
    label.setColour (juce::Label::textColourId, juce::Colour (darkText));
    addAndMakeVisible (label);

    setSize (500, 360);
    showText (text.message);
    MsgComponent::resized();
    setWantsKeyboardFocus (true);
}

void MsgComponent::showText (const juce::String& text)
{
    label.setText (wrapText (label.getFont(), text, (float) getWidth() - 40.0f).joinIntoString ("\n"), juce::dontSendNotification);
}

bool MsgComponent::keyPressed (const juce::KeyPress& key)
{
    if (! key.isKeyCode (juce::KeyPress::returnKey))
        return false;
    ok.triggerClick();
    return true;
}

void MsgComponent::resized()
{
    const int y = getHeight() - 76, height = 36;
    if (cancel.isVisible())
    {
        const int margin = (getWidth() - 420) / 2;
        cancel.setBounds (margin, y, 200, height);
        ok.setBounds (getWidth() - margin - 200, y, 200, height);
    }
    else
        ok.setBounds ((getWidth() - 260) / 2, y, 260, height);
    label.setBounds (0, getHeight() / 2 + 10, getWidth(), 25 * juce::StringArray::fromLines (label.getText()).size());
}

void MsgComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    if (icon.isValid())
        g.drawImageWithin (icon, (getWidth() - icon.getWidth()) / 2, 60, 80, 80, juce::RectanglePlacement::centred);
}

//======================================================================================================================
CResizableMsgComponent::CResizableMsgComponent (const MessageText& text) : MsgComponent (text)
{
    icon = loadLargeIcon (MessageIcon::warning);
    label.setFont (makeYaHeiFont (text.textHeight));
    if (! text.textColour.isTransparent())
        label.setColour (juce::Label::textColourId, text.textColour);
    setSize (358, 204);
    showText (text.message);
    CResizableMsgComponent::resized();
}

void CResizableMsgComponent::resized()
{
    const int y = getHeight() - 50, textHeight = (int) (label.getFont().getHeight() * 1.2f) * juce::StringArray::fromLines (label.getText()).size();
    ok.setBounds (cancel.isVisible() ? getWidth() - 130 : (getWidth() - 80) / 2, y, 80, 30);
    cancel.setBounds (50, y, 80, 30);
    label.setBounds (0, y - textHeight - 12, getWidth(), textHeight);
}

void CResizableMsgComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    if (icon.isValid())
        g.drawImageAt (icon, (getWidth() - icon.getWidth()) / 2, 20);
}

//======================================================================================================================
PromptComp::PromptComp (const juce::String& newText) : text (newText), icon (loadLargeIcon (MessageIcon::warning))
{
    setWantsKeyboardFocus (true);
    setSize (420, 260);
}

bool PromptComp::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::returnKey)
        return false;
    endDialog (*this, dialogOk);
    return true;
}

void PromptComp::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    if (icon.isValid())
        g.drawImageAt (icon, getWidth() / 2 - icon.getWidth() / 2, (int) (0.4f * (float) getHeight()) - icon.getHeight() / 2);

    const auto font = makeYaHeiFont (16.0f);
    drawMessage (g, font, text, juce::Rectangle<int> (getWidth() - 40, 70).withCentre ({ getWidth() / 2, (int) (0.72f * (float) getHeight()) }));
}
