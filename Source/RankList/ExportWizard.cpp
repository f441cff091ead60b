#include "RankList/ExportWizard.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Text.h"
#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Columns.h"
#include "platform/file_dialog/FileDialog.h"
#include "widgets/Buttons.h"
#include "widgets/Dialogs.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/TextEditors.h"

static bool isCodeOrName (const juce::String& columnKey) { return columnKey == "DaiMa" || columnKey == "MingCheng"; }

// A list only has quotes for its rows on screen. All rows are exported if the user has chosen nothing but code and name, which need no quotes.
bool exportsAllRows (const juce::StringArray& columnKeys) { return std::ranges::all_of (columnKeys, isCodeOrName); }

// What a list shows of a security in one column. Codes are written with their market ("SH600000"), which the list leaves out.
static juce::String getExportedValue (CQuotationViewBase& view, const std::string& code, const juce::String& columnKey)
{
    if (columnKey == "DaiMa")
        return juce::String (code);
    constexpr int anyRow = 0;                            // row numbers aren't exported
    const auto cell = view.createCell (code, columnKey, anyRow);
    return cell != nullptr ? cell->text : juce::String();
}

// Makes the text of the file to which the user exports a list: the titles of the columns that he has chosen, and then
// a line for each row. Tabs separate the columns in a .txt file, and commas in any other.
juce::String makeExportText (CQuotationViewBase& view, const juce::StringArray& columnKeys, const juce::File& target)
{
    const juce::juce_wchar separator = target.hasFileExtension ("txt") ? '\t' : ',';
    juce::String text;
    for (const auto& key : columnKeys)
        if (const auto* column = findColumnByKey (key))
            text << juce::String (column->title) << separator;
    text << "\n";

    // The list knows prices and the like only for the rows on screen, so only these are exported. All rows are
    // exported if the user has chosen no other columns than code and name.
    const auto rows = exportsAllRows (columnKeys) ? view.getModel().getAllRows() : view.getModel().getVisibleRows();
    for (const auto& row : rows)
    {
        for (const auto& key : columnKeys)
            text << getExportedValue (view, row.code, key) << separator;
        text << "\n";
    }
    return text;
}

namespace
{
const juce::Colour dark (0xff333333), grey (0xff666666), boxFill (0xfffafafa), boxFrame (0xfff0f0f0);

constexpr int margin = 20;                               // on both sides of a page

// Each page of the wizard has a heading, and below it a grey box for its content.
void drawHeadingAndBox (juce::Graphics& g, const juce::String& heading, int headingTop, juce::Rectangle<int> box)
{
    constexpr int headingWidth = 340, headingHeight = 30;
    g.setColour (dark);
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, heading, margin, headingTop, headingWidth, headingHeight, juce::Justification::centredLeft);

    g.setColour (boxFill);
    g.fillRect (box);
    g.setColour (boxFrame);
    g.drawRect (box);
}

class CSelectFile final : public juce::Component
{
public:
    CSelectFile()
    {
        path.setEscapeAndReturnKeysConsumed (false);     // Escape closes the dialog, Return means "next"
        path.setText (juce::File::getSpecialLocation (juce::File::userDesktopDirectory).getChildFile ("table").getFullPathName());
        browse.onClick = [this] { chooseFile(); };
        browse.setMouseClickGrabsKeyboardFocus (false);  // otherwise Return would open the dialog for files again
        type.setLookAndFeel (&look);
        type.addItem ("Excel文件"_s, tableFile);
        type.addItem ("txt文件"_s, textFile);
        type.setSelectedId (tableFile, juce::dontSendNotification);
        for (auto* child : std::initializer_list<juce::Component*> { &path, &browse, &type })
            addAndMakeVisible (child);
    }
    ~CSelectFile() override { type.setLookAndFeel (nullptr); }

    // Asks whether to create or replace the file that the user has chosen. No file: he hasn't agreed, or has typed no full path.
    juce::File askForFile() const
    {
        const auto name = withoutEnding (path.getText().trim());
        if (! juce::File::isAbsolutePath (name) || name.endsWithChar ('/'))
        {
            showQZMessageBox ("提示"_s, "请输入完整的文件路径"_s);
            return {};
        }
        const juce::File file (name + (type.getSelectedId() == tableFile ? ".csv" : ".txt"));
        const auto question = file.exists() ? "文件已存在，是否覆盖？"_s : "路径文件不存在，是否创建？"_s;
        return askOkOrCancel ("提示"_s, question) == dialogOk ? file : juce::File();
    }

    void paint (juce::Graphics& g) override
    {
        drawHeadingAndBox (g, "导出到文件："_s, 12, getLocalBounds().reduced (margin, 0).withTrimmedTop (85).withTrimmedBottom (17));
        g.setColour (grey);
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, "请选择导出类型"_s, 0, type.getY() - 28, getWidth(), 25, juce::Justification::centred);
    }

    void resized() override
    {
        auto pathAndButton = getLocalBounds().reduced (margin, 0).withTrimmedTop (47).withHeight (28);
        browse.setBounds (pathAndButton.removeFromRight (80));
        path.setBounds (pathAndButton.withTrimmedRight (6));
        type.setBounds (getLocalBounds().reduced (145, 0).withTrimmedTop (183).withHeight (30));
    }

