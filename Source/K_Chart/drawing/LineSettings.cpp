#include "K_Chart/drawing/LineSettings.h"

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/drawing/StyleControls.h"
#include "K_Chart/drawing/ToolTable.h"
#include "QZ_Common/MessageThread.h"
#include "constants/Labels.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextEditors.h"

namespace
{
const juce::Colour textColour (0xff333333), white (0xfffafafa);
const auto placeholder = "输入文字"_s;

// The controls for the style of one tool. They change its first object; the window carries that to the others.
class CLinePropty_Component : public juce::Component
{
public:
    explicit CLinePropty_Component (Line_Data& editedDrawing) : drawing (editedDrawing) {}

    std::function<void()> onChange, onHideOrShow;

protected:
    // A row of controls, each with its width, behind a caption.
    void addRow (const juce::String& caption, std::initializer_list<std::pair<juce::Component*, int>> controls)
    {
        auto label = std::make_unique<juce::Label> (juce::String(), caption);
        label->setFont (makeYaHeiFont (16.0f));
        label->setColour (juce::Label::textColourId, textColour);
        addAndMakeVisible (*label);
        for (const auto& [control, width] : controls)
            addAndMakeVisible (control);
        rows.push_back ({ std::move (label), { controls } });
    }

    // Places all rows below each other, and returns where the room below them begins.
    int layOutRows (int rowHeight, int captionWidth)
    {
        constexpr int controlHeight = 24, margin = 20, gap = 5;
        int y = margin;
        for (const auto& row : rows)
        {
            row.label->setBounds (margin, y, captionWidth, controlHeight);
            int x = margin + captionWidth + gap;
            for (const auto& [control, width] : row.controls)
            {
                control->setBounds (x, y, width, controlHeight);
                x += width + gap;
            }
            y += rowHeight;
        }
        return y;
    }

    // Makes a toggle that changes the drawing. change: changes it after the toggle was turned on or off.
    void prepareToggle (juce::ToggleButton& toggle, bool on, std::function<void (bool on)> change)
    {
        toggle.setColour (juce::ToggleButton::textColourId, textColour);
        toggle.setToggleState (on, juce::dontSendNotification);
        toggle.onClick = [&toggle, change = std::move (change)] { change (toggle.getToggleState()); };
    }

    Line_Data& drawing;

private:
    struct Row { std::unique_ptr<juce::Label> label; std::vector<std::pair<juce::Component*, int>> controls; };
    std::vector<Row> rows;
};

class LineStylePanel final : public CLinePropty_Component
{
public:
    // Controls for the colour, width and dashes of the lines that a tool draws, and for hiding them.
    explicit LineStylePanel (Line_Data& editedDrawing) : CLinePropty_Component (editedDrawing)
    {
        colour.setColour (inPresentSkin (drawing.style.colour));
        colour.onColour = [this] (juce::Colour chosen)
        {
            drawing.style.colour = chosen.getARGB();
            colour.setColour (inPresentSkin (drawing.style.colour));
            onChange();
        };
        constexpr int groupOfWidths = 1;                 // choosing a width turns off the others of its group
        for (size_t i = 0; i < widths.size(); ++i)
        {
            const int pixels = (int) i + 1;
            widths[i].setButtonText (LineWidthNames[i]);
            widths[i].setRadioGroupId (groupOfWidths);
            prepareToggle (widths[i], juce::roundToInt (drawing.style.thick) == pixels, [this, pixels] (bool on)
            {
                if (on)
                    drawing.style.thick = (float) pixels;
                onChange();
            });
        }
        for (const auto mode : { LineMode::solid, LineMode::dashDot, LineMode::dashed })
            lineModes.addItem (LineStyleNames[(int) mode - 1], (int) mode);      // the modes count from 1
        lineModes.setJustificationType (juce::Justification::centred);
        lineModes.setSelectedId ((int) drawing.style.lineMode, juce::dontSendNotification);
        lineModes.onChange = [this] { drawing.style.lineMode = (LineMode) lineModes.getSelectedId(); onChange(); };
        prepareToggle (hidden, drawing.isHidden, [this] (bool on) { drawing.isHidden = on; onHideOrShow(); onChange(); });

        addRow ("颜色"_s, { { &colour, 24 } });
        addRow ("粗细"_s, { { &widths[0], 50 }, { &widths[1], 50 }, { &widths[2], 50 } });
        addRow ("线型"_s, { { &lineModes, 140 } });
        addRow ("隐藏"_s, { { &hidden, 80 } });
    }

