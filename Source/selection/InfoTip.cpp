#include "selection/InfoTip.h"

#include "widgets/Fonts.h"

namespace
{
constexpr bool isSingleOkCentred = true;

// Opens the small dialog 提示 and waits for the user's answer. While such a dialog is open, a new one counts as cancelled.
int runInfoTip (const juce::String& text, PanelButtons buttons)
{
    static bool isOpen = false;
    if (isOpen)
        return dialogCancel;
    const juce::ScopedValueSetter<bool> openUntilReturn (isOpen, true);
    CInfoTipDlg tip (text, buttons);
    return runComponentInDialog (tip, "提示"_s, { 360, 220 });
}
}

CInfoTipDlg::CInfoTipDlg (const juce::String& text, PanelButtons buttons) : CBaseMessageComponent (buttons, isSingleOkCentred), message (text) {}

void CInfoTipDlg::paint (juce::Graphics& g)
{
    constexpr int margin = 14, lineCount = 2, lineHeight = 28;
    CBaseMessageComponent::paint (g);
    const auto font = makeYaHeiFont (21.0f);
    g.setFont (font);
    g.setColour (juce::Colour (0xff333333));
    const int textWidth = getWidth() - 2 * margin, textY = juce::roundToInt (getHeight() * 0.3f);
    const juce::Rectangle<int> textArea (margin, textY, textWidth, lineCount * lineHeight);
    drawLines (g, wrapText (font, message, static_cast<float> (textWidth)), textArea, juce::Justification::centred);
}

void showInfoTip (const juce::String& text) { runInfoTip (text, PanelButtons::ok); }
bool askToConfirm (const juce::String& question) { return runInfoTip (question, PanelButtons::okAndCancel) == dialogOk; }
