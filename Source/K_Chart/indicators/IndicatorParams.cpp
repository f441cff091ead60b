#include "K_Chart/indicators/IndicatorParams.h"

#include "formula/FormulaStore.h"
#include "formula/Inputs.h"
#include "widgets/Buttons.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextEditors.h"

namespace
{
constexpr uint32_t textColour = 0xff333333, rangeColour = 0xffa0a7b9, rowsBackground = 0xfffafafa, rowsFrame = 0xff404040, frameColour = 0xffa0a0a0,
                   editorFrame = 0xffe1e1e1, arrowBackground = 0xffd5d5d5, arrowUnderMouse = 0xff2289e7, scrollThumb = 0xff9c9fa9;
constexpr int rowHeight = 29, rowGap = 11, rowsWidth = 340, heightWithoutRows = 290;

// Whether a parameter may have this value. Its default value is permitted even if it lies outside the range for users.
bool isPermitted (const FormulaParam& param, float value)
{
    return value == param.defaultValue || (value >= param.minimum && value <= param.maximum);   // NOLINT
}

// limit: 最大值 (maximum) or 最小值 (minimum)
juce::String complainAbout (const juce::String& limit, float value)
{
    return "超出了允许输入的"_s + limit + juce::String (formatParamValue (value)) + ",请重新输入"_s;
}

void setUpLabel (juce::Label& label, const juce::String& text, uint32_t colour, float height)
{
    label.setText (text, juce::dontSendNotification);
    label.setFont (makeYaHeiFont (height));
    label.setColour (juce::Label::textColourId, juce::Colour (colour));
    label.setBorderSize ({});
    label.setJustificationType (juce::Justification::centredLeft);
}

class ArrowButton final : public juce::Button
{
public:
    explicit ArrowButton (bool isForMore) : juce::Button ({}), pointsUp (isForMore) { setWantsKeyboardFocus (false); }

    // An arrow head of two strokes, which leaves about a quarter of the button free at each side.
    void paintButton (juce::Graphics& g, bool isUnderMouse, bool isHeldDown) override
    {
        const bool isLit = isUnderMouse || isHeldDown;
        g.fillAll (juce::Colour (isLit ? arrowUnderMouse : arrowBackground));
        const float marginX = std::max (4.0f, (float) getWidth() * 0.24f), marginY = std::max (3.0f, (float) getHeight() * 0.24f);
        const auto arrowArea = getLocalBounds().toFloat().reduced (1).reduced (marginX, marginY);
        const float top = arrowArea.getY(), bottom = arrowArea.getBottom();
        juce::Path arrow;
        arrow.startNewSubPath (arrowArea.getX(), pointsUp ? bottom : top);
        arrow.lineTo (arrowArea.getCentreX(), pointsUp ? top : bottom);
        arrow.lineTo (arrowArea.getRight(), pointsUp ? bottom : top);
        g.setColour (isLit ? juce::Colours::white : juce::Colour (frameColour));
        g.strokePath (arrow, juce::PathStrokeType (1.0f));
    }

private:
    const bool pointsUp;
};

class TickBox final : public juce::Button
{
public:
    TickBox() : juce::Button ({})
    {
        setClickingTogglesState (true);
        setWantsKeyboardFocus (false);
    }
    void paintButton (juce::Graphics& g, bool isUnderMouse, bool) override
    {
        constexpr int emptyPicture = 21, litPicture = 22, tickedPicture = 23;
        const int untickedPicture = isUnderMouse ? litPicture : emptyPicture;
        g.drawImage (getEmbeddedImage (getToggleState() ? tickedPicture : untickedPicture), getLocalBounds().toFloat());
    }
};

class Spinner final : public juce::Component
{
public:
    // Makes the number field for a parameter of an indicator, with arrows for one more and one less beside it.
    Spinner (const FormulaParam& parameter, float value) : param (parameter)
    {
        editor.setColour (juce::TextEditor::outlineColourId, juce::Colour (editorFrame));
        editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (frameColour));
        editor.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
        editor.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
        editor.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
        editor.setEscapeAndReturnKeysConsumed (false);       // both keys close the dialog
        editor.setSelectAllWhenFocused (true);               // what the user types replaces the number
        editor.onFocusLost = [this] { editor.moveCaretToEnd (/*selecting*/ false); };    // the number no longer looks selected
        editor.onTextChange = [this] { textChanged(); };
        arrowUp.onClick = [this] { changeBy (1); };
        arrowDown.onClick = [this] { changeBy (-1); };
        show (value);
        for (auto* child : std::initializer_list<juce::Component*> { &editor, &arrowUp, &arrowDown })
            addAndMakeVisible (child);
    }

