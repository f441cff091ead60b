#include "widgets/MessagePanels.h"

#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr uint32_t darkText = 0xff333333, grey = 0xff999999, lineColour = 0xffcfcece;

// On the narrow buttons two characters stand apart: 确 定.
juce::String putSpaceBetweenTwoCharacters (const juce::String& text)
{
    return text.length() == 2 ? text.substring (0, 1) + " " + text.substring (1) : text;
}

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

juce::Image loadSmallIcon (MessageIcon icon)
{
    if (icon == MessageIcon::none)
        return {};
    if (icon == MessageIcon::success)
        return loadImageFile ("success");
    return loadImageFile (icon == MessageIcon::fail ? "fail" : "warn");
}

bool hasOwnColour (const MessageText& text) { return ! text.textColour.isTransparent(); }
juce::Colour getHeadingColour (const MessageText& text)
{
    constexpr uint32_t green = 0xff01d56a, red = 0xffff2d4b;
    if (hasOwnColour (text))
        return text.textColour;
    if (text.icon == MessageIcon::none)
        return juce::Colour (darkText);
    return juce::Colour (text.icon == MessageIcon::success ? green : red);
}

void moveHeadingIntoMessage (MessageText& text)
{
    juce::StringArray lines { text.heading, text.message };
    lines.removeEmptyStrings (false);
    text.message = lines.joinIntoString ("\n");
    text.heading.clear();
}
}

CBaseMessageComponent::CBaseMessageComponent (PanelButtons buttons, bool newCentreSingleOk)
    : ok ("确 定"_s), cancel ("取 消"_s), centreSingleOk (newCentreSingleOk)
{
    constexpr float darkerUnderMouse = 0.2f;
    cancel.styleAsCancel (darkerUnderMouse);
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

// The buttons stand at the bottom right. With centreSingleOk, an OK button without a cancel button stands in the middle.
void CBaseMessageComponent::resized()
{
    constexpr int width = 70, height = 30, gap = 10;
    const int rightPlace = getWidth() - gap - width, y = getHeight() - gap - height;
    cancel.setBounds (rightPlace, y, width, height);
    if (cancel.isVisible())
        ok.setBounds (rightPlace - gap - width, y, width, height);
    else
        ok.setBounds (centreSingleOk ? (getWidth() - width) / 2 : rightPlace, y, width, height);
}

CInputComponent::CInputComponent (const juce::String& promptText, const juce::String& hintText)
    : CBaseMessageComponent (PanelButtons::okAndCancel)
{
    editor.setFont (makeYaHeiFont (18.0f));
    editor.setTextToShowWhenEmpty ("请输入新组名称"_s, juce::Colour (grey));
    editor.showsHintWhileFocused = true;
    editor.setIndents (10, 0);
    constexpr int mostCharacters = 12;
    editor.setInputRestrictions (mostCharacters);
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
    constexpr int margin = 20, promptY = 26, labelHeight = 18, editorHeight = 40, gapAboveEditor = 13, gapBelowEditor = 11;
    constexpr int buttonWidth = 80, buttonHeight = 30, gapBetweenButtons = 30;
    prompt.setBounds (margin, promptY, getWidth() - margin, labelHeight);
    const int editorY = prompt.isVisible() ? prompt.getBottom() + gapAboveEditor : (int) (0.3f * (float) getHeight());
    editor.setBounds (margin, editorY, getWidth() - 2 * margin, editorHeight);
    hint.setBounds (margin, editor.getBottom() + gapBelowEditor, getWidth() - margin, labelHeight);
    ok.setBounds (getWidth() - margin - buttonWidth, getHeight() - margin - buttonHeight, buttonWidth, buttonHeight);
    cancel.setBounds (ok.getBounds().translated (-buttonWidth - gapBetweenButtons, 0));
}

CQZMessageBox::CQZMessageBox (const juce::String& newMessage, PanelButtons buttons) : CBaseMessageComponent (buttons), message (newMessage)
{
    cancel.styleAsCancel();
    ok.setFont (makeYaHeiFont (16.0f));
    cancel.setFont (makeYaHeiFont (16.0f));
    resized();
}

void CQZMessageBox::resized()
{
    constexpr int width = 70, height = 30, okXBesideCancel = 200;
    const int rightX = getWidth() - 80, y = getHeight() - 35;
    cancel.setBounds (rightX, y, width, height);
    ok.setBounds (cancel.isVisible() ? okXBesideCancel : rightX, y, width, height);
}

void CQZMessageBox::paint (juce::Graphics& g)
{
    constexpr int buttonRowHeight = 40;
    auto area = getLocalBounds();
    const auto buttonRow = area.removeFromBottom (buttonRowHeight);
    g.fillAll (juce::Colours::white);
    drawMessage (g, makeYaHeiFont (19.0f), message, area.reduced (20, 4));
    g.setColour (juce::Colour (lineColour));
    g.fillRect (buttonRow.withHeight (1));
}

CclearMessageBox::CclearMessageBox (const juce::String& newMessage) : CQZMessageBox (newMessage, PanelButtons::okAndCancel)
{
    setOkText ("是"_s);
    setCancelText ("否"_s);
    resized();
}

void CclearMessageBox::resized()
{
    constexpr int okX = 52, y = 140, width = 70, height = 30;
    const int cancelX = getWidth() - 80;
    ok.setBounds (okX, y, width, height);
    cancel.setBounds (cancelX, y, width, height);
}

void CclearMessageBox::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawMessage (g, makeYaHeiFont (18.0f), message, getLocalBounds().withTrimmedBottom (50).reduced (20, 4));
}

