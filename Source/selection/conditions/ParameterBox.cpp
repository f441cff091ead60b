#include "selection/conditions/ParameterBox.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int margin = 14, fieldHeight = 30, labelHeight = 20;
constexpr int longestName = 10, longestInput = longestName + 1;      // a longer input makes the form tell the limit

// Cuts off what would make the field's text longer than the limit. The new text replaces the marked text.
juce::String cutToLimit (const juce::String& newText, const juce::TextEditor& editor, int limit)
{
    const int lengthThatStays = editor.getText().length() - editor.getHighlightedRegion().getLength();
    return newText.substring (0, limit - lengthThatStays);
}

// Lets only numbers into a field, with no more decimals than the figure has.
struct CParamBoxCharacterRestriction : juce::TextEditor::InputFilter
{
    explicit CParamBoxCharacterRestriction (int decimalDigits) : decimals (decimalDigits) {}

    // Called when the user types into a field for a number. The result replaces the marked text in the field.
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& typedText) override
    {
        // A field for whole numbers refuses a point, and the digits that the user types right after the point: 1.55
        // gives 1, not 155. Is the user typing digits after a refused point now?
        const bool goesOnWithDecimals = isBehindRefusedPoint (editor);
        forgetRefusedPoint();

        const bool deletesMarkedText = typedText.isEmpty();
        if (deletesMarkedText)
            return {};
        if (goesOnWithDecimals)
            return refuseWithNextDigits (editor);

        // Of a pasted text, only a part may be allowed.
        const auto allowedText = findAllowedPart (typedText, editor);
        if (allowedText.isNotEmpty())
            return allowedText;

        // After a refused point, the next digits are refused, too.
        return beginsDecimals (typedText, editor) ? refuseWithNextDigits (editor) : refuse (editor);
    }

private:
    static bool isPoint (const juce::String& text) { return text == "." || text == "," || text == "。"_s; }

    // Has the user typed the point before the decimals? A second point is only a slip: typing 1..5 gives 1.5.
    static bool beginsDecimals (const juce::String& typedText, const juce::TextEditor& editor)
    {
        const auto textBefore = editor.getText().substring (0, editor.getHighlightedRegion().getStart());
        return isPoint (typedText) && ! textBefore.endsWithChar ('.');
    }

    // Refuses what the user has typed: the marked text replaces itself, so that the field stays as it is.
    static juce::String refuse (const juce::TextEditor& editor) { return editor.getHighlightedText(); }

    // Refuses what the user has typed, and also the digits that he types next. Otherwise, typing 80.5 into a field for
    // whole numbers would give 805.
    juce::String refuseWithNextDigits (const juce::TextEditor& editor)
    {
        caretBehindRefusedPoint = editor.getHighlightedRegion().getEnd();
        timeOfRefusal = juce::Time::getMillisecondCounter();
        return refuse (editor);
    }

    void forgetRefusedPoint() { caretBehindRefusedPoint.reset(); }

    // Does the user go on typing where a point was refused? After a pause, he has seen that the point is missing, and may type digits again.
    bool isBehindRefusedPoint (const juce::TextEditor& editor) const
    {
        constexpr juce::uint32 pause = 1500;             // milliseconds
        return caretBehindRefusedPoint == editor.getHighlightedRegion().getStart() && juce::Time::getMillisecondCounter() - timeOfRefusal < pause;
    }

    // Returns the part of a typed or pasted text with which the field still contains a number, or else nothing.
    juce::String findAllowedPart (const juce::String& typedText, const juce::TextEditor& editor) const
    {
        constexpr int maxLength = 20;
        const auto newText = cutToLimit (removeOtherCharacters (typedText), editor, maxLength);
        const auto marked = editor.getHighlightedRegion();
        const auto wholeText = editor.getText().replaceSection (marked.getStart(), marked.getLength(), newText);
        return isNumber (wholeText) ? newText : juce::String();
    }

    // Removes what can't belong to a number, and the decimals if the figure has none.
    juce::String removeOtherCharacters (const juce::String& typedText) const
    {
        const auto number = isPoint (typedText) ? juce::String (".") : typedText.retainCharacters ("-0123456789.");
        return decimals > 0 ? number : number.upToFirstOccurrenceOf (".", false, false);
    }

    // Is a text of digits, points and minus signs a number, with no more decimals than the figure has?
    bool isNumber (const juce::String& text) const
    {
        const int point = text.indexOfChar ('.');
        const bool hasMinusOnlyInFront = text.lastIndexOfChar ('-') <= 0;
        const bool hasOnePointAtMost = point == text.lastIndexOfChar ('.');
        const bool hasFewDecimals = point < 0 || text.length() - point - 1 <= decimals;
        return hasMinusOnlyInFront && hasOnePointAtMost && hasFewDecimals;
    }

    const int decimals;
    std::optional<int> caretBehindRefusedPoint;          // set while the digits behind a refused point are refused, too
    juce::uint32 timeOfRefusal = 0;
};

