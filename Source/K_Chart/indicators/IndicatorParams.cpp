#include "K_Chart/indicators/IndicatorParams.h"

#include "formula/FormulaStore.h"
#include "formula/Inputs.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextEditors.h"

namespace
{
constexpr uint32_t textColour = 0xff333333, rangeColour = 0xffa0a7b9, rowGround = 0xfffafafa, frameColour = 0xffa0a0a0, arrowGround = 0xffd5d5d5,
                   arrowOver = 0xff2289e7, scrollThumb = 0xff9c9fa9, rowsFrame = 0xff404040;
constexpr int rowHeight = 40, emptyHeight = 290, rowWidth = 340, margin = 20;

// The moving averages that the program brings along. The dialog shows their days as rows that can be turned on and off.
bool isAverages (const CFormula& formula)
{
    return juce::String (formula.getName()).equalsIgnoreCase ("MA") && CFormulaMgr::getInstance()->hasShippedText (formula);
}

// Whether a parameter may have this value. Its default value is permitted even if it lies outside the range for users.
bool fits (const FormulaParam& param, float value)
{
    return value == param.defaultValue || (value >= param.minimum && value <= param.maximum);   // NOLINT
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
    explicit ArrowButton (bool pointsUp) : juce::Button ({}), up (pointsUp) { setWantsKeyboardFocus (false); }

    void paintButton (juce::Graphics& g, bool over, bool down) override
    {
        const bool lit = over || down;
        g.fillAll (juce::Colour (lit ? arrowOver : arrowGround));
        const float marginX = std::max (4.0f, (float) getWidth() * 0.24f), marginY = std::max (3.0f, (float) getHeight() * 0.24f);
        const auto area = getLocalBounds().toFloat().reduced (1).reduced (marginX, marginY);
        const float tipY = up ? area.getY() : area.getBottom(), baseY = up ? area.getBottom() : area.getY();
        juce::Path arrow;
        arrow.startNewSubPath (area.getX(), baseY);
        arrow.lineTo (area.getCentreX(), tipY);
        arrow.lineTo (area.getRight(), baseY);
        g.setColour (lit ? juce::Colours::white : juce::Colour (frameColour));
        g.strokePath (arrow, juce::PathStrokeType (1.0f));
    }

private:
    const bool up;
};

class TickBox final : public juce::Button
{
public:
    TickBox() : juce::Button ({})
    {
        setClickingTogglesState (true);
        setWantsKeyboardFocus (false);
    }
    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        constexpr int normal = 21, lit = 22, ticked = 23;
        g.drawImage (getEmbeddedImage (getToggleState() ? ticked : over ? lit : normal), getLocalBounds().toFloat());
    }
};

// A number with arrows for one more and one less.
class Spinner final : public juce::Component
{
public:
    Spinner (const FormulaParam& parameter, float value) : param (parameter)
    {
        editor.setColour (juce::TextEditor::outlineColourId, juce::Colour (0xffe1e1e1));
        editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (frameColour));
        editor.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
        editor.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
        editor.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
        editor.setText (juce::String (formatParamValue (value)), false);
        editor.setEscapeAndReturnKeysConsumed (false);       // Escape closes the dialog
        editor.setSelectAllWhenFocused (true);               // what is typed takes the number's place, also after a complaint
        editor.onFocusLost = [this] { editor.moveCaretToEnd (false); };      // else the number would still look marked
        editor.onTextChange = [this] { textChanged(); };
        up.onClick = [this] { step (1); };
        down.onClick = [this] { step (-1); };
        for (auto* child : std::initializer_list<juce::Component*> { &editor, &up, &down })
            addAndMakeVisible (child);
    }

    std::function<void (float value)> onChange;
    void show (float value) { editor.setText (juce::String (formatParamValue (value)), false); }

    void resized() override
    {
        auto area = getLocalBounds();
        editor.setBounds (area.removeFromLeft ((int) (getWidth() * 0.78)));
        up.setBounds (area.removeFromTop (15).withTrimmedBottom (1));
        down.setBounds (area);
    }

