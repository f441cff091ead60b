#include "selection/InfoTip.h"

#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

CInfoTipDlg::CInfoTipDlg (const juce::String& text, bool withCancel)
    : CBaseMessageComponent (withCancel ? PanelButtons::okAndCancel : PanelButtons::ok, true), message (text)          // true: centres a single OK
{
    setSize (360, 190);
}

void CInfoTipDlg::paint (juce::Graphics& g)
{
    constexpr int margin = 14, lines = 2, lineHeight = 28;
    CBaseMessageComponent::paint (g);
    const auto font = makeYaHeiFont (21.0f);
    g.setFont (font);
    g.setColour (juce::Colour (0xff333333));
    const auto area = getLocalBounds().reduced (margin, 0).withTop (juce::roundToInt (getHeight() * 0.3f)).withHeight (lines * lineHeight);
    drawLines (g, wrapText (font, message, static_cast<float> (area.getWidth())), area, juce::Justification::centred);
}

// Tells or asks the user something in the small dialog 提示. While one is open, another isn't shown, and counts as cancelled.
int showInfoTip (const juce::String& text, bool withCancel)
{
    static bool isShowing = false;
    if (isShowing)
        return dialogCancel;
    const juce::ScopedValueSetter<bool> shown (isShowing, true);
    CInfoTipDlg tip (text, withCancel);
    return runComponentInDialog (tip, "提示"_s, { 360, 220 });
}