// Lets only names into a field that can be stored.
struct CCombinSetBoxCharacterRestriction : juce::TextEditor::InputFilter
{
    // Returns the part of the typed text that the field accepts.
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& typedText) override
    {
        const auto text = cutToLimit (typedText, editor, longestInput);
        return fitsFileName (text) && fitsGbk (text) ? text : juce::String();
    }

private:
    static bool fitsFileName (const juce::String& text) { return ! text.containsAnyOf ("\\/:*?\"<>|#\r\n\t"); }
    static bool fitsGbk (const juce::String& text) { return decodeGbk (encodeGbk (text)) == text; }
};
}

// A small form with 确定 and 取消. The classes that derive from it add the fields.
ConditionForm::ConditionForm()
{
    constexpr float darkerUnderMouse = 0.2f;
    cancelButton.styleAsCancel (darkerUnderMouse);
    okButton.onClick = [this] { confirm(); };
    cancelButton.onClick = [this] { cancel(); };
    addAndMakeVisible (okButton);
    addAndMakeVisible (cancelButton);
}

void ConditionForm::close() { closeBox (findParentComponentOfClass<CFixDockCallOutBox>()); }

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

// Puts the cursor into the first field, once the form is on the screen.
void ConditionForm::parentHierarchyChanged() { callLater (*this, [this] { if (isShowing()) focusFirstField(); }); }

// Puts the cursor into the first field. The box around the form can't take the keyboard away from it.
void ConditionForm::focusFirstField()
{
    if (auto* box = getParentComponent())
        box->setWantsKeyboardFocus (false);
    fieldFocusedAtFirst->grabKeyboardFocus();
}

void ConditionForm::addEditor (juce::TextEditor& editor)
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

void ConditionForm::addLabel (juce::Label& label, int colourId, const juce::String& text)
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

// Opens a box where the user enters the values of a condition.
juce::Component::SafePointer<CFixDockCallOutBox> openParameterBox (juce::Component& owner, const st_condition& condition, CallOut callOut,
                                                                   std::function<void (const st_condition& edited)> onConfirmed)
{
    auto form = std::make_unique<CParameterSetBox> (condition);
    form->onResult = [owner = juce::Component::SafePointer (&owner), onConfirmed] (bool confirmed, const st_condition& edited)
    {
        if (confirmed && owner != nullptr)
            runCallback (onConfirmed, edited);
    };
    callOut.fill = owner.findColour (skin::selection::dialog);
    callOut.outline = owner.findColour (skin::selection::dialogOutline);
    callOut.inset = 16;
    return CFixDockCallOutBox::launch (std::move (form), callOut);
}

class CParameterSetBox::CParamBoxLookAndFeel : public LookAndFeel_S2
{
public:
    CParamBoxLookAndFeel()                               // the opened list is a menu of the present skin
    {
        for (int id = skin::window::menuOutline; id <= skin::window::menuTextInactive; ++id)
            setColour (id, getDefaultLookAndFeel().findColour (id));
    }

    // Draws a closed list: its ground, and at the right an arrow, which is pale while the list is disabled.
    void drawComboBox (juce::Graphics& g, int, int, bool, int buttonX, int buttonY, int buttonWidth, int buttonHeight, juce::ComboBox& box) override
    {
        g.fillAll (box.findColour (juce::ComboBox::backgroundColourId));
        const auto button = juce::Rectangle<int> (buttonX, buttonY, buttonWidth, buttonHeight).toFloat();
        juce::Path arrow;
        arrow.addTriangle (button.getRelativePoint (0.5f, 0.65f), button.getRelativePoint (0.7f, 0.45f), button.getRelativePoint (0.3f, 0.45f));
        g.setColour (box.findColour (juce::ComboBox::arrowColourId).withMultipliedAlpha (box.isEnabled() ? 1.0f : 0.3f));
        g.fillPath (arrow);
    }
    juce::Font getComboBoxFont (juce::ComboBox&) override { return makeYaHeiFont (20.0f); }
    juce::Label* createComboBoxTextBox (juce::ComboBox& box) override
    {
        auto* text = LookAndFeel_S2::createComboBoxTextBox (box);
        text->setInterceptsMouseClicks (false, false);   // a click on the text opens the list, as beside the text
        return text;
    }
};

