#include "formula/editor/FormulaWidgets.h"

#include "constants/Formulas.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int pointerHeight = 7;
constexpr uint32_t scrollThumb = 0xffcacaca, scrollThumbOver = 0xff9c9fa9, menuGround = 0xfffafafa, menuMarked = 0xffc2c2c2;
}

FormulaLook::FormulaLook()
{
    using namespace formulaColours;
    constexpr struct { int id; uint32_t colour; } settings[]
    {
        { juce::TextEditor::backgroundColourId, 0xffffffff }, { juce::TextEditor::textColourId, text }, { juce::TextEditor::outlineColourId, frame },
        { juce::TextEditor::focusedOutlineColourId, focusedFrame }, { juce::TextEditor::highlightColourId, markedText },
        { juce::TextEditor::highlightedTextColourId, text }, { juce::CaretComponent::caretColourId, text },
        { juce::ComboBox::backgroundColourId, 0xffffffff }, { juce::ComboBox::textColourId, text }, { juce::ComboBox::outlineColourId, frame },
        { juce::ComboBox::buttonColourId, 0xffd3d3d3 }, { juce::ComboBox::arrowColourId, 0xff808080 },
        { juce::ComboBox::focusedOutlineColourId, focusedFrame },
        { skin::window::menuFill, menuGround }, { skin::window::menuOutline, 0xff808080 }, { skin::window::menuText, text },
        { skin::window::menuHover, menuMarked }, { skin::window::menuTextHover, 0xffffffff }, { skin::window::menuTextInactive, hint },
        { juce::ListBox::backgroundColourId, listGround }, { juce::ListBox::outlineColourId, frame }, { juce::ListBox::textColourId, text },
        { juce::TreeView::backgroundColourId, 0xffffffff }, { juce::TreeView::selectedItemBackgroundColourId, marked },
        { juce::Label::textColourId, text },
    };
    for (const auto& [id, colour] : settings)
        setColour (id, juce::Colour (colour));
}

juce::Font FormulaLook::getComboBoxFont (juce::ComboBox&) { return makeYaHeiFont (17.0f); }

// Only the thumb is drawn, half as wide as the scroll bar.
void FormulaLook::drawScrollbar (juce::Graphics& g, juce::ScrollBar&, int x, int y, int width, int height, bool vertical,
                                 int thumbStart, int thumbSize, bool over, bool down)
{
    if (thumbSize <= 0)
        return;
    const float thickness = (float) (vertical ? width : height);
    const auto thumb = vertical ? juce::Rectangle<int> (x, thumbStart, width, thumbSize) : juce::Rectangle<int> (thumbStart, y, thumbSize, height);
    g.setColour (juce::Colour (over || down ? scrollThumbOver : scrollThumb));
    g.fillRoundedRectangle (thumb.toFloat().reduced (thickness / 4), thickness / 4);
}

void drawFrame (juce::Graphics& g, juce::Rectangle<int> area, bool hasKeyboard)
{
    g.setColour (juce::Colour (hasKeyboard ? formulaColours::focusedFrame : formulaColours::frame));
    g.drawRect (area);
}

void drawPieces (juce::Graphics& g, std::initializer_list<TextPiece> pieces, juce::Rectangle<int> area)
{
    for (const auto& [text, colour] : pieces)
    {
        const int width = getTextWidth (g.getCurrentFont(), text);
        g.setColour (juce::Colour (colour));
        drawText (g, text, area.withWidth (std::min (width, area.getWidth())), juce::Justification::centredLeft);
        area.removeFromLeft (width);
    }
}

int getPiecesWidth (const juce::Font& font, std::initializer_list<TextPiece> pieces)
{
    int width = 0;
    for (const auto& piece : pieces)
        width += getTextWidth (font, piece.text);
    return width;
}

void CFormulaDrawButton::paintButton (juce::Graphics& g, bool over, bool down)
{
    auto fill = findColour (kind == dismiss ? skin::formula::cancelButton : skin::formula::button);
    auto textColour = findColour (kind == dismiss ? skin::formula::cancelText : skin::formula::buttonText);
    if (! isEnabled())
    {
        fill = findColour (skin::formula::buttonDisabled);
        textColour = findColour (skin::formula::disabledText);
    }
    else if (over)
        fill = fill.interpolatedWith (juce::Colours::black, down ? 0.36f : 0.2f);
    g.fillAll (fill);
    g.setColour (textColour);
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centred);
}

CCheckBox::CCheckBox() : juce::Button ({}) { setClickingTogglesState (true); }

void CCheckBox::paintButton (juce::Graphics& g, bool over, bool)
{
    const char* picture = "formula_edit_uncheck";
    if (getToggleState())
        picture = "formula_edit_checked";
    else if (over || hasKeyboardFocus (false))
        picture = "formula_edit_hang";
    g.drawImage (loadImageFile (picture), getLocalBounds().toFloat());
}