private:
    // Runs at each key. The chart follows as soon as the text is a number that the parameter may have.
    void textChanged()
    {
        const auto typed = readTypedNumber (param, editor.getText());
        if (typed.result == TypedNumber::accepted)
            reportValue (typed.value);
        else if (typed.result == TypedNumber::refused)
            refuse (typed);
    }

    // Replaces a text that can't become a valid number, and tells the user why.
    void refuse (const TypedNumber& typed)
    {
        editor.setText (typed.replacement, false);
        if (typed.replacement.isNotEmpty())
            reportValue (typed.value);
        // The message waits for an answer. So it opens only when the key that was typed has been handled.
        juce::MessageManager::callAsync ([text = typed.complaint] { showPrompt (text); });
    }

    // One more or less, by the arrows beside the number.
    void step (int by)
    {
        const auto next = stepNumber (param, editor.getText(), by);
        if (next.result == TypedNumber::refused)
            return showPrompt (next.complaint);
        show (next.value);
        reportValue (next.value);
    }

    void reportValue (float value)
    {
        if (onChange)
            onChange (value);
    }

    const FormulaParam param;
    CCustomTextEditor editor;
    ArrowButton up { true }, down { false };
};
}

//======================================================================================================================
// Judges what the user has typed so far for a parameter: a valid number, the beginning of one, or a text to be refused.
TypedNumber readTypedNumber (const FormulaParam& param, const juce::String& text)
{
    const bool isNegative = text.startsWithChar ('-');
    const auto digits = isNegative ? text.substring (1) : text;
    const bool hasOnePointAtMost = digits.indexOfChar ('.') == digits.lastIndexOfChar ('.');
    const bool isNumber = digits.containsOnly ("0123456789.") && hasOnePointAtMost && ! digits.startsWithChar ('.');
    if (! isNumber || (isNegative && param.minimum >= 0))
        return { TypedNumber::refused, 0, "非法输入，请重新输入数字"_s };
    if (digits.isEmpty())
        return {};                                       // nothing to judge yet

    const float value = text.getFloatValue();
    if (fits (param, value))
        return { TypedNumber::accepted, value };
    if (value > param.maximum)
        return { TypedNumber::refused, param.defaultValue,
                 "超出了允许输入的最大值"_s + juce::String (formatParamValue (param.maximum)) + ",请重新输入"_s,
                 juce::String (formatParamValue (param.defaultValue)) };
    return {};                                           // too small so far, but more digits may follow
}

// The number after a click on the arrow up or down. An unfinished text, as the "3" of "30", leads to the nearest permitted number.
TypedNumber stepNumber (const FormulaParam& param, const juce::String& text, int by)
{
    const bool up = by > 0;
    const float next = text.getFloatValue() + (float) by;
    const float value = up ? std::max (next, param.minimum) : std::min (next, param.maximum);
    if (fits (param, value))
        return { TypedNumber::accepted, value };
    return { TypedNumber::refused, 0,
             (up ? "超出了允许输入的最大值"_s : "超出了允许输入的最小值"_s)
                 + juce::String (formatParamValue (up ? param.maximum : param.minimum)) + ",请重新输入"_s };
}

// The parameters of the moving averages are the days of each, and last of all how many of them are on. Those that are on stand first.
std::vector<AverageRow> readAverages (const CFormula& formula)
{
    std::vector<AverageRow> rows;
    for (size_t i = 0; i + 1 < formula.params.size(); ++i)
    {
        const float numberOfAveragesOn = formula.params.back().getValue();
        rows.push_back ({ formula.params[i].getValue(), (float) i < numberOfAveragesOn });
    }
    return rows;
}

// Sets the days of the moving averages, first of those that are on. The formula's last parameter tells it how many these are.
void writeAverages (CFormula& formula, const std::vector<AverageRow>& rows)
{
    auto sorted = rows;
    const auto firstOff = std::stable_partition (sorted.begin(), sorted.end(), [] (const auto& row) { return row.on; });
    for (size_t i = 0; i < sorted.size(); ++i)
        formula.params[i].userValue = sorted[i].days;
    formula.params.back().userValue = (float) std::distance (sorted.begin(), firstOff);
    formula.changed = true;
}

//======================================================================================================================
class CFormulaParamter::Tabs final : public juce::TabbedButtonBar
{
public:
    Tabs() : juce::TabbedButtonBar (TabsAtTop) {}
    void currentTabChanged (int, const juce::String& name) override { onChange (name); }
    std::function<void (const juce::String& name)> onChange;
};