// The form where the user enters the values of a condition, such as 大于 5 (above 5).
CParameterSetBox::CParameterSetBox (const st_condition& edited)
    : condition (edited), listLook (std::make_unique<CParamBoxLookAndFeel>())
{
    addLabel (titleLabel, skin::selection::dialogTitle, "参数设置"_s);
    addLabel (periodCaption, skin::selection::text, "报告周期"_s);
    addLabel (nameLabel, skin::selection::text, condition.getNameText());
    addLabel (explainLabel, skin::selection::explanation, condition.explain);
    addLabel (toLabel, skin::selection::text, "至"_s);
    addLabel (extraLabel, skin::selection::text, condition.getExtraText());
    addList (periodBox, condition.periodList, condition.period);
    addList (compareBox, { "大于"_s, "小于"_s, "等于"_s, "介于"_s }, condition.varType);
    compareBox.onChange = [this] { comparisonChanged(); };

    const std::pair<CCustomTextEditor*, double> fields[] { { &firstEditor, condition.firstValue }, { &secondEditor, condition.secondValue } };
    for (const auto& [editor, value] : fields)
    {
        addEditor (*editor);
        editor->setSelectAllWhenFocused (true);
        editor->setInputFilter (new CParamBoxCharacterRestriction (condition.decimalDigits), true);
        editor->setText (formatConditionValue (value, condition.decimalDigits), false);
    }
    fieldFocusedAtFirst = &firstEditor;
    firstEditor.setExplicitFocusOrder (1);
    secondEditor.setExplicitFocusOrder (2);
    comparisonChanged();
    setSize (380, 270);
}

CParameterSetBox::~CParameterSetBox()
{
    periodBox.setLookAndFeel (nullptr);
    compareBox.setLookAndFeel (nullptr);
}

// Fills a list, and chooses one of its items. A list without items is greyed out, and shows "（无）".
void CParameterSetBox::addList (juce::ComboBox& list, const juce::StringArray& items, int selected)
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
    result.isSystem = false;                             // the values are now the user's own
    if (! condition.periodList.isEmpty())
        result.period = periodBox.getSelectedItemIndex();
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
    close();
    runCallback (onResult, true, result);
}

// Lays out the form. The comparison and its values stand in the lowest line.
void CParameterSetBox::resized()
{
    ConditionForm::resized();
    titleLabel.setBounds (margin, 10, getLabelWidth (titleLabel), labelHeight);
    periodCaption.setBounds (margin, titleLabel.getBottom() + 20, getLabelWidth (periodCaption), labelHeight);
    periodBox.setBounds (margin, periodCaption.getBottom() + 8, 200, fieldHeight);
    nameLabel.setBounds (margin, periodBox.getBottom() + 22, getLabelWidth (nameLabel), labelHeight);
    const int explainX = nameLabel.getRight() + 5;
    explainLabel.setBounds (explainX, nameLabel.getY(), getWidth() - explainX - margin, labelHeight);

    constexpr int listWidth = 90, editorWidth = 105;
    const int fieldY = nameLabel.getBottom() + 9, labelY = fieldY + (fieldHeight - labelHeight) / 2;
    extraLabel.setBounds (margin, labelY, getLabelWidth (extraLabel), labelHeight);
    const int listX = extraLabel.getText().isEmpty() ? margin : extraLabel.getRight() + 5;
    compareBox.setBounds (listX, fieldY, listWidth, fieldHeight);
    firstEditor.setBounds (compareBox.getRight() + 5, fieldY, editorWidth, fieldHeight);
    toLabel.setBounds (firstEditor.getRight() + 8, labelY, getLabelWidth (toLabel), labelHeight);
    secondEditor.setBounds (toLabel.getRight() + 8, fieldY, editorWidth, fieldHeight);
}

// The form where the user names a combination of conditions that he saves.
CCombinNameSetBox::CCombinNameSetBox()
{
    addLabel (titleLabel, skin::selection::text, "请输入组合名称"_s);
    addLabel (errorLabel, skin::selection::text, {});
    errorLabel.setFont (makeYaHeiFont (17.6f));
    errorLabel.setColour (juce::Label::textColourId, juce::Colours::red);
    addEditor (nameEditor);
    nameEditor.setInputFilter (new CCombinSetBoxCharacterRestriction, true);
    fieldFocusedAtFirst = &nameEditor;
    nameEditor.onTextChange = [this]
    {
        if (nameEditor.getText().trim().length() <= longestName)
            errorLabel.setText ({}, juce::dontSendNotification);
    };
    setSize (350, 176);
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
    if (error.isEmpty())
        runCallback (onResult, true, name);
}

void CCombinNameSetBox::resized()
{
    ConditionForm::resized();
    constexpr int left = 12;
    const int width = getWidth() - 2 * left;
    titleLabel.setBounds (left, 20, width, labelHeight);
    nameEditor.setBounds (left, titleLabel.getBottom() + 9, width, fieldHeight);
    errorLabel.setBounds (left, nameEditor.getBottom() + 7, width, labelHeight);
}