// What the compiler found wrong with a formula, and in which line. `line` counts from 0, users count from 1.
juce::String formatCompileMessage (int line, int code) { return "行"_s + juce::String (line + 1) + ", " + juce::String (getFormulaMessage (code)); }

// Shows how the test of a formula has ended. If there is no error, the formula has passed.
void CTestFormulaLabel::setResult (const juce::String& error)
{
    hasPassed = error.isEmpty();
    result = hasPassed ? "正确：编译测试通过"_s : "错误："_s + error;
    repaint();
}

// Once the formula's source has changed, "the test has passed" may be wrong and disappears. An error stays in sight while the user mends it.
void CTestFormulaLabel::sourceChanged()
{
    if (hasPassed)
        result.clear();
    repaint();
}

void CTestFormulaLabel::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    auto area = getLocalBounds().withTrimmedLeft (4);
    g.setFont (makeYaHeiFont (15.2f));
    drawPieces (g, { { "提示"_s, formulaColours::text }, { "(测试后方知结果)"_s, formulaColours::faintText } }, area.removeFromTop (getHeight() / 2));
    g.setFont (makeYaHeiFont (16.0f));
    g.setColour (juce::Colour (hasPassed ? formulaColours::good : formulaColours::bad));
    drawText (g, result, area, juce::Justification::centredLeft);
}

void CInputTipLabel::paint (juce::Graphics& g)
{
    const std::initializer_list<TextPiece> pieces { { "您还可以输入"_s, formulaColours::hint },
                                                    { juce::String (remaining), formulaColours::bad },
                                                    { "个字符"_s, formulaColours::hint } };
    g.setFont (makeYaHeiFont (16.0f));
    drawPieces (g, pieces, getLocalBounds().withTrimmedLeft (getWidth() - getPiecesWidth (g.getCurrentFont(), pieces) - 14));
}

// Shows what is wrong with the text in a field, and colours the field red. An empty error means that the text is in order: the tip disappears.
void CInputTipBox::showErrorUnder (juce::TextEditor& field, const juce::String& error)
{
    using namespace formulaColours;
    const bool isWrong = error.isNotEmpty();
    text = error;
    field.setColour (juce::TextEditor::outlineColourId, juce::Colour (isWrong ? errorFrame : frame));
    field.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (isWrong ? errorFrame : focusedFrame));
    field.setColour (juce::TextEditor::backgroundColourId, juce::Colour (isWrong ? errorGround : 0xffffffff));
    field.repaint();
    placeUnder (field);
    setVisible (isWrong);
    toFront (false);
    repaint();
}

// The tip is as large as the field and stands under it. Its pointer reaches up into the field.
void CInputTipBox::placeUnder (const juce::TextEditor& field)
{
    const auto areaUnderField = field.getBounds().translated (0, field.getHeight());
    setBounds (areaUnderField.withTop (areaUnderField.getY() - pointerHeight));
}

void CInputTipBox::paint (juce::Graphics& g)
{
    g.setColour (juce::Colour (formulaColours::errorFrame));
    juce::Path pointer;
    pointer.addTriangle (10, pointerHeight, 19, pointerHeight, 14, 0);
    g.fillPath (pointer);
    const auto body = getLocalBounds().withTrimmedTop (pointerHeight);
    g.fillRect (body);
    g.setColour (juce::Colours::white);
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, text, body.withTrimmedLeft (5), juce::Justification::centredLeft);
}

// How long the text would be without its selected part, which the next typed character replaces.
int getLengthWithoutSelection (const juce::TextEditor& editor) { return editor.getTotalNumChars() - editor.getHighlightedRegion().getLength(); }

// Limits what the user can type into the name of a formula or group. One character too many is let in, so that he sees an error.
juce::String CGroupInputFilter::filterNewText (juce::TextEditor& editor, const juce::String& newInput)
{
    static const auto forbidden = " `-=[]\\;',./~!@#$%^&*()_+{}:<>?\"|…￥·！—【】、：，。《》？”；’（）“‘\r\n\t"_s;
    if (newInput.containsAnyOf (forbidden))
        return refuseInput (editor);
    constexpr int lengthThatShowsError = maxNameCharacters + 1;
    const int room = lengthThatShowsError - getLengthWithoutSelection (editor);
    return newInput.substring (0, std::max (0, room));
}

void setUpNameField (CCustomTextEditor& field)
{
    field.setFont (makeYaHeiFont (16.0f));
    field.setInputFilter (new CGroupInputFilter, true);
    field.setEscapeAndReturnKeysConsumed (false);
}

// The names of the categories, and that of a group of our own indicators, can't be given to the user's groups.
bool isReservedGroupName (const juce::String& name)
{
    return name == "指标"_s || std::ranges::any_of (FormulaTypeNames, [&] (const auto& type) { return type.name == name; });
}

