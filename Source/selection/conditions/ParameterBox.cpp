#include "selection/conditions/ParameterBox.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Text.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int margin = 14, fieldHeight = 30, labelHeight = 20;
constexpr int longestName = 10;

// Lets only numbers into a field, with no more decimals than the figure has.
struct CParamBoxCharacterRestriction : juce::TextEditor::InputFilter
{
    explicit CParamBoxCharacterRestriction (int decimalDigits) : decimals (decimalDigits) {}

    // Returns what goes into the field when the user types. A figure without decimals refuses the point of "80.5". The 5 behind it is refused, too:
    // the value would become 805. After a pause the user has seen that the point is missing, and his digits count again.
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& typedText) override
    {
        constexpr juce::uint32 pause = 1500;             // milliseconds
        const auto selected = editor.getHighlightedRegion();
        const auto now = juce::Time::getMillisecondCounter();
        const bool followsRefusedPoint = caretAfterRefusal == selected.getStart() && now - timeOfRefusal < pause;
        caretAfterRefusal.reset();
        const bool isDeletion = typedText.isEmpty();
        if (isDeletion)
            return {};

        const auto text = editor.getText();
        const bool isPoint = typedText == "." || typedText == "," || typedText == "。"_s;        // as some number pads and Chinese keyboards write it
        const auto accepted = keepNumber (isPoint ? juce::String (".") : typedText, maxLength - text.length() + selected.getLength());
        const auto result = text.replaceSection (selected.getStart(), selected.getLength(), accepted);
        if (accepted.isNotEmpty() && isNumber (result) && ! followsRefusedPoint)
            return accepted;

        const bool isPointTypedTwice = isPoint && text.substring (0, selected.getStart()).endsWithChar ('.');
        const bool isPointRefused = isPoint && ! isPointTypedTwice;
        if (isPointRefused || followsRefusedPoint)
        {
            caretAfterRefusal = selected.getEnd();
            timeOfRefusal = now;
        }
        return editor.getHighlightedText();              // the editor replaces the selected text in any case: by itself, so that nothing changes
    }

private:
    // The characters of a typed or pasted text that belong to a number, as many as there is room for.
    juce::String keepNumber (const juce::String& input, int room) const
    {
        const auto number = input.retainCharacters ("-0123456789.");
        const bool hasDecimals = decimals > 0;
        return (hasDecimals ? number : number.upToFirstOccurrenceOf (".", false, false)).substring (0, room);
    }

    // Is this a number with a minus only in front, one point at most, and no more decimals than the figure has?
    bool isNumber (const juce::String& text) const
    {
        const int point = text.indexOfChar ('.');
        const bool hasMinusOnlyInFront = text.lastIndexOfChar ('-') <= 0, hasOnePointAtMost = point == text.lastIndexOfChar ('.');
        const bool hasFewDecimals = point < 0 || text.length() - point - 1 <= decimals;
        return hasMinusOnlyInFront && hasOnePointAtMost && hasFewDecimals;
    }

    static constexpr int maxLength = 20;
    const int decimals;
    std::optional<int> caretAfterRefusal;                // set while the digits behind a refused point are refused, too
    juce::uint32 timeOfRefusal = 0;
};

// Lets through what a file name may contain and GBK, the encoding of these files, can express.
struct CCombinSetBoxCharacterRestriction : juce::TextEditor::InputFilter
{
    // Returns what goes into the field when the user types. The name is also that of a file, and written in GBK: what can't stand there is refused.
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& input) override
    {
        constexpr int maxLength = longestName + 1;       // one more than allowed, so that the user learns of the limit
        const int room = maxLength - editor.getText().length() + editor.getHighlightedRegion().getLength();
        const auto text = input.substring (0, std::max (0, room));
        const bool fitsFileName = ! text.containsAnyOf ("\\/:*?\"<>|#\r\n\t");
        return fitsFileName && decodeGbk (encodeGbk (text)) == text ? text : juce::String();
    }
};
}