// Shows a message below its icon and heading. A heading that is too wide to stand beside the icon becomes part of the message.
CMessageComponent::CMessageComponent (const MessageText& newText)
    : CBaseMessageComponent (newText.cancelText.isEmpty() ? PanelButtons::ok : PanelButtons::okAndCancel, newText.centreSingleOk), text (newText),
      icon (loadSmallIcon (newText.icon)), headingColour (getHeadingColour (newText))
{
    constexpr int margins = 30;
    const int headingWidth = getTextWidth (makeYaHeiFont (text.textHeight), text.heading), widthBesideIcon = getWidth() - icon.getWidth() - margins;
    if (headingWidth > widthBesideIcon)
        moveHeadingIntoMessage (text);
    setOkText (putSpaceBetweenTwoCharacters (text.okText));
    setCancelText (putSpaceBetweenTwoCharacters (text.cancelText));
}

// Icon and heading side by side, and the message below.
void CMessageComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    constexpr int gap = 10;
    const bool hasMessage = text.message.isNotEmpty(), hasFirstRow = icon.isValid() || text.heading.isNotEmpty();
    const int firstRowY = hasMessage ? getHeight() / 5 : getHeight() / 3;
    const int firstRowHeight = icon.isValid() ? icon.getHeight() : (int) text.textHeight;
    paintIconAndHeading (g, firstRowY, firstRowHeight);
    if (hasMessage)
        paintMessage (g, hasFirstRow ? firstRowY + firstRowHeight + gap : getHeight() / 3);
}

void CMessageComponent::paintIconAndHeading (juce::Graphics& g, int y, int height)
{
    constexpr int gap = 10;
    const auto font = makeYaHeiFont (text.textHeight);
    const int iconX = (getWidth() - icon.getWidth() - getTextWidth (font, text.heading)) / 2;
    const int headingX = icon.isValid() ? iconX + icon.getWidth() + gap : iconX;
    if (icon.isValid())
        g.drawImageAt (icon, iconX, y);
    g.setColour (headingColour);
    g.setFont (font);
    drawText (g, text.heading, headingX, y, getWidth() - headingX, height, juce::Justification::centredLeft);
}

// Draws up to three lines. Three lines begin higher than usual if they would reach the buttons otherwise.
void CMessageComponent::paintMessage (juce::Graphics& g, int usualY)
{
    constexpr int heightOfThreeLines = 60, margin = 20;
    const auto font = makeYaHeiFont (18.0f);
    const auto lines = wrapText (font, text.message, (float) (getWidth() - 2 * margin));
    const int lowestY = ok.getY() - heightOfThreeLines;
    const int y = lines.size() > 2 ? std::min (usualY, lowestY) : usualY;
    g.setColour (juce::Colours::black);
    g.setFont (font);
    drawLines (g, lines, { margin, y, getWidth() - 2 * margin, heightOfThreeLines }, juce::Justification::centredTop);
}