private:
    enum FileTypeId { tableFile = 1, textFile };

    struct FileType final : juce::ComboBox
    {
        // Return means "next" in this dialog. The box leaves it to the dialog, instead of opening its choices.
        bool keyPressed (const juce::KeyPress& key) override { return key != juce::KeyPress::returnKey && ComboBox::keyPressed (key); }
    };

    // The chosen type decides on the file's ending.
    static juce::String withoutEnding (const juce::String& path)
    {
        return path.endsWithIgnoreCase (".csv") || path.endsWithIgnoreCase (".txt") ? path.dropLastCharacters (4) : path;
    }

    void chooseFile()
    {
        const platform::FileQuestion question { .title = "导出到文件"_s, .start = juce::File (path.getText()),
                                                .kinds = { { "表格和文本"_s, "*.txt;*.csv" } }, .toSave = true };
        fileDialog = std::make_unique<platform::FileDialog> (*this, question, [this] (const juce::File& chosen)
        {
            path.setText (withoutEnding (chosen.getFullPathName()));
        });
    }

    LoginLookAndFeel look;
    std::unique_ptr<platform::FileDialog> fileDialog;
    CCustomTextEditor path;
    CHvButton browse { "浏览"_s };
    FileType type;
};

class CSelsectData final : public juce::Component
{
public:
    // Offers the columns of a list. A click never takes the keyboard: Return means "next" in this dialog.
    explicit CSelsectData (CQuotationViewBase& view)
    {
        const auto& columns = view.getTable().getView().getColumnLayout();
        for (const int id : columns.getOrder())
            addToggle (columns.find (id)->record);

        viewport.setWantsKeyboardFocus (false);
        viewport.setViewedComponent (&list, false);
        viewport.setScrollBarsShown (true, false);
        viewport.setScrollBarThickness (scrollBarWidth);
        all.onClick = [this] { tickAll (true); };
        none.onClick = [this] { tickAll (false); };
        for (auto* child : std::initializer_list<juce::Component*> { &viewport, &all, &none })
            addAndMakeVisible (child);
        for (auto* part : std::initializer_list<juce::Component*> { this, &viewport, &viewport.getVerticalScrollBar(), &list, &all, &none })
            part->setMouseClickGrabsKeyboardFocus (false);
    }

    juce::StringArray getKeys() const
    {
        juce::StringArray keys;
        for (const auto& toggle : toggles)
            if (toggle->getToggleState())
                keys.add (toggle->getComponentID());
        return keys;
    }

    void paint (juce::Graphics& g) override
    {
        const auto heading = exportsAllRows (getKeys()) ? "导出股票数据:"_s : "导出当前屏幕内数据："_s;
        drawHeadingAndBox (g, heading, 24, getLocalBounds().reduced (margin, 0).withTrimmedTop (75).withTrimmedBottom (60));
    }

    void resized() override
    {
        auto area = getLocalBounds().reduced (margin, 0).withTrimmedTop (75).withTrimmedBottom (21);
        auto buttons = area.removeFromBottom (30);
        all.setBounds (buttons.removeFromLeft (80));
        none.setBounds (buttons.withTrimmedLeft (10).withWidth (80));
        viewport.setBounds (area.withTrimmedBottom (10));

        constexpr int indent = 13, rowHeight = 22, toggleHeight = 30, spaceBelowRows = 10;      // The toggles overlap at their empty edges.
        list.setSize (area.getWidth() - scrollBarWidth, rowHeight * static_cast<int> (toggles.size()) + spaceBelowRows);
        for (size_t i = 0; i < toggles.size(); ++i)
            toggles[i]->setBounds (indent, rowHeight * static_cast<int> (i), list.getWidth(), toggleHeight);
    }

private:
    static constexpr int scrollBarWidth = 12;

    // Offers a column. At first, only code and name are ticked.
    void addToggle (const stTableColumn& column)
    {
        const bool isRowNumber = column.key == "XuHao";
        if (isRowNumber)
            return;
        auto& toggle = *toggles.emplace_back (std::make_unique<juce::ToggleButton> (column.title));
        toggle.setComponentID (column.key);
        toggle.setColour (juce::ToggleButton::textColourId, dark);
        toggle.setToggleState (isCodeOrName (column.key), juce::dontSendNotification);
        toggle.onClick = [this] { repaint(); };
        toggle.setMouseClickGrabsKeyboardFocus (false);
        list.addAndMakeVisible (toggle);
    }

    void tickAll (bool isTicked)
    {
        for (auto& toggle : toggles)
            toggle->setToggleState (isTicked, juce::dontSendNotification);
        repaint();
    }

    std::vector<std::unique_ptr<juce::ToggleButton>> toggles;
    juce::Component list;
    juce::Viewport viewport;
    CHvButton all { "全选"_s }, none { "清空"_s };
};