// A small form with 确定 and 取消. The fields are added by the forms that derive from it.
ConditionForm::ConditionForm (int width, int height)
{
    cancelButton.styleAsCancel (0.2f);
    okButton.onClick = [this] { confirm(); };
    cancelButton.onClick = [this] { cancel(); };
    addAndMakeVisible (okButton);
    addAndMakeVisible (cancelButton);
    juce::Component::setSize (width, height);
}

void ConditionForm::paint (juce::Graphics& g) { g.fillAll (findColour (skin::selection::dialog)); }

void ConditionForm::resized()
{
    constexpr int buttonWidth = 90, buttonGap = 28;
    cancelButton.setBounds (getWidth() - buttonWidth - 19, getHeight() - 48, buttonWidth, fieldHeight);
    okButton.setBounds (cancelButton.getBounds().translated (-buttonWidth - buttonGap, 0));
}

bool ConditionForm::keyPressed (const juce::KeyPress& key)
{
    if (! key.isKeyCode (juce::KeyPress::returnKey))
        return false;
    confirm();
    return true;
}

// The form is put into a call-out, which opens. A moment later it is on the screen, and the cursor goes to the first field.
void ConditionForm::parentHierarchyChanged()
{
    callLater (*this, [this]
    {
        if (! isShowing() || firstField == nullptr)
            return;
        // The window manager may give the keyboard to the new window only after that. The call-out mustn't take it away from the field then.
        if (auto* callOut = getParentComponent())
            callOut->setWantsKeyboardFocus (false);
        firstField->grabKeyboardFocus();
    });
}

void ConditionForm::styleEditor (juce::TextEditor& editor)
{
    editor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::selection::field));
    editor.setColour (juce::TextEditor::outlineColourId, juce::Colours::transparentBlack);
    editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentBlack);
    editor.setColour (juce::TextEditor::textColourId, findColour (skin::selection::text));
    editor.setColour (juce::CaretComponent::caretColourId, findColour (skin::selection::text));
    editor.setColour (juce::TextEditor::highlightedTextColourId, juce::Colours::white);
    editor.setColour (juce::TextEditor::highlightColourId, juce::Colour (0xff169dff));
    editor.setFont (makeYaHeiFont (20.0f));
    editor.setEscapeAndReturnKeysConsumed (false);       // these keys belong to the form and its call-out
    addAndMakeVisible (editor);
}

void ConditionForm::styleLabel (juce::Label& label, int colourId, const juce::String& text)
{
    label.setText (text, juce::dontSendNotification);
    label.setFont (makeYaHeiFont (20.0f));
    label.setBorderSize ({});
    label.setMinimumHorizontalScale (1.0f);
    label.setColour (juce::Label::textColourId, findColour (colourId));
    addAndMakeVisible (label);
}

int ConditionForm::getLabelWidth (const juce::Label& label)
{
    return label.getText().isEmpty() ? 0 : getTextWidth (label.getFont(), label.getText()) + 1;
}

//======================================================================================================================
class CParameterSetBox::CParamBoxLookAndFeel : public LookAndFeel_S2
{
public:
    CParamBoxLookAndFeel()                               // the opened list is a menu of the present skin
    {
        for (int id = skin::window::menuOutline; id <= skin::window::menuTextInactive; ++id)
            setColour (id, getDefaultLookAndFeel().findColour (id));
    }

