// The small forms of the condition page. Each stands in a call-out.
#pragma once

#include <functional>

#include "selection/conditions/Conditions.h"
#include "widgets/Buttons.h"
#include "widgets/CallOutBox.h"
#include "widgets/Callback.h"
#include "widgets/LookAndFeels.h"
#include "widgets/TextEditors.h"

inline void closeBox (CFixDockCallOutBox* box) { if (box != nullptr) box->dismiss(); }

class ConditionForm : public juce::Component             // what the forms share: background, OK (also by Return) and cancel
{
public:
    ConditionForm();

    void paint (juce::Graphics& g) override;
    void resized() override;
    bool keyPressed (const juce::KeyPress& key) override;
    void parentHierarchyChanged() override;

protected:
    virtual void confirm() = 0;
    virtual void cancel() = 0;
    void close();
    void focusFirstField();
    void addEditor (juce::TextEditor& editor);
    void addLabel (juce::Label& label, int colourId, const juce::String& text);
    static int getLabelWidth (const juce::Label& label);

    juce::TextEditor* fieldFocusedAtFirst = nullptr;

private:
    CHvButton okButton { "确定"_s }, cancelButton { "取消"_s };
};

// Comparison and values of a condition.
class CParameterSetBox : public ConditionForm
{
public:
    explicit CParameterSetBox (const st_condition& condition);
    ~CParameterSetBox() override;

    std::function<void (bool confirmed, const st_condition& edited)> onResult;

    void resized() override;

private:
    class CParamBoxLookAndFeel;

    void confirm() override;
    void cancel() override { close(); runCallback (onResult, false, condition); }
    void addList (juce::ComboBox& list, const juce::StringArray& items, int selected);
    void comparisonChanged();

    st_condition condition;
    std::unique_ptr<CParamBoxLookAndFeel> listLook;
    juce::Label titleLabel, periodCaption, nameLabel, explainLabel, toLabel, extraLabel;
    juce::ComboBox periodBox, compareBox;
    CCustomTextEditor firstEditor, secondEditor;
};

juce::Component::SafePointer<CFixDockCallOutBox> openParameterBox (juce::Component& owner, const st_condition& condition, CallOut callOut,
                                                                   std::function<void (const st_condition& edited)> onConfirmed);

// The name of a combination.
class CCombinNameSetBox : public ConditionForm
{
public:
    CCombinNameSetBox();

    std::function<void (bool confirmed, const juce::String& name)> onResult;

    void resized() override;

private:
    void confirm() override;
    void cancel() override { close(); runCallback (onResult, false, nameEditor.getText()); }

    juce::Label titleLabel, errorLabel;
    CCustomTextEditor nameEditor;
};