    void resized() override { layOutRows (44, 45); }

private:
    ColorButton colour;
    std::array<juce::ToggleButton, 3> widths;
    juce::ComboBox lineModes;
    juce::ToggleButton hidden { "隐藏线"_s };
};

class Set_TextDialog final : public CLinePropty_Component
{
public:
    // Controls for a note on the chart: its text, font and colours, and whether it is hidden.
    explicit Set_TextDialog (Line_Data& editedDrawing) : CLinePropty_Component (editedDrawing)
    {
        offerFonts();
        textSwatch.onColour = [this] (juce::Colour chosen) { changeStyle ([&] { drawing.style.colour = chosen.getARGB(); }); };
        backgroundSwatch.onColour = [this] (juce::Colour chosen) { changeStyle ([&] { drawing.style.backgroundColour = chosen.getARGB(); }); };
        prepareToggle (bold, drawing.style.font.isBold(), [this] (bool on) { changeStyle ([&] { drawing.style.font.setBold (on); }); });
        prepareToggle (hidden, drawing.isHidden, [this] (bool on) { drawing.isHidden = on; onChange(); });

        addRow ("字体字号"_s, { { &faces, 80 }, { &sizes, 80 } });
        addRow ("颜色双项"_s, { { &textLabel, 50 }, { &textSwatch, 24 }, { &backgroundLabel, 50 }, { &backgroundSwatch, 24 } });
        addRow ("字体效果"_s, { { &bold, 60 } });
        addRow ("隐藏文字"_s, { { &hidden, 60 } });

        addTextEditor();
        showStyle();
        callLater (text, [this]                          // once the window is there
        {
            if (text.isShowing())
                text.grabKeyboardFocus();
        });
    }

    void resized() override
    {
        const int endOfRows = layOutRows (30, 80);
        text.setBounds (getLocalBounds().withTop (endOfRows).reduced (20, 0).withTrimmedBottom (10));
    }

private:
    // Offers the fonts and their sizes, and selects those of the note. The toolkit numbers the entries of a list from 1.
    void offerFonts()
    {
        const auto& font = drawing.style.font;
        for (int i = 0; i < (int) std::size (FontNames); ++i)
        {
            faces.addItem (FontNames[i], i + 1);
            if (font.getTypefaceName() == juce::String (FontNames[i]))
                faces.setSelectedId (i + 1, juce::dontSendNotification);
        }
        for (int i = 0; i < (int) std::size (FontSizeNames); ++i)
        {
            sizes.addItem (FontSizeNames[i], i + 1);
            if (juce::roundToInt (font.getHeight()) == getPixels (i))
                sizes.setSelectedId (i + 1, juce::dontSendNotification);
        }
        faces.setTextWhenNothingSelected (FontNames[0]);
        sizes.setTextWhenNothingSelected (FontSizeNames[1]);
        for (auto* choice : { &faces, &sizes })
            choice->setJustificationType (juce::Justification::centred);
        faces.onChange = [this] { changeStyle ([this] { drawing.style.font.setTypefaceName (faces.getText()); }); };
        sizes.onChange = [this] { changeStyle ([this] { drawing.style.font.setHeight ((float) getPixels (sizes.getSelectedItemIndex())); }); };
    }

