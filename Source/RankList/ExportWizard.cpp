#include "RankList/ExportWizard.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Text.h"
#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "platform/file_dialog/FileDialog.h"
#include "widgets/Buttons.h"
#include "widgets/Dialogs.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/TextEditors.h"

// The code and name of a security are known for every row of a list. Any other value comes with the quotes, which only rows on screen have.
bool exportsAllRows (const juce::StringArray& columnKeys)
{
    return std::ranges::all_of (columnKeys, [] (const juce::String& key) { return key == "DaiMa" || key == "MingCheng"; });
}

juce::String makeExportText (CQuotationViewBase& view, const juce::StringArray& columnKeys, const juce::File& target)
{
    const juce::juce_wchar separator = target.hasFileExtension ("txt") ? '\t' : ',';
    juce::String text;
    for (const auto& key : columnKeys)
        if (const auto* column = findColumnByKey (key))
            text << column->title << separator;
    text << "\n";

    const auto rows = exportsAllRows (columnKeys) ? view.getModel().getAllRows() : view.getModel().getVisibleRows();
    for (const auto& row : rows)
    {
        for (const auto& key : columnKeys)
        {
            if (key == "DaiMa")
                text << juce::String (row.code);         // with its market, which the list leaves out
            else if (const auto cell = view.createCell (row.code, key, 0))
                text << cell->text;
            text << separator;
        }
        text << "\n";
    }
    return text;
}

namespace
{
const juce::Colour dark (0xff333333), grey (0xff666666), boxFill (0xfffafafa), boxFrame (0xfff0f0f0);

void drawBox (juce::Graphics& g, juce::Rectangle<int> area)
{
    g.setColour (boxFill);
    g.fillRect (area);
    g.setColour (boxFrame);
    g.drawRect (area);
}

void drawHeading (juce::Graphics& g, const juce::String& text, int y)
{
    g.setColour (dark);
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, text, 20, y, 340, 30, juce::Justification::centredLeft);
}

//======================================================================================================================
class CSelectFile final : public juce::Component
{
public:
    CSelectFile()
    {
        path.setEscapeAndReturnKeysConsumed (false);     // Escape closes the dialog
        path.setText (juce::File::getSpecialLocation (juce::File::userDesktopDirectory).getChildFile ("table").getFullPathName());
        browse.onClick = [this] { chooseFile(); };
        browse.setMouseClickGrabsKeyboardFocus (false);  // so that Return means "next" after a file was chosen
        type.setLookAndFeel (&look);
        type.addItem ("Excel文件"_s, 1);
        type.addItem ("txt文件"_s, 2);
        type.setSelectedId (1, juce::dontSendNotification);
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
        const juce::File file (name + (type.getSelectedId() == 1 ? ".csv" : ".txt"));
        const auto question = file.exists() ? "文件已存在，是否覆盖？"_s : "路径文件不存在，是否创建？"_s;
        return askOkOrCancel ("提示"_s, question) == dialogOk ? file : juce::File();
    }

    void paint (juce::Graphics& g) override
    {
        drawHeading (g, "导出到文件："_s, 12);
        drawBox (g, { 20, 85, getWidth() - 40, getHeight() - 102 });
        g.setColour (grey);
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, "请选择导出类型"_s, 0, 155, getWidth(), 25, juce::Justification::centred);
    }

    void resized() override
    {
        auto row = getLocalBounds().reduced (20, 0).withTrimmedTop (47).withHeight (28);
        browse.setBounds (row.removeFromRight (80));
        path.setBounds (row.withTrimmedRight (6));
        type.setBounds (145, 183, getWidth() - 290, 30);
    }

private:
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

//======================================================================================================================
class CSelsectData final : public juce::Component
{
public:
    // Offers the columns of a list, with code and name ticked. A click never takes the keyboard: Return means "next" in this dialog.
    explicit CSelsectData (CQuotationViewBase& view)
    {
        const auto& columns = view.getTable().getView().getColumnLayout();
        for (const int id : columns.getOrder())
        {
            const auto& column = columns.find (id)->record;
            const auto& key = column.key;
            const bool isRowNumber = key == "XuHao", isCodeOrName = key == "DaiMa" || key == "MingCheng";
            if (isRowNumber)
                continue;
            auto& toggle = *toggles.emplace_back (std::make_unique<juce::ToggleButton> (column.title));
            toggle.setComponentID (key);
            toggle.setColour (juce::ToggleButton::textColourId, dark);
            toggle.setToggleState (isCodeOrName, juce::dontSendNotification);
            toggle.onClick = [this] { repaint(); };
            toggle.setMouseClickGrabsKeyboardFocus (false);
            list.addAndMakeVisible (toggle);
        }
        viewport.setWantsKeyboardFocus (false);
        viewport.setViewedComponent (&list, false);
        viewport.setScrollBarsShown (true, false);
        viewport.setScrollBarThickness (12);
        for (auto* part : std::initializer_list<juce::Component*> { this, &viewport, &viewport.getVerticalScrollBar(), &list })
            part->setMouseClickGrabsKeyboardFocus (false);
        addAndMakeVisible (viewport);
        for (auto [button, ticksAll] : { std::pair { &all, true }, { &none, false } })
        {
            button->onClick = [this, isTicked = ticksAll]
            {
                for (auto& toggle : toggles)
                    toggle->setToggleState (isTicked, juce::dontSendNotification);
                repaint();
            };
            button->setMouseClickGrabsKeyboardFocus (false);
            addAndMakeVisible (button);
        }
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
        drawHeading (g, exportsAllRows (getKeys()) ? "导出股票数据:"_s : "导出当前屏幕内数据："_s, 24);
        drawBox (g, { 20, 75, getWidth() - 40, getHeight() - 135 });
    }

