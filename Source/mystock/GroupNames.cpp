#include "mystock/GroupNames.h"

#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int longestName = 4;
constexpr juce::uint32 outline = 0xffa9b0c4, focusedOutline = 0xff1f76c4, textColour = 0xff333333;
}

// Takes out of a typed text what the name of a watch list can't have, and what makes it too long.
juce::String CInputMyStockBlockFilter::filterNewText (juce::TextEditor& editor, const juce::String& newText)
{
    const int numReplaced = editor.getHighlightedRegion().getLength();
    const int room = longestName - (editor.getTotalNumChars() - numReplaced);
    return newText.removeCharacters (" \u00a0\u3000/\\\t\r\n\u200b\ufeff"_s).substring (0, juce::jmax (0, room));
}

void CInputMyStockBlockTip::paint (juce::Graphics& g)
{
    g.setColour (findColour (skin::tabBar::background));
    g.fillRoundedRectangle (getLocalBounds().toFloat(), 2.0f);
    g.setColour (findColour (skin::window::rise));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "最多为4个汉字"_s, getLocalBounds(), juce::Justification::centred, true);
}

CRenameMyStockBlock::CRenameMyStockBlock (const juce::String& oldName, std::function<bool (const juce::String&)> isTaken)
    : isNameTaken (std::move (isTaken)), okButton ("确 定"_s), cancelButton ("取 消"_s)
{
    cancelButton.styleAsCancel();
    for (auto* button : { &okButton, &cancelButton })
    {
        button->setFont (makeYaHeiFont (16.0f));
        addAndMakeVisible (button);
    }
    okButton.onClick = [this] { confirm(); };
    cancelButton.onClick = [this] { endDialog (*this, dialogCancel); };
    editor.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    editor.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
    editor.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
    editor.setColour (juce::TextEditor::outlineColourId, juce::Colour (outline));
    editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (focusedOutline));
    editor.setFont (makeYaHeiFont (16.0f));
    editor.setText (oldName, false);
    editor.setInputFilter (new CInputMyStockBlockFilter, true);          // the editor owns it
    editor.setEscapeAndReturnKeysConsumed (false);       // Escape closes the dialog
    editor.addKeyListener (this);
    addAndMakeVisible (editor);
    setSize (360, 175);
}

// When the dialog opens, the new name can be typed over the old one at once.
void CRenameMyStockBlock::parentHierarchyChanged()
{
    if (isShowing())
    {
        editor.grabKeyboardFocus();
        editor.selectAll();
    }
}

// 确 定 or Return: closes the dialog if the typed name can be used.
void CRenameMyStockBlock::confirm()
{
    if (getText().isEmpty())
        tip.showTip (&editor, "板块名称为空！"_s);
    else if (isNameTaken (getText()))
        tip.showTip (&editor, "存在同名板块！"_s);
    else
        endDialog (*this, dialogOk);
}

bool CRenameMyStockBlock::keyPressed (const juce::KeyPress& key, juce::Component*)
{
    if (key.getKeyCode() != juce::KeyPress::returnKey)
        return false;
    confirm();
    return true;
}

void CRenameMyStockBlock::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (textColour));
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, "请输入新板块名称："_s, 40, 25, getWidth() - 80, 30, juce::Justification::centredLeft, true);
}

void CRenameMyStockBlock::resized()
{
    editor.setBounds (40, 65, getWidth() - 80, 30);
    cancelButton.setBounds (getWidth() - 80, getHeight() - 40, 70, 30);
    okButton.setBounds (getWidth() - 160, getHeight() - 40, 70, 30);
}

// Opens the dialog 板块改名. Returns the new name, or an empty text if the user cancelled.
juce::String askForGroupName (const juce::String& oldName, std::function<bool (const juce::String&)> isTaken)
{
    CRenameMyStockBlock content (oldName, std::move (isTaken));
    return runComponentInDialog (content, "板块改名"_s) == dialogOk ? content.getText() : juce::String();
}
