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

class CNewFormulaGroupComponent final : public CModifiableTipDlg::CListener
{
public:
    explicit CNewFormulaGroupComponent (GroupNameRequest request);

    juce::String getName() const { return nameField.getText(); }
    bool isNameTooLong() const { return getName().length() > maxNameCharacters; }
    void setName (const juce::String& name) { nameField.setText (name, true); }

    void saveChanges() override;
    bool hasChanges() override { return ! nameField.isEmpty(); }
    void discardChanges() override { endDialog (*this, dialogCancel); }

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    const GroupNameRequest request;
    CCustomTextEditor nameField;
    CInputTipBox errorTip;
    CFormulaDrawButton ok { "确 定"_s }, cancel { "取 消"_s, CFormulaDrawButton::dismiss };
};

juce::String askGroupName (const GroupNameRequest& request);                     // the name that was applied; empty: none