    void resized() override
    {
        auto area = getLocalBounds().reduced (20, 0).withTrimmedTop (75);
        area.removeFromBottom (21);
        auto buttons = area.removeFromBottom (30);
        all.setBounds (buttons.removeFromLeft (80));
        none.setBounds (buttons.withTrimmedLeft (10).withWidth (80));
        area.removeFromBottom (10);
        viewport.setBounds (area);

        constexpr int rowHeight = 22;
        list.setSize (area.getWidth() - 12, rowHeight * static_cast<int> (toggles.size()) + 10);
        for (size_t i = 0; i < toggles.size(); ++i)
            toggles[i]->setBounds (13, rowHeight * static_cast<int> (i), list.getWidth(), 30);
    }

private:
    std::vector<std::unique_ptr<juce::ToggleButton>> toggles;
    juce::Component list;
    juce::Viewport viewport;
    CHvButton all { "全选"_s }, none { "清空"_s };
};

//======================================================================================================================
class CSelectProgress final : public juce::Component, private juce::Timer
{
public:
    CSelectProgress()
    {
        bar.setPercentageDisplay (false);
        addAndMakeVisible (bar);
    }

    // Says whether the file was written, which takes no time. The bar moves to its end all the same, as a sign that something was done.
    void showResult (bool isWritten)
    {
        status = isWritten ? "开始准备数据\n操作完成"_s : "无法写入文件，请检查路径和磁盘空间\n保存失败"_s;
        if (isWritten)
            startTimer (10);
        repaint();
    }

    void paint (juce::Graphics& g) override
    {
        drawHeading (g, "当前进度:"_s, 10);
        const juce::Rectangle<int> box (20, 75, getWidth() - 40, getHeight() - 91);
        drawBox (g, box);
        g.setColour (grey);
        g.setFont (makeYaHeiFont (18.0f));
        g.drawMultiLineText (status, box.getX() + 10, box.getY() + 20, box.getWidth() - 10);
    }

    void resized() override { bar.setBounds (20, 47, getWidth() - 40, 6); }

private:
    // Moves the bar a bit further.
    void timerCallback() override
    {
        progress = juce::jmin (1.0, progress + 0.15);
        if (progress >= 0.99)
            stopTimer();
    }

    double progress = 0;
    juce::ProgressBar bar { progress };
    juce::String status;
};

//======================================================================================================================
class CExportStock final : public juce::Component
{
public:
    explicit CExportStock (CQuotationViewBase& listView) : view (&listView), columnChoice (listView)
    {
        cancel.onClick = [this] { endDialog (*this, dialogClosed); };
        previous.onClick = [this] { showPage (page == done ? columns : file); };
        next.onClick = [this] { finishPage(); };
        for (auto* button : { &cancel, &previous, &next })
            addAndMakeVisible (button);
        for (auto* step : steps)
            addChildComponent (step);
        setSize (400, 430);
        showPage (file);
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
        buttons.removeFromRight (10);
        previous.setBounds (buttons.removeFromRight (90));
        for (auto* step : steps)
            step->setBounds (area);
    }

private:
    enum Page { file, columns, done };

    void showPage (Page newPage)
    {
        page = newPage;
        for (auto* step : steps)
            step->setVisible (step == steps[page]);
        previous.setEnabled (page == columns);
        next.setButtonText (page == done ? "完成"_s : "下一步"_s);
        juce::Component& partForKeys = page == file ? static_cast<juce::Component&> (fileChoice) : next;
        if (isShowing())
            partForKeys.grabKeyboardFocus();
    }

    // The user is done with the page on show. On that of the file he is asked a question, during which the exported list may be closed.
    void finishPage()
    {
        if (page == done)
            return endDialog (*this, dialogOk);
        if (page == file)
            target = fileChoice.askForFile();
        const bool isListClosed = view == nullptr;
        if (isListClosed)
            return endDialog (*this, dialogCancel);

        if (page == columns)
            writeFile();
        else if (target != juce::File())
            showPage (columns);
    }

    void writeFile()
    {
        const auto keys = columnChoice.getKeys();
        if (keys.isEmpty())
        {
            showQZMessageBox ("提示"_s, "请选择导出内容"_s);
            return;
        }
        showPage (done);
        const auto text = encodeGbk (makeExportText (*view, keys, target));
        const bool isWritten = target.getParentDirectory().createDirectory().wasOk() && replaceFile (target, text.data(), text.size());
        previous.setEnabled (! isWritten);
        progress.showResult (isWritten);
    }

    const SafePointer<CQuotationViewBase> view;
    Page page = file;
    juce::File target;
    CSelectFile fileChoice;
    CSelsectData columnChoice;
    CSelectProgress progress;
    juce::Component* const steps[3] { &fileChoice, &columnChoice, &progress };   // by Page
    DoubleClickCountsOnce<CHvButton> next { "下一步"_s }, previous { "上一步"_s }, cancel { "取消"_s };
};
}

void showExportWizard (CQuotationViewBase& view)
{
    CExportStock wizard (view);
    runComponentInDialog (wizard, "自选股导出"_s);
}