    // Adds the field in which the user writes the text of a note on the chart.
    void addTextEditor()
    {
        text.showSeveralLines();
        text.setReturnKeyStartsNewLine (true);

        // The Escape key closes the dialog, so the field must not keep this key for itself.
        text.setEscapeAndReturnKeysConsumed (false);

        // The field is the first part of the dialog to get the keyboard.
        text.setExplicitFocusOrder (1);

        constexpr int mostCharacters = 200;
        text.setInputRestrictions (mostCharacters);
        text.setColour (juce::TextEditor::outlineColourId, juce::Colour (0xff808080));

        // On the chart, a note without text shows a placeholder. Here, the field is empty instead.
        if (drawing.text != placeholder)
            text.setText (drawing.text, /*sendTextChangeMessage*/ false);
        text.onTextChange = [this] { drawing.text = text.getText(); onChange(); };
        addAndMakeVisible (text);
    }

    // The height of a font by its place in the list of sizes: "5号" is 15 pixels high. -1, nothing chosen, counts as the first one.
    static int getPixels (int size) { return juce::String (FontSizeNames[std::max (0, size)]).getIntValue() + 10; }

    // Changes the style of the note, for instance its colour, and shows the note as it looks now.
    template <typename Change> void changeStyle (Change change)
    {
        change();
        showStyle();
        onChange();
    }

    // Shows the text of the note here as it looks on the chart, and its colours in the two swatches.
    void showStyle()
    {
        const auto ink = getInk (drawing.style);
        textSwatch.setColour (ink);
        backgroundSwatch.setColour (juce::Colour (drawing.style.backgroundColour));
        text.applyFontToAllText (drawing.style.font);
        text.applyColourToAllText (ink);
        const bool hasBackground = drawing.style.backgroundColour != 0;
        const auto colourOfWindow = findColour (juce::ResizableWindow::backgroundColourId);
        text.setColour (juce::TextEditor::backgroundColourId, hasBackground ? juce::Colour (drawing.style.backgroundColour) : colourOfWindow);
        text.repaint();
    }

    juce::ComboBox faces, sizes;
    ColorButton textSwatch, backgroundSwatch;
    juce::Label textLabel { {}, "字体色"_s }, backgroundLabel { {}, "背景色"_s };
    juce::ToggleButton bold { "加粗"_s }, hidden { "隐藏"_s };
    CCustomTextEditor text;
};

class CSet_Line final : public juce::Component, private juce::ListBoxModel
{
public:
    // A dialog that changes the style, such as the colours, of what the user has drawn on a chart. He chooses a tool
    // from a list, such as the one for ellipses, and changes all drawings that were made with this tool.
    explicit CSet_Line (CLine_Manager& drawingsOnChart) : manager (&drawingsOnChart)
    {
        // Notes are an exception: each has its own text, so only the note that is selected on the chart can be changed.
        const auto selected = drawingsOnChart.getSelectedLine();
        for (const auto& drawing : drawingsOnChart.getCurrentLines())
            if (canBeChanged (drawing, selected))
                addEditableDrawing (drawing);

        // The list has one drawing of each tool. The tool of the selected drawing is chosen at first.
        exampleOfEachTool = chooseExampleOfEachTool (selected);
        addControls();
        selectToolOf (selected);
    }

    // Unless the user has confirmed his changes, all drawings become again what they were. A note without text gets a text that asks for one.
    ~CSet_Line() override
    {
        list.setModel (nullptr);
        for (size_t i = 0; i < editableDrawings.size(); ++i)
        {
            auto& line = *editableDrawings[i];
            if (! isConfirmed)
                line = originals[i];
            if (line.id == textNote && line.text.isEmpty())
                line.text = placeholder;
        }
        if (manager != nullptr)
            manager->saveLines();
        setLookAndFeel (nullptr);
    }

    bool isEmpty() const { return exampleOfEachTool.isEmpty(); }

    void paint (juce::Graphics& g) override { g.fillAll (white); }

