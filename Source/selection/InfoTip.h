// The small question or notice of the selection pages, under the title 提示. While one is open, no other opens.
#pragma once

#include "widgets/Dialogs.h"

class CInfoTipDlg : public CBaseMessageComponent
{
public:
    CInfoTipDlg (const juce::String& message, PanelButtons buttons);

    void paint (juce::Graphics& g) override;

private:
    juce::String message;
};

void showInfoTip (const juce::String& text);
bool askToConfirm (const juce::String& question);        // true: the user has clicked 确定