    std::function<void (float value)> onChange;
    void show (float value) { editor.setText (juce::String (formatParamValue (value)), false); }
    void resized() override
    {
        auto arrows = getLocalBounds();
        editor.setBounds (arrows.removeFromLeft ((int) (getWidth() * 0.78)));
        arrowUp.setBounds (arrows.removeFromTop (15).withTrimmedBottom (1));     // a pixel stays free between the arrows
        arrowDown.setBounds (arrows);
    }

private:
    // Runs at each key. The chart follows as soon as the text is a number that the parameter may have.
    void textChanged()
    {
        const auto typed = readTypedNumber (param, editor.getText());
        if (typed.result == TypedNumber::accepted)
            onChange (typed.value);
        else if (typed.result == TypedNumber::refused)
            refuse (typed);
    }

    // The user has typed something that can't become a valid number. This corrects it, and tells him why.
    void refuse (const TypedNumber& correction)
    {
        // Too large a number is replaced by the default value. For any other text, the replacement is empty: the field
        // is cleared, and the chart keeps using the last valid number.
        editor.setText (correction.replacement, false);
        const bool isReplacedByDefault = correction.replacement.isNotEmpty();
        if (isReplacedByDefault)
            onChange (correction.value);

        // The message waits for an answer. So it opens only when the key that was typed has been handled.
        juce::MessageManager::callAsync ([text = correction.complaint] { showPrompt (text); });
    }

    // The user clicked on one of the arrows: the number becomes greater or less by 1.
    void changeBy (int difference)
    {
        const auto changed = changeNumber (param, editor.getText(), difference);
        if (changed.result == TypedNumber::refused)
            return showPrompt (changed.complaint);
        show (changed.value);
        onChange (changed.value);
    }

    const FormulaParam param;
    CCustomTextEditor editor;
    ArrowButton arrowUp { true }, arrowDown { false };
};
}

// Whether a text is a number, or may become one when the user types on.
static bool isBeginningOfNumber (const juce::String& text, bool mayBeNegative)
{
    const bool isNegative = text.startsWithChar ('-');
    const auto digits = isNegative ? text.substring (1) : text;
    const bool hasOnePointAtMost = digits.indexOfChar ('.') == digits.lastIndexOfChar ('.');
    return digits.containsOnly ("0123456789.") && hasOnePointAtMost && ! digits.startsWithChar ('.') && (mayBeNegative || ! isNegative);
}

// Checks a number while the user types it as a parameter of an indicator. It is accepted, refused,
// or still unfinished: further digits may make it valid.
TypedNumber readTypedNumber (const FormulaParam& param, const juce::String& text)
{
    // The complaint asks the user to type a number.
    if (! isBeginningOfNumber (text, /*mayBeNegative*/ param.minimum < 0))
        return { .result = TypedNumber::refused, .complaint = "非法输入，请重新输入数字"_s };

    if (text.isEmpty() || text == "-")
        return { .result = TypedNumber::unfinished };
    const float value = text.getFloatValue();
    if (isPermitted (param, value))
        return { .result = TypedNumber::accepted, .value = value };

    // Too small a number may grow by further digits.
    if (value <= param.maximum)
        return { .result = TypedNumber::unfinished };

    // Too large a number is replaced by the default value. The complaint names the maximum (最大值).
    const auto complaint = complainAbout ("最大值"_s, param.maximum);
    const juce::String replacement (formatParamValue (param.defaultValue));
    return { .result = TypedNumber::refused, .value = param.defaultValue, .complaint = complaint, .replacement = replacement };
}