    void resized() override
    {
        auto area = getLocalBounds();
        list.setBounds (area.removeFromLeft (100));
        const auto buttons = area.removeFromBottom (40);
        ok.setBounds (buttons.getRight() - 160, buttons.getY(), 70, 30);
        cancel.setBounds (buttons.getRight() - 80, buttons.getY(), 70, 30);
        if (stylePanel != nullptr)
            stylePanel->setBounds (area);
    }

private:
    // Notes have their own texts, so they don't change together. Only the selected note can be changed.
    static bool canBeChanged (const std::shared_ptr<Line_Data>& drawing, const std::shared_ptr<Line_Data>& selected)
    {
        const bool isNote = drawing->id == textNote;
        return ! isNote || drawing == selected;
    }

    // Lets the user change a drawing here, and remembers how it was.
    void addEditableDrawing (const std::shared_ptr<Line_Data>& line) { editableDrawings.push_back (line); originals.push_back (*line); }

    void addControls()
    {
        setLookAndFeel (&look);
        list.setColour (juce::ListBox::backgroundColourId, juce::Colour (0xffcccccc));
        list.setRowHeight (34);
        list.getViewport()->setScrollBarThickness (11);
        addAndMakeVisible (list);
        addDialogButtons (*this, ok, cancel);
        ok.onClick = [this] { confirm(); };
        setSize (420, 310);
    }

    // Selects the tool of a drawing in the list, or the first tool if there is no such drawing.
    void selectToolOf (const std::shared_ptr<Line_Data>& drawing)
    {
        const int rowOrMinus1 = exampleOfEachTool.indexOf (drawing);
        list.selectRow (std::max (0, rowOrMinus1));
    }

    // Chooses one drawing of each tool, whose style the user will see and change: the selected drawing, or else the first of the tool.
    juce::Array<std::shared_ptr<Line_Data>> chooseExampleOfEachTool (const std::shared_ptr<Line_Data>& selected) const
    {
        juce::Array<std::shared_ptr<Line_Data>> chosen;
        for (const auto& line : editableDrawings)
        {
            const auto sameTool = std::ranges::find_if (chosen, [&line] (const auto& other) { return other->hasSameTool (*line); });
            if (sameTool == chosen.end())
                chosen.add (line);
            else if (line == selected)
                *sameTool = selected;
        }
        return chosen;
    }

    // Keeps the user's changes and closes the dialog.
    void confirm()
    {
        isConfirmed = true;
        for (const auto& drawing : exampleOfEachTool)
            LineOptionMgr::getInstance()->setOption (/*toolId*/ drawing->id, drawing->style);        // for the next drawings of this tool
        if (manager != nullptr)
            for (const auto& drawing : changedDrawings)
                manager->restyleAllOfTool (*drawing, /*copiesVisibility*/ hiddenOrShownDrawings.contains (drawing));
        endDialog (*this, dialogOk);
    }

    int getNumRows() override { return exampleOfEachTool.size(); }
    juce::MouseCursor getMouseCursorForRow (int) override { return juce::MouseCursor::PointingHandCursor; }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool isSelected) override
    {
        if (! juce::isPositiveAndBelow (row, getNumRows()))
            return;
        if (isSelected)
            g.fillAll (white);
        g.setColour (textColour);
        g.setFont (makeYaHeiFont (18.0f));
        const int toolId = exampleOfEachTool[row]->id;   // Each row stands for a drawing tool.
        drawText (g, nameOf (*findTool (toolId)), 0, 0, width, height, juce::Justification::centred);
    }

    // The user has selected a drawing tool in the list, or none. Then the row is -1.
    void selectedRowsChanged (int row) override
    {
        if (juce::isPositiveAndBelow (row, getNumRows()))
            showControlsFor (exampleOfEachTool[row]);
    }

    // Shows the controls for the style of a drawing. The other drawings of the same tool change together with this one.
    void showControlsFor (const std::shared_ptr<Line_Data>& drawing)
    {
        stylePanel = makeStylePanel (*drawing);
        stylePanel->onChange = [this, drawing] { showChange (drawing); };
        stylePanel->onHideOrShow = [this, drawing] { alsoHideOrShowOthersLike (drawing); };
        addAndMakeVisible (*stylePanel);
        resized();
    }