CModifiableTipDlg::CModifiableTipDlg (const juce::String& newQuestionTitle, const juce::String& title, CListener& newContent, int buttons)
    : CQZCommonDialog (title, &newContent, { .buttons = buttons }), questionTitle (newQuestionTitle), listener (newContent) {}

// Before unsaved changes are lost, the user is asked whether to save them. If he closes the question, the dialog stays open.
void CModifiableTipDlg::closeButtonPressed()
{
    if (! listener.hasChanges())
        return listener.discardChanges();                // There are none: this only ends the dialog.

    const SafePointer<juce::Component> alive (this);
    constexpr int yes = dialogOk, no = dialogCancel;
    const int answer = showTipDialog (TipKind::question, { .title = questionTitle, .message = "当前未保存，是否保存？"_s });
    if (alive == nullptr)
        return;
    if (answer == yes)
        listener.saveChanges();
    else if (answer == no)
        listener.discardChanges();
}

// The toolkit reports each double click on the window twice. Only the second report counts.
void CModifiableTipDlg::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.eventComponent != this)
        return;
    const bool isSecondReport = ++numReports % 2 == 0;
    if (isSecondReport)
        CQZCommonDialog::mouseDoubleClick (event);
}

namespace
{
class CTipDialog final : public FormulaPanel
{
public:
    CTipDialog (TipKind newKind, const TipText& textToShow)
        : kind (newKind), text (textToShow), confirm (juce::String::fromUTF8 (getStyle().confirm)),
          dismiss (juce::String::fromUTF8 (getStyle().dismiss), CFormulaDrawButton::dismiss)
    {
        confirm.onClick = [this] { endDialog (*this, dialogOk); };
        dismiss.onClick = [this] { endDialog (*this, dialogCancel); };
        addAndMakeVisible (confirm);
        if (dismiss.getButtonText().isNotEmpty())
            addAndMakeVisible (dismiss);
        confirm.setExplicitFocusOrder (1);
        setTitle (text.heading + text.message + text.highlight + text.tail);     // for screen readers
    }

    // Draws the heading, and the message in a line below it. Without a message, the heading stands lower.
    void paint (juce::Graphics& g) override
    {
        FormulaPanel::paint (g);
        constexpr int messageHeight = 20;
        const std::initializer_list<TextPiece> message { { text.message, black }, { text.highlight, formulaColours::orange }, { text.tail, black } };
        const auto font = makeYaHeiFont (16.0f);
        const int messageWidth = std::min (getPiecesWidth (font, message), getWidth() - 2 * gap);
        const int headingBottom = messageWidth > 0 ? getHeight() / 2 - messageHeight : getHeight() / 2;
        drawHeading (g, headingBottom);
        g.setFont (font);
        drawPieces (g, message, { (getWidth() - messageWidth) / 2, headingBottom + gap, messageWidth, messageHeight });
    }

    void resized() override
    {
        auto buttonRow = getLocalBounds().reduced (10).removeFromBottom (confirm.getHeight());
        if (dismiss.isVisible())
            dismiss.setBounds (buttonRow.removeFromRight (dismiss.getWidth() + gap).withTrimmedLeft (gap));
        confirm.setBounds (buttonRow.removeFromRight (confirm.getWidth()));
    }

private:
    static constexpr int gap = 10;
    static constexpr uint32_t black = 0xff000000;
    struct Style { const char* icon; uint32_t headingColour; bool hasLargeHeading; const char *confirm, *dismiss; };
    static constexpr Style styles[] {                    // in the order of TipKind. Without a text, there is no button
        { "success", formulaColours::good, true, "确 定", "" },
        { "fail", formulaColours::bad, true, "确 定", "" },
        { "warn", black, false, "是", "否" },
        { "success", formulaColours::good, true, "添 加", "取 消" },
    };

    // Draws the icon with the heading beside it. Both together stand in the middle between the left and the right side of the dialog.
    void drawHeading (juce::Graphics& g, int bottom) const
    {
        const auto& style = getStyle();
        const auto icon = loadImageFile (style.icon);
        g.setFont (makeYaHeiFont (style.hasLargeHeading ? (float) icon.getHeight() + 4.0f : 16.0f));
        g.setColour (juce::Colour (style.headingColour));
        const int width = icon.getWidth() + gap + getTextWidth (g.getCurrentFont(), text.heading);
        const juce::Rectangle<int> area (getWidth() / 2 - width / 2, bottom - icon.getHeight(), width, icon.getHeight());
        g.drawImageAt (icon, area.getX(), area.getY());
        drawText (g, text.heading, area.withTrimmedLeft (icon.getWidth() + gap), juce::Justification::centredLeft);
    }

    const Style& getStyle() const { return styles[(size_t) kind]; }

    const TipKind kind;
    const TipText& text;
    CFormulaDrawButton confirm, dismiss;
};
}

int showTipDialog (TipKind kind, const TipText& text)
{
    CTipDialog tip (kind, text);
    return runComponentInDialog (tip, text.title, { 360, 200 });
}