class CSelectProgress final : public juce::Component, private juce::Timer
{
public:
    CSelectProgress() { bar.setPercentageDisplay (false); addAndMakeVisible (bar); }

    // Says whether the file was written. The progress bar only moves as a sign for the user: the work is already done.
    void showResult (bool isWritten)
    {
        status = isWritten ? "开始准备数据\n操作完成"_s : "无法写入文件，请检查路径和磁盘空间\n保存失败"_s;
        if (isWritten)
            startTimer (10);
        repaint();
    }

    void paint (juce::Graphics& g) override
    {
        const auto box = getLocalBounds().reduced (margin, 0).withTrimmedTop (75).withTrimmedBottom (16);
        drawHeadingAndBox (g, "当前进度:"_s, 10, box);
        g.setColour (grey);
        g.setFont (makeYaHeiFont (18.0f));
        const auto text = box.withTrimmedLeft (10);
        const int firstBaseline = box.getY() + 20;
        g.drawMultiLineText (status, text.getX(), firstBaseline, text.getWidth());
    }

    void resized() override { bar.setBounds (getLocalBounds().reduced (margin, 0).withTrimmedTop (47).withHeight (6)); }

private:
    // Moves the progress bar a step further, until it is full.
    void timerCallback() override
    {
        constexpr double step = 0.15, full = 1.0;
        progress = juce::jmin (full, progress + step);
        if (progress >= full)
            stopTimer();
    }

    double progress = 0;
    juce::ProgressBar bar { progress };
    juce::String status;
};

class CExportStock final : public juce::Component
{
public:
    explicit CExportStock (CQuotationViewBase& listView) : view (&listView), columnChoice (listView)
    {
        cancel.onClick = [this] { endDialog (*this, dialogClosed); };
        previous.onClick = [this] { showPage (page == resultPage ? columnsPage : filePage); };
        next.onClick = [this] { goOn(); };
        for (auto* button : { &cancel, &previous, &next })
            addAndMakeVisible (button);
        for (auto* child : pages)
            addChildComponent (child);
        setSize (400, 430);
        showPage (filePage);
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        if (key != juce::KeyPress::returnKey)
            return false;
        next.triggerClick();
        return true;
    }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::white); }

    void resized() override
    {
        auto area = getLocalBounds();
        auto buttons = area.removeFromBottom (50).reduced (21, 0).withTrimmedBottom (20);
        cancel.setBounds (buttons.removeFromLeft (80));
        next.setBounds (buttons.removeFromRight (90));
        previous.setBounds (buttons.withTrimmedRight (10).removeFromRight (90));
        for (auto* child : pages)
            child->setBounds (area);
    }

private:
    enum Page { filePage, columnsPage, resultPage };

    void showPage (Page newPage)
    {
        page = newPage;
        for (auto* child : pages)
            child->setVisible (child == pages[page]);
        previous.setEnabled (page == columnsPage);
        next.setButtonText (page == resultPage ? "完成"_s : "下一步"_s);
        if (! isShowing())
            return;
        if (page == filePage)
            fileChoice.grabKeyboardFocus();
        else
            next.grabKeyboardFocus();
    }

    // Goes on to the next page of the dialog, or closes the dialog after the last page.
    void goOn()
    {
        if (page == filePage)
            chooseFile();
        else if (page == columnsPage)
            writeFileAndShowResult();
        else
            endDialog (*this, dialogOk);
    }

    // Asks the user for a file, and then for the columns. The dialog closes if the list was closed meanwhile.
    void chooseFile()
    {
        target = fileChoice.askForFile();
        const bool hasChosenFile = target != juce::File();
        if (isListClosed())
            endDialog (*this, dialogCancel);
        else if (hasChosenFile)
            showPage (columnsPage);
    }
    bool isListClosed() const { return view == nullptr; }

    // Writes the chosen columns of the list to the file. If that fails, the user can go back and choose another file.
    void writeFileAndShowResult()
    {
        if (isListClosed())
            return endDialog (*this, dialogCancel);
        const auto columnKeys = columnChoice.getKeys();
        if (columnKeys.isEmpty())
        {
            showQZMessageBox ("提示"_s, "请选择导出内容"_s);
            return;
        }
        const auto text = encodeGbk (makeExportText (*view, columnKeys, target));
        const bool isWritten = target.getParentDirectory().createDirectory().wasOk() && replaceFile (target, text.data(), text.size());
        showPage (resultPage);
        previous.setEnabled (! isWritten);
        progress.showResult (isWritten);
    }

    const SafePointer<CQuotationViewBase> view;
    Page page = filePage;
    juce::File target;
    CSelectFile fileChoice;
    CSelsectData columnChoice;
    CSelectProgress progress;
    juce::Component* const pages[3] { &fileChoice, &columnChoice, &progress };   // in the order of Page
    DoubleClickCountsOnce<CHvButton> next { "下一步"_s }, previous { "上一步"_s }, cancel { "取消"_s };
};
}

void showExportWizard (CQuotationViewBase& view) { CExportStock wizard (view); runComponentInDialog (wizard, "自选股导出"_s); }