// Makes the value of a parameter greater or less, after a click on an arrow. A number outside its range jumps into it if the arrow leads there.
TypedNumber changeNumber (const FormulaParam& param, const juce::String& text, int difference)
{
    const bool isIncrease = difference > 0;
    float value = text.getFloatValue() + (float) difference;
    if (isIncrease && value < param.minimum)
        value = param.minimum;
    if (! isIncrease && value > param.maximum)
        value = param.maximum;
    if (isPermitted (param, value))
        return { .result = TypedNumber::accepted, .value = value };
    const auto complaint = isIncrease ? complainAbout ("最大值"_s, param.maximum) : complainAbout ("最小值"_s, param.minimum);
    return { .result = TypedNumber::refused, .complaint = complaint };
}

// Reads the moving averages from the parameters of their formula. The last parameter tells how many averages are on: the first ones.
std::vector<MovingAverage> readAverages (const CFormula& formula)
{
    const size_t numAverages = formula.params.size() - 1;
    const float numberOn = formula.params.back().getValue();
    std::vector<MovingAverage> averages;
    for (size_t i = 0; i < numAverages; ++i)
        averages.push_back ({ .days = formula.params[i].getValue(), .isOn = (float) i < numberOn });
    return averages;
}

// A moving average is the mean price of the last so many days. This function stores the averages that the user has
// chosen as parameters of their formula. The last parameter tells how many are on, so these have to come first.
void writeAverages (CFormula& formula, const std::vector<MovingAverage>& averages)
{
    auto sorted = averages;
    const auto firstOff = std::stable_partition (sorted.begin(), sorted.end(), [] (const auto& average) { return average.isOn; });
    for (size_t i = 0; i < sorted.size(); ++i)
        formula.params[i].userValue = sorted[i].days;
    const auto numberOn = std::distance (sorted.begin(), firstOff);
    formula.params.back().userValue = (float) numberOn;

    // The program saves only the parameters of formulas with this mark.
    formula.changed = true;
}

namespace
{
class Tabs final : public juce::TabbedButtonBar
{
public:
    Tabs() : juce::TabbedButtonBar (TabsAtTop) {}
    void currentTabChanged (int, const juce::String& name) override { onChange (name); }
    std::function<void (const juce::String& name)> onChange;
};

class Rows final : public juce::Component
{
public:
    Rows (const juce::String& indicator, std::function<void()> changed)
        : formula (CFormulaMgr::getInstance()->getFormula (indicator.toStdString())), onChanged (std::move (changed))
    {
        build();
    }
    void restoreDefaults()
    {
        if (rows.empty())                                // the user can't change this indicator
            return;
        for (auto& param : formula->params)
            param.userValue = param.defaultValue;
        formula->changed = true;
        build();
        onChanged();
    }
    void paint (juce::Graphics& g) override
    {
        if (! rows.empty())
            return;
        g.setColour (juce::Colour (textColour));
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, "本指标没有可设置的参数"_s, getLocalBounds(), juce::Justification::centred);
    }
    void resized() override
    {
        auto area = getLocalBounds().reduced (10, rowGap);
        for (auto& row : rows)
        {
            auto strip = area.removeFromTop (rowHeight);
            if (row->tickBox.isVisible())
                row->tickBox.setBounds (strip.removeFromLeft (rowHeight).reduced (7));
            row->name.setBounds (strip.removeFromLeft (50));
            row->spinner.setBounds (strip.removeFromLeft (90));
            row->range.setBounds (strip.withTrimmedLeft (16));
            area.removeFromTop (rowGap);
        }
    }

private:
    struct Row
    {
        Row (const FormulaParam& param, float value) : spinner (param, value) {}
        TickBox tickBox;                                 // only moving averages can be turned off
        juce::Label name, range;
        Spinner spinner;
    };

