// Asks for the name of a group of formulas.
#pragma once

#include "formula/editor/FormulaWidgets.h"

struct GroupNameRequest
{
    juce::String category {};                            // of a new group
    juce::String formerName {};                          // of a group that gets another name
    std::function<bool (const juce::String& name)> isTaken;
    std::function<bool (const juce::String& name)> apply;                        // false: the user was told why, and the dialog stays

    bool isForNewGroup() const { return formerName.isEmpty(); }
};

class CNewFormulaGroupComponent final : public FormulaPanel, public CModifiableTipDlg::CListener
{
public:
    explicit CNewFormulaGroupComponent (GroupNameRequest request);

    juce::String getName() const { return editor.getText(); }
    void setName (const juce::String& name) { editor.setText (name, true); }

    void saveChanges() override;
    bool hasChanges() override { return ! editor.isEmpty(); }
    void discardChanges() override { endDialog (*this, dialogCancel); }

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    const GroupNameRequest request;
    CCustomTextEditor editor;
    CInputTipBox tip;
    CFormulaDrawButton ok { "确 定"_s }, cancel { "取 消"_s, CFormulaDrawButton::dismiss };
};

juce::String askGroupName (const GroupNameRequest& request);                     // the name that was applied; empty: none
