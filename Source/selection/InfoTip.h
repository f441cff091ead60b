// The small question or notice of the selection pages.
#pragma once

#include "widgets/Dialogs.h"

class CInfoTipDlg : public CBaseMessageComponent
{
public:
    CInfoTipDlg (const juce::String& message, bool withCancel);

    void paint (juce::Graphics& g) override;

private:
    juce::String message;
};

// Under the title 提示. Returns dialogOk, dialogCancel or dialogClosed; dialogCancel at once while another one shows.
int showInfoTip (const juce::String& text, bool withCancel = false);