    void drawComboBox (juce::Graphics& g, int width, int height, bool,
                       int buttonX, int buttonY, int buttonWidth, int buttonHeight, juce::ComboBox& box) override
    {
        g.fillAll (box.findColour (juce::ComboBox::backgroundColourId));
        const auto area = juce::Rectangle<int> (buttonX, buttonY, buttonWidth, buttonHeight).toFloat()
                              .getIntersection ({ 0.0f, 0.0f, (float) width, (float) height });
        const auto point = [&area] (float x, float y) { return area.getRelativePoint (x, y); };
        juce::Path arrow;
        arrow.addTriangle (point (0.5f, 0.65f), point (0.7f, 0.45f), point (0.3f, 0.45f));
        g.setColour (box.findColour (juce::ComboBox::arrowColourId).withMultipliedAlpha (box.isEnabled() ? 1.0f : 0.3f));
        g.fillPath (arrow);
    }
    juce::Font getComboBoxFont (juce::ComboBox&) override { return makeYaHeiFont (20.0f); }
    juce::Label* createComboBoxTextBox (juce::ComboBox& box) override
    {
        auto* text = LookAndFeel_S2::createComboBoxTextBox (box);
        text->setInterceptsMouseClicks (false, false);   // the list itself decides who gets the keyboard
        return text;
    }
};

// The form where the user enters the values of a condition, such as "大于 5".
CParameterSetBox::CParameterSetBox (const st_condition& edited)
    : ConditionForm (380, 270), condition (edited), listLook (std::make_unique<CParamBoxLookAndFeel>())
{
    styleLabel (titleLabel, skin::selection::dialogTitle, "参数设置"_s);
    styleLabel (periodCaption, skin::selection::text, "报告周期"_s);
    styleLabel (nameLabel, skin::selection::text, condition.getNameText());
    styleLabel (explainLabel, skin::selection::explanation, condition.explain);
    styleLabel (toLabel, skin::selection::text, "至"_s);
    styleLabel (extraLabel, skin::selection::text, condition.getExtraText());
    styleList (periodBox, condition.periodList, condition.period);
    styleList (compareBox, { "大于"_s, "小于"_s, "等于"_s, "介于"_s }, condition.varType);
    compareBox.onChange = [this] { comparisonChanged(); };

    const std::pair<CCustomTextEditor*, double> fields[] { { &firstEditor, condition.firstValue }, { &secondEditor, condition.secondValue } };
    for (const auto& [editor, value] : fields)
    {
        styleEditor (*editor);
        editor->setInputFilter (new CParamBoxCharacterRestriction (condition.decimalDigits), true);
        editor->setText (formatConditionValue (value, condition.decimalDigits), false);
    }
    firstField = &firstEditor;
    firstEditor.setExplicitFocusOrder (1);
    secondEditor.setExplicitFocusOrder (2);
    secondEditor.setSelectAllWhenFocused (true);
    firstEditor.setSelectAllWhenFocused (true);
    comparisonChanged();
    resized();
}

CParameterSetBox::~CParameterSetBox()
{
    periodBox.setLookAndFeel (nullptr);
    compareBox.setLookAndFeel (nullptr);
}

// Fills a list, and chooses one of its items. A list without items is greyed out, and shows "（无）".
void CParameterSetBox::styleList (juce::ComboBox& list, const juce::StringArray& items, int selected)
{
    list.setColour (juce::ComboBox::backgroundColourId, findColour (skin::selection::field));
    for (const int id : { juce::ComboBox::textColourId, juce::ComboBox::arrowColourId })
        list.setColour (id, findColour (skin::selection::text));
    list.setLookAndFeel (listLook.get());
    list.addItemList (items.isEmpty() ? juce::StringArray ("（无）"_s) : items, 1);
    list.setSelectedItemIndex (items.isEmpty() ? 0 : selected, juce::dontSendNotification);
    list.setEnabled (! items.isEmpty());
    list.setMouseClickGrabsKeyboardFocus (false);        // after a choice, the user types the value: the cursor stays in its field
    addAndMakeVisible (list);
}

// Only 介于 (between) needs a second value.
void CParameterSetBox::comparisonChanged()
{
    const bool isBetween = compareBox.getSelectedItemIndex() == static_cast<int> (Comparison::between);
    toLabel.setVisible (isBetween);
    secondEditor.setVisible (isBetween);
}