CMessageComponentEx::CMessageComponentEx (const MessageText& newText) : CMessageComponent (newText)
{
    remark.setFont (makeYaHeiFont (15.0f));
    remark.setColour (juce::Label::textColourId, juce::Colour (grey));
    addAndMakeVisible (remark);
    resized();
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

MsgComponent::MsgComponent (const MessageText& text) : ok (text.okText), cancel (text.cancelText), icon (loadLargeIcon (text.icon))
{
    ok.setColour (skin::button::fill, juce::Colour (0xff2289e7));
    cancel.setColour (skin::button::fill, juce::Colour (grey));
    cancel.setColour (skin::button::fillHover, juce::Colour (0xff898989));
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
    setWantsKeyboardFocus (true);
}

void MsgComponent::showText (const juce::String& text)
{
    label.setText (wrapText (label.getFont(), text, (float) getWidth() - 40.0f).joinIntoString ("\n"), juce::dontSendNotification);
    resized();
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
    constexpr int buttonHeight = 36, bottomMargin = 40, widthBesideCancel = 200, widthAlone = 260, gap = 20, lineHeight = 25;
    const int buttonY = getHeight() - bottomMargin - buttonHeight;
    if (cancel.isVisible())
    {
        const int sideMargin = (getWidth() - 2 * widthBesideCancel - gap) / 2;
        cancel.setBounds (sideMargin, buttonY, widthBesideCancel, buttonHeight);
        ok.setBounds (getWidth() - sideMargin - widthBesideCancel, buttonY, widthBesideCancel, buttonHeight);
    }
    else
        ok.setBounds ((getWidth() - widthAlone) / 2, buttonY, widthAlone, buttonHeight);

    const int numLines = juce::StringArray::fromLines (label.getText()).size();
    label.setBounds (0, getHeight() / 2 + 10, getWidth(), lineHeight * numLines);
}

void MsgComponent::paint (juce::Graphics& g) { g.fillAll (juce::Colours::white); paintIcon (g, 60); }

void MsgComponent::paintIcon (juce::Graphics& g, int y) const
{
    if (icon.isValid())
        g.drawImageAt (icon, (getWidth() - icon.getWidth()) / 2, y);
}

CResizableMsgComponent::CResizableMsgComponent (const MessageText& text) : MsgComponent (text)
{
    icon = loadLargeIcon (MessageIcon::warning);
    label.setFont (makeYaHeiFont (text.textHeight));
    if (hasOwnColour (text))
        label.setColour (juce::Label::textColourId, text.textColour);
    setSize (358, 204);
    showText (text.message);
}

void CResizableMsgComponent::paint (juce::Graphics& g) { g.fillAll (juce::Colours::white); paintIcon (g, 20); }

void CResizableMsgComponent::resized()
{
    constexpr int buttonWidth = 80, buttonHeight = 30, sideMargin = 50, gap = 12;
    const int buttonY = getHeight() - 50;
    cancel.setBounds (sideMargin, buttonY, buttonWidth, buttonHeight);
    if (cancel.isVisible())
        ok.setBounds (getWidth() - sideMargin - buttonWidth, buttonY, buttonWidth, buttonHeight);
    else
        ok.setBounds ((getWidth() - buttonWidth) / 2, buttonY, buttonWidth, buttonHeight);

    const int lineHeight = (int) (label.getFont().getHeight() * 1.2f);
    const int textHeight = lineHeight * juce::StringArray::fromLines (label.getText()).size();
    label.setBounds (0, buttonY - gap - textHeight, getWidth(), textHeight);
}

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
    const int middleX = getWidth() / 2, iconMiddleY = (int) (0.4f * (float) getHeight()), textMiddleY = (int) (0.72f * (float) getHeight());
    if (icon.isValid())
        g.drawImageAt (icon, middleX - icon.getWidth() / 2, iconMiddleY - icon.getHeight() / 2);
    drawMessage (g, makeYaHeiFont (16.0f), text, juce::Rectangle<int> (getWidth() - 40, 70).withCentre ({ middleX, textMiddleY }));
}