    // Makes a row for each parameter that the user may change. The averages of MA can also be turned on and off, unless he has edited its formula.
    void build()
    {
        rows.clear();
        averages.clear();
        const bool mayChange = formula != nullptr && ! formula->isHouseIndicator();      // the parameters of house indicators are fixed
        const bool isNamedMA = mayChange && juce::String (formula->getName()).equalsIgnoreCase ("MA");
        if (isNamedMA && CFormulaMgr::getInstance()->hasShippedText (*formula))
            addRowsOfAverages();
        else if (mayChange)
            for (size_t i = 0; i < formula->params.size(); ++i)
                addRow (i, formula->params[i].name);
        setSize (rowsWidth, getHeightOfRows());
        resized();                                       // also if the size is the same as before
        repaint();
    }
    void addRowsOfAverages()
    {
        averages = readAverages (*formula);
        for (size_t i = 0; i < averages.size(); ++i)
        {
            addRow (i, "MA" + juce::String (i + 1));
            addTickBox (i);
        }
    }
    int getHeightOfRows() const { return rows.empty() ? heightWithoutRows : (rowHeight + rowGap) * (int) rows.size() + rowGap; }
    void addRow (size_t i, const juce::String& name)
    {
        const auto& param = formula->params[i];
        auto& row = *rows.emplace_back (std::make_unique<Row> (param, param.getValue()));
        setUpLabel (row.name, name + ":", textColour, 18.0f);
        const auto minimum = juce::String (formatParamValue (param.minimum)), maximum = juce::String (formatParamValue (param.maximum));
        setUpLabel (row.range, " (参数值："_s + minimum + "——"_s + maximum + "）"_s, rangeColour, 15.0f);
        row.range.setMinimumHorizontalScale (0.8f);
        row.spinner.onChange = [this, i] (float value) { valueChanged (i, value); };
        for (auto* child : std::initializer_list<juce::Component*> { &row.name, &row.spinner, &row.range })
            addAndMakeVisible (child);
    }
    void addTickBox (size_t i)
    {
        auto& row = *rows[i];
        row.tickBox.setToggleState (averages[i].isOn, juce::dontSendNotification);
        row.tickBox.onClick = [this, i, &row]
        {
            averages[i].isOn = row.tickBox.getToggleState();
            discardUnfinishedNumber (i);
            writeAverages (*formula, averages);
            onChanged();
        };
        addAndMakeVisible (row.tickBox);
    }
    void discardUnfinishedNumber (size_t i) { rows[i]->spinner.show (averages[i].days); }

    // In a dialog, the user has changed a parameter of an indicator, such as the number of days that an average price
    // is calculated from. Each row of the dialog shows one parameter.
    void valueChanged (size_t row, float value)
    {
        // Most indicators have no `averages`. Their formulas have the parameters in the order of the rows.
        if (averages.empty())
        {
            formula->params[row].userValue = value;
            formula->changed = true;
        }
        else
        {
            // Each row is about one average price, which the user can turn on or off. In the formula, the averages that
            // are turned off stand behind all others. So writeAverages() sorts the averages when it stores them.
            averages[row].days = value;
            writeAverages (*formula, averages);
        }
        onChanged();
    }

    const std::shared_ptr<CFormula> formula;
    const std::function<void()> onChanged;
    std::vector<std::unique_ptr<Row>> rows;
    std::vector<MovingAverage> averages;                 // of the indicator MA; else empty
};

