// The editor of one formula: name, note, place on the chart, parameters and text. It works on a copy: charts hold what is in the store.
#pragma once

#include <array>

#include "formula/editor/CodeEditor.h"
#include "formula/editor/FormulaWidgets.h"
#include "formula/editor/ParamTable.h"

struct FormulaEditRequest                                // without a formula: a new one of that type in that group
{
    std::shared_ptr<CFormula> formula {};
    int formulaType = 0;
    juce::String group {};
};

class CFormulaEditorComponent final : public CModifiableTipDlg::CListener,
                                      private juce::CodeDocument::Listener,
                                      private juce::FocusChangeListener,
                                      private juce::Timer
{
public:
    class Listener                                       // it may go while the editor is open
    {
    public:
        virtual ~Listener() = default;
        virtual bool isFormulaNameUsed (const juce::String& name) = 0;           // by something other than a stored formula
        virtual void formulaAdded (const std::shared_ptr<CFormula>& /*formula*/) {}
        virtual void formulaRenamed (const juce::String& name) = 0;              // saved, perhaps under the same name
        virtual void previewFormula (const std::shared_ptr<CFormula>& formula) = 0;      // a copy, only to be shown
        virtual void selectFormula (const juce::String& /*name*/) {}
        virtual void editCancelled() {}

        JUCE_DECLARE_WEAK_REFERENCEABLE (Listener)
    };

    CFormulaEditorComponent (const FormulaEditRequest& request, Listener& listener);
    ~CFormulaEditorComponent() override;

    CCustomTextEditor& getNameField() { return nameField; }
    juce::CodeDocument& getDocument() { return document; }
    CParamComponent& getParamTable() { return paramTable; }
    const juce::String& getTestResult() const { return testLabel.getText(); }
    juce::Button& getButton (const juce::String& text) const;

    void loadFormula (CFormula& formula);                // into the fields
    bool buildFormula (bool checksName);                 // from the fields; false: the test line or the bubble under the name tells why
    const std::shared_ptr<CFormula>& getBuiltFormula() const { return draft; }

    void saveChanges() override;
    bool hasChanges() override;
    void discardChanges() override;

    void paint (juce::Graphics&) override;
    void resized() override;
    void mouseMove (const juce::MouseEvent&) override;

private:
    using SignalPrices = std::array<int, 4>;             // one for each item of timingChoice
    enum { ownPane = 1, mainChart = 2 };                 // of chartChoice
    enum Button { ok, cancel, preview, insertFunction, import, restore, test, numButtons };

    void setUpFields();
    void setUpChartChoice();
    void setUpSignalPrices();
    void setUpButtons();
    void addButton (Button button, const juce::String& text, std::function<void()> action);
    void globalFocusChanged (juce::Component*) override;
    void nameChanged();
    void noteChanged();
    juce::String findNameError() const;                  // empty: the name will do
    bool isNameTaken (const juce::String& name) const;
    void showSignalPrice();
    void updateHideCandlesBox();
    juce::Rectangle<int> getNoteFrame() const;

    void loadParamsAndSource (const CFormula& formula);
    void syncTableWithSource();
    void copyChangesToTable (const std::vector<FormulaParam>& paramsInSource);
    void copyChangesToSource (const std::vector<FormulaParam>& paramsInSource);
    void declareInSource (const std::vector<FormulaParam>& params);
    void timerCallback() override;
    void codeDocumentTextInserted (const juce::String&, int) override { sourceChanged(); }
    void codeDocumentTextDeleted (int, int) override { sourceChanged(); }
    void sourceChanged();

    juce::String checkParams (const std::vector<ParamRow>& rows) const;
    void copyFieldsToDraft (const std::vector<ParamRow>& paramRows);
    void showCompileError (const FormulaError& error);
    bool fieldsDifferFrom (const CFormula& formula) const;
    bool paramsDifferFrom (const CFormula& formula) const;
    juce::String getSource() const;                      // without the blanks around it
    bool buildWithoutName() { return buildFormula (false); }                     // enough for a test or a preview
    juce::String storeNewFormula();
    juce::String replaceStoredFormula();
    void bringBackShippedFormula (const std::string& formerName);
    void previewOnChart();
    void askForFunction();
    void importFormula();
    void restoreFormula();
    int getType() const { return draft->formulaType; }
    bool isOnMainChart() const { return chartChoice.getSelectedId() == mainChart; }

    const std::shared_ptr<CFormula> storedFormula;       // null for a new one
    std::shared_ptr<CFormula> draft;                     // what the user has made of it when it was last built
    juce::WeakReference<Listener> listener;

    CCustomTextEditor nameField, shortcutField, noteField;
    CInputTipLabel remainingLabel;
    CInputTipBox nameTip;
    juce::ComboBox chartChoice, timingChoice, priceChoice;
    CCheckBox hideCandlesBox;
    CParamComponent paramTable;
    juce::CodeDocument document;
    CCodeEditorTokeniser tokeniser;
    CCodeEditorCtrl codeEditor;
    CTestFormulaLabel testLabel;
    std::array<std::unique_ptr<CFormulaDrawButton>, numButtons> buttons;
    SignalPrices signalPrices {};
    std::vector<ParamRow> lastDeclaredRows;              // the parameters that the formula's source declared when it was last read
    bool hasSourceChanged = false, hasTableChanged = false;      // the user has changed the parameters there
};

void showFormulaEditorDialog (const FormulaEditRequest& request, CFormulaEditorComponent::Listener& listener);