class CFormulaParamter::Rows final : public juce::Component
{
public:
    Rows (const juce::String& indicator, std::function<void()> changed)
        : formula (CFormulaMgr::getInstance()->getFormula (indicator.toStdString())), onChanged (std::move (changed))
    {
        build();
    }

    void restoreDefaults()
    {
        if (formula == nullptr || rows.empty())
            return;
        for (auto& param : formula->params)
            param.userValue = param.defaultValue;
        formula->changed = true;
        build();
        reportChange();
    }

    void paint (juce::Graphics& g) override
    {
        if (! rows.empty())
            return;
        g.setColour (juce::Colour (textColour));
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, "本指标没有可设置的参数"_s, getLocalBounds(), juce::Justification::centred, true);
    }

    void resized() override
    {
        auto area = getLocalBounds().reduced (10, 11);
        for (auto& row : rows)
        {
            auto strip = area.removeFromTop (29);
            if (row->tick.isVisible())
                row->tick.setBounds (strip.removeFromLeft (29).reduced (7));
            row->name.setBounds (strip.removeFromLeft (50));
            row->spinner.setBounds (strip.removeFromLeft (90));
            row->range.setBounds (strip.withTrimmedLeft (16));
            area.removeFromTop (11);
        }
    }

private:
    struct Row
    {
        Row (const FormulaParam& param, float value) : spinner (param, value) {}
        TickBox tick;
        juce::Label name, range;
        Spinner spinner;
    };

    // Makes a row for each parameter of the indicator. Users can't change the parameters of the program's own special indicators.
    void build()
    {
        rows.clear();
        averages.clear();
        const bool mayChange = formula != nullptr && ! formula->isHouseIndicator() && ! formula->params.empty();
        if (mayChange)
        {
            if (isAverages (*formula))
                averages = readAverages (*formula);
            const size_t count = averages.empty() ? formula->params.size() : averages.size();
            for (size_t i = 0; i < count; ++i)
                addRow (i);
        }
        setSize (rowWidth, rows.empty() ? emptyHeight : rowHeight * (int) rows.size() + 11);
        resized();
        repaint();
    }

    void addRow (size_t i)
    {
        const auto& param = formula->params[i];
        auto& row = *rows.emplace_back (std::make_unique<Row> (param, param.getValue()));
        const auto name = averages.empty() ? juce::String (param.name) : "MA" + juce::String (i + 1);
        setUpLabel (row.name, name + ":", textColour, 18.0f);
        setUpLabel (row.range,
                    " (参数值："_s + juce::String (formatParamValue (param.minimum)) + "——"_s
                        + juce::String (formatParamValue (param.maximum)) + "）"_s,
                    rangeColour, 15.0f);
        row.range.setMinimumHorizontalScale (0.8f);
        row.spinner.onChange = [this, i] (float value) { valueChanged (i, value); };
        for (auto* child : std::initializer_list<juce::Component*> { &row.name, &row.spinner, &row.range })
            addAndMakeVisible (child);
        const bool canBeTurnedOff = ! averages.empty();
        if (! canBeTurnedOff)
            return;
        row.tick.setToggleState (averages[i].on, juce::dontSendNotification);
        row.tick.onClick = [this, i]
        {
            averages[i].on = rows[i]->tick.getToggleState();
            rows[i]->spinner.show (averages[i].days);    // the days that count, whatever was being typed
            writeAverages (*formula, averages);
            reportChange();
        };
        addAndMakeVisible (row.tick);
    }

    // The user has given the parameter in row i another value.
    void valueChanged (size_t i, float value)
    {
        if (averages.empty())
        {
            formula->params[i].userValue = value;
            formula->changed = true;
        }
        else
        {
            averages[i].days = value;
            writeAverages (*formula, averages);
        }
        reportChange();
    }

    void reportChange()
    {
        if (onChanged)
            onChanged();
    }

    const std::shared_ptr<CFormula> formula;
    const std::function<void()> onChanged;
    std::vector<std::unique_ptr<Row>> rows;
    std::vector<AverageRow> averages;                    // of MA; else empty
};