    // The user has hidden a drawing, or shown it again. From now on, the tool's other drawings are hidden or shown,
    // too, when they get the style of this one. After a change of colour alone, hidden drawings stay hidden.
    void alsoHideOrShowOthersLike (const std::shared_ptr<Line_Data>& drawing) { hiddenOrShownDrawings.insert (drawing); }

    static std::unique_ptr<CLinePropty_Component> makeStylePanel (Line_Data& edited)
    {
        if (edited.id != textNote)                       // the id of the tool
            return std::make_unique<LineStylePanel> (edited);
        auto panel = std::make_unique<Set_TextDialog> (edited);
        panel->setExplicitFocusOrder (1);                // The keyboard goes to the text of the note, not to the list.
        return panel;
    }

    // Shows on the chart what the user has changed. All drawings of a tool change together, except for notes.
    void showChange (const std::shared_ptr<Line_Data>& edited)
    {
        if (edited->id != textNote)
            changeAllLike (edited);
        if (manager != nullptr)
            manager->relayoutLines();
    }

    // The user has changed the look of a drawing. This gives the same look to all drawings on the chart that were made
    // with the same tool.
    void changeAllLike (const std::shared_ptr<Line_Data>& edited)
    {
        // The tool may also have drawings that this chart can't show at present, such as those for weekly prices. They
        // get the new look only when the user presses OK. Until then, this set remembers the drawing with the new look.
        changedDrawings.insert (edited);

        // The tool's drawings on this chart change at once. They are only hidden or shown if the user has done that
        // with `edited`.
        const bool copiesVisibility = hiddenOrShownDrawings.contains (edited);
        for (const auto& line : editableDrawings)
            if (line->hasSameTool (*edited))
                line->copyStyle (*edited, copiesVisibility);
    }

    juce::WeakReference<CLine_Manager> manager;
    LoginLookAndFeel look;                               // dark on white
    juce::Array<std::shared_ptr<Line_Data>> exampleOfEachTool;                   // the selected one, or else the first
    std::vector<std::shared_ptr<Line_Data>> editableDrawings;
    std::vector<Line_Data> originals;                    // what each of editableDrawings was before
    std::set<std::shared_ptr<Line_Data>> changedDrawings, hiddenOrShownDrawings;       // by the user
    juce::ListBox list { {}, this };
    std::unique_ptr<CLinePropty_Component> stylePanel;
    CHvButton ok { "确 定"_s }, cancel { "取 消"_s };
    bool isConfirmed = false;
};

class DeleteLineComponent final : public juce::Component
{
public:
    DeleteLineComponent()
    {
        addDialogButtons (*this, ok, cancel);
        setSize (360, 170);
    }

    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::white);
        g.setColour (textColour);
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, "确定要删除所有画线吗？"_s, getLocalBounds().withTrimmedBottom (40), juce::Justification::centred);
    }

    void resized() override
    {
        ok.setBounds (200, getHeight() - 40, 70, 30);
        cancel.setBounds (getWidth() - 80, getHeight() - 40, 70, 30);
    }

private:
    CHvButton ok { "确 定"_s }, cancel { "取 消"_s };
};
}

// Opens the window for the looks of the drawings on a chart. If there are no drawings, the window says so.
void showLineSettings (CLine_Manager& drawings)
{
    CSet_Line settings (drawings);
    if (! settings.isEmpty())
    {
        runComponentInDialog (settings, "画线设置"_s, { 420, 300 });
        return;
    }
    juce::Label nothing ({}, "抱歉,暂时没有画线需要设置。"_s);
    nothing.setJustificationType (juce::Justification::centred);
    nothing.setFont (makeYaHeiFont (18.0f));
    nothing.setColour (juce::Label::backgroundColourId, white);
    nothing.setColour (juce::Label::textColourId, textColour);
    nothing.setSize (420, 270);
    runComponentInDialog (nothing, "画线设置"_s, { 420, 300 });
}

bool askToDeleteAllLines()
{
    DeleteLineComponent question;
    return runComponentInDialog (question, "提示"_s, { 360, 200 }) == dialogOk;
}