class CFormulaParamter final : public juce::Component
{
public:
    // The content of the dialog in which users change the parameters of indicators, such as the days of moving averages. Charts follow at once.
    CFormulaParamter()
    {
        tabs.setColour (juce::TabbedButtonBar::tabOutlineColourId, juce::Colour (rowsFrame));
        tabs.onChange = [this] (const juce::String& name) { showRows (name); };
        viewport.setWantsKeyboardFocus (false);              // keys are for the numbers in it
        viewport.setScrollBarThickness (13);
        viewport.setScrollBarsShown (true, false);
        viewport.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (scrollThumb));
        setUpLabel (hint, "修改参数可立即查看效果"_s, rangeColour, 16.0f);
        setUpLookOfButtons();
        restoreButton.onClick = [this] { if (rows != nullptr) rows->restoreDefaults(); };
        okButton.onClick = [this]
        {
            if (! CFormulaMgr::getInstance()->saveCustomParams())
                showPrompt ("参数保存失败"_s);
            endDialog (*this, dialogOk);
        };
        for (auto* child : std::initializer_list<juce::Component*> { &tabs, &viewport, &hint, &restoreButton, &okButton })
            addAndMakeVisible (child);
    }
    void setIndicatorTabs (const juce::StringArray& indicators)
    {
        for (int i = 0; i < indicators.size(); ++i)
        {
            tabs.addTab (indicators[i], juce::Colours::white, i);
            tabs.getTabButton (i)->setColour (juce::TabbedButtonBar::tabOutlineColourId, juce::Colour (rowsFrame));
        }
    }
    void resized() override
    {
        auto area = getLocalBounds().reduced (20);
        tabs.setBounds (area.removeFromTop (26));
        auto buttons = area.removeFromBottom (26);
        restoreButton.setBounds (buttons.removeFromLeft (100));
        okButton.setBounds (buttons.removeFromRight (70));
        hint.setBounds (area.removeFromBottom (30));
        viewport.setBounds (area);
    }
    bool keyPressed (const juce::KeyPress& key) override
    {
        if (key != juce::KeyPress::returnKey)
            return false;
        okButton.triggerClick();
        return true;
    }
    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::white);
        g.setColour (juce::Colour (rowsBackground));
        g.fillRect (viewport.getBounds());
    }

    // Paints a frame around the rows, but hides its upper edge, because the tabs have a line there.
    void paintOverChildren (juce::Graphics& g) override
    {
        const auto visibleArea = viewport.getBounds();
        const auto frameWithHiddenTop = visibleArea.withTop (visibleArea.getY() - 1);
        g.reduceClipRegion (visibleArea);
        g.setColour (juce::Colour (rowsFrame));
        g.drawRect (frameWithHiddenTop);
    }

    std::function<void()> onParamChanged;

private:
    // The button for the default values is pale, so that the OK button stands out.
    void setUpLookOfButtons()
    {
        for (auto* button : { &restoreButton, &okButton })
        {
            button->setCornerSize (3.0f);
            button->setFont (makeYaHeiFont (16.0f));
        }
        for (const int id : { skin::button::text, skin::button::textHover, skin::button::textOn })
            restoreButton.setColour (id, juce::Colour (textColour));
        for (const int id : { skin::button::frame, skin::button::frameOn })
            restoreButton.setColour (id, juce::Colour (frameColour));
        restoreButton.setColour (skin::button::fill, juce::Colour (rowsBackground));
        restoreButton.setColour (skin::button::fillHover, juce::Colour (rowsBackground).withMultipliedBrightness (0.9f));
    }

    // Shows the parameters of one indicator: the user has chosen its tab, or the dialog is about to open with it.
    void showRows (const juce::String& indicator)
    {
        rows = std::make_unique<Rows> (indicator, onParamChanged);
        viewport.setViewedComponent (rows.get(), false);
        if (isShowing())
            rows->grabKeyboardFocus();                       // so that the user can type the first number at once
    }

    Tabs tabs;
    juce::Viewport viewport;
    std::unique_ptr<Rows> rows;
    juce::Label hint;
    CHvButton restoreButton { "恢复默认值"_s }, okButton { "确 定"_s };
};
}

// Opens the dialog 指标参数设置 with a tab for each of the indicators, and returns when it is closed.
void showIndicatorParams (const juce::StringArray& indicators, std::function<void()> onChanged)
{
    CFormulaParamter content;
    content.setSize (398, 428);
    content.onParamChanged = std::move (onChanged);
    content.setIndicatorTabs (indicators);
    runComponentInDialog (content, "指标参数设置"_s);
}