// 确定: reports the condition with the comparison and the values that the user has entered.
void CParameterSetBox::confirm()
{
    auto result = condition;
    result.isSystem = false;
    result.period = condition.periodList.isEmpty() ? condition.period : periodBox.getSelectedItemIndex();
    result.varType = compareBox.getSelectedItemIndex();
    result.hasFirstCondition = true;
    result.firstValue = firstEditor.getText().getDoubleValue();
    result.hasSecondCondition = secondEditor.isVisible();
    if (result.hasSecondCondition)
    {
        result.secondValue = secondEditor.getText().getDoubleValue();
        if (result.secondValue < result.firstValue)
            std::swap (result.firstValue, result.secondValue);
    }
    runCallback (onResult, true, result);
}

void CParameterSetBox::cancel() { runCallback (onResult, false, condition); }

void CParameterSetBox::resized()
{
    ConditionForm::resized();
    constexpr int listWidth = 90, editorWidth = 105;
    titleLabel.setBounds (margin, 10, getLabelWidth (titleLabel), labelHeight);
    periodCaption.setBounds (margin, titleLabel.getBottom() + 20, getLabelWidth (periodCaption), labelHeight);
    periodBox.setBounds (margin, periodCaption.getBottom() + 8, 200, fieldHeight);
    nameLabel.setBounds (margin, periodBox.getBottom() + 22, getLabelWidth (nameLabel), labelHeight);
    const int explainX = nameLabel.getRight() + 5;
    explainLabel.setBounds (explainX, nameLabel.getY(), getWidth() - explainX - margin, labelHeight);

    const int y = nameLabel.getBottom() + 9, extraWidth = getLabelWidth (extraLabel);
    extraLabel.setBounds (margin, y + 5, extraWidth, labelHeight);
    compareBox.setBounds (margin + (extraWidth > 0 ? extraWidth + 5 : 0), y, listWidth, fieldHeight);
    firstEditor.setBounds (compareBox.getRight() + 5, y, editorWidth, fieldHeight);
    toLabel.setBounds (firstEditor.getRight() + 8, y + 5, getLabelWidth (toLabel), labelHeight);
    secondEditor.setBounds (toLabel.getRight() + 8, y, editorWidth, fieldHeight);
}

// The form where the user names a combination of conditions that he saves.
CCombinNameSetBox::CCombinNameSetBox() : ConditionForm (350, 176)
{
    styleLabel (titleLabel, skin::selection::text, "请输入组合名称"_s);
    styleLabel (errorLabel, skin::selection::text, {});
    errorLabel.setFont (makeYaHeiFont (17.6f));
    errorLabel.setColour (juce::Label::textColourId, juce::Colours::red);
    styleEditor (nameEditor);
    nameEditor.setInputFilter (new CCombinSetBoxCharacterRestriction, true);
    firstField = &nameEditor;
    nameEditor.onTextChange = [this]
    {
        if (nameEditor.getText().trim().length() <= longestName)
            errorLabel.setVisible (false);
    };
    resized();
}

// 确定: reports the name, or tells the user what is wrong with it.
void CCombinNameSetBox::confirm()
{
    const auto name = nameEditor.getText().trim();
    juce::String error;
    if (name.isEmpty())
        error = "名称不能为空"_s;
    else if (name.length() > longestName)
        error = "名称字数超出10个汉字啦"_s;
    errorLabel.setText (error, juce::dontSendNotification);
    errorLabel.setVisible (true);
    if (error.isEmpty())
        runCallback (onResult, true, name);
}

void CCombinNameSetBox::cancel() { runCallback (onResult, false, nameEditor.getText()); }

void CCombinNameSetBox::resized()
{
    ConditionForm::resized();
    titleLabel.setBounds (12, 20, getWidth() - 24, labelHeight);
    nameEditor.setBounds (12, titleLabel.getBottom() + 9, getWidth() - 24, fieldHeight);
    errorLabel.setBounds (12, nameEditor.getBottom() + 7, getWidth() - 24, labelHeight);
}