//======================================================================================================================
CFormulaParamter::CFormulaParamter() : tabs (std::make_unique<Tabs>()), restoreButton ("恢复默认值"_s), okButton ("确 定"_s)
{
    tabs->setColour (juce::TabbedButtonBar::tabOutlineColourId, juce::Colour (rowsFrame));
    tabs->onChange = [this] (const juce::String& name) { showRows (name); };
    viewport.setWantsKeyboardFocus (false);              // its rows have the keyboard
    viewport.setScrollBarThickness (13);
    viewport.setScrollBarsShown (true, false);
    viewport.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (scrollThumb));
    setUpLabel (hint, "修改参数可立即查看效果"_s, rangeColour, 16.0f);

    for (auto* button : { &restoreButton, &okButton })
    {
        button->setCornerSize (3.0f);
        button->setFont (makeYaHeiFont (16.0f));
    }
    constexpr struct { int id; uint32_t colour; } restoreColours[] {
        { skin::button::fill, rowGround }, { skin::button::text, textColour }, { skin::button::textHover, textColour },
        { skin::button::textOn, textColour }, { skin::button::frame, frameColour }, { skin::button::frameOn, frameColour } };
    for (const auto& [id, colour] : restoreColours)
        restoreButton.setColour (id, juce::Colour (colour));
    restoreButton.setColour (skin::button::fillHover, juce::Colour (rowGround).withMultipliedBrightness (0.9f));
    restoreButton.onClick = [this]
    {
        if (rows != nullptr)
            rows->restoreDefaults();
    };
    okButton.onClick = [this]
    {
        if (! CFormulaMgr::getInstance()->saveCustomParams())
            showPrompt ("参数保存失败"_s);
        endDialog (*this, dialogOk);
    };
    for (auto* child : std::initializer_list<juce::Component*> { tabs.get(), &viewport, &hint, &restoreButton, &okButton })
        addAndMakeVisible (child);
}

CFormulaParamter::~CFormulaParamter() = default;

void CFormulaParamter::setIndicatorTabs (const juce::StringArray& indicators)
{
    for (int i = 0; i < indicators.size(); ++i)
    {
        tabs->addTab (indicators[i], juce::Colours::white, i);
        tabs->getTabButton (i)->setColour (juce::TabbedButtonBar::tabOutlineColourId, juce::Colour (rowsFrame));
    }
}

// Shows the parameters of one indicator: the user has chosen its tab, or the dialog is about to open with it.
void CFormulaParamter::showRows (const juce::String& indicator)
{
    rows = std::make_unique<Rows> (indicator, [this]
    {
        if (onParamChanged)
            onParamChanged();
    });
    viewport.setViewedComponent (rows.get(), false);
    const bool isDialogOpen = isShowing();
    if (isDialogOpen)
        rows->grabKeyboardFocus();                       // the first number takes the keys, not the button that restores all
}

void CFormulaParamter::resized()
{
    auto area = getLocalBounds().reduced (margin);
    tabs->setBounds (area.removeFromTop (26));
    auto buttons = area.removeFromBottom (26);
    restoreButton.setBounds (buttons.removeFromLeft (100));
    okButton.setBounds (buttons.removeFromRight (70));
    hint.setBounds (area.removeFromBottom (30));
    viewport.setBounds (area);
}

// Return confirms the dialog while the cursor is in one of the numbers. A button that has the keyboard takes the key itself.
bool CFormulaParamter::keyPressed (const juce::KeyPress& key)
{
    const bool confirms = key == juce::KeyPress::returnKey;
    if (confirms)
        okButton.triggerClick();
    return confirms;
}

void CFormulaParamter::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (rowGround));
    g.fillRect (viewport.getBounds());
}

// The frame around the rows. Its upper edge is that of the tabs.
void CFormulaParamter::paintOverChildren (juce::Graphics& g)
{
    const auto area = viewport.getBounds();
    g.reduceClipRegion (area);
    g.setColour (juce::Colour (rowsFrame));
    g.drawRect (area.withTop (area.getY() - 1));
}

// Opens the dialog 指标参数设置 with a tab for each of the indicators, and returns when it is closed.
void showIndicatorParams (const juce::StringArray& indicators, std::function<void()> onChanged)
{
    CFormulaParamter content;
    content.setSize (398, 428);
    content.onParamChanged = std::move (onChanged);
    content.setIndicatorTabs (indicators);
    runComponentInDialog (content, "指标参数设置"_s, { 400, 460 });
}
