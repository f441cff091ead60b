#include "mystock/AddStock.h"

#include "QZ_Common/Text.h"
#include "mystock/SearchHistory.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"

namespace
{
constexpr juce::uint32 textColour = 0xff333333, greyText = 0xff999999, hintText = 0xff666666, frameColour = 0xff999999, ground = 0xfffafafa;
constexpr int mostMatches = 50, searchHeight = 30, margin = 20, bottomHeight = 57;
constexpr int searchPicture = 14, clearPicture = 15, clearOverPicture = 16, importPicture = 43, backPicture = 44, uploadPicture = 124;

// Gives a button its pictures. When the button is clicked, the search field keeps the keyboard.
void setUpButton (juce::ImageButton& button, const juce::Image& normal, const juce::Image& over)
{
    setPictures (button, normal, over);
    button.setWantsKeyboardFocus (false);
    button.setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

// Tells the user why no shares were imported from a file.
juce::String getImportError (StockImport::Result result)
{
    if (result == StockImport::unreadable)
        return "导入失败，文件格式无法识别"_s;
    if (result == StockImport::unsupported)
        return "不支持的文件格式"_s;
    if (result == StockImport::nothingFound)
        return "未识别出股票"_s;
    if (result == StockImport::inUse)
        return "文件正在被使用"_s;
    return "导入失败"_s;
}
}

CodeListComponent::CodeListComponent (const GroupName& group) : list (group), uploadButton ("上传"_s), toggleAllButton ("全部添加"_s)
{
    searchIcon.setImage (getEmbeddedImage (searchPicture));
    setUpButton (clearButton, getEmbeddedImage (clearPicture), getEmbeddedImage (clearOverPicture));
    setUpButton (importButton, findPicture (importPicture), findPicture (importPicture));
    setUpButton (backButton, findPicture (backPicture), findPicture (backPicture));
    clearButton.onClick = [this] { editor.setText ({}); };               // unlike clear(), this also renews the matches
    importButton.onClick = [this] { setState (State::choosingFile); };
    backButton.onClick = [this]
    {
        search (editor.getText());
        editor.grabKeyboardFocus();
        editor.selectAll();
    };
    uploadButton.setFont (makeYaHeiFont (20.0f));
    uploadButton.onClick = [this] { chooseFile(); };
    list.onToggled = [this] { editor.selectAll(); };     // the next code is typed over this one
    toggleAllButton.setFont (makeYaHeiFont (16.0f));
    toggleAllButton.onClick = [this]
    {
        const bool isAllDone = buttonAddsAll ? list.addAll() : list.removeAll();
        if (isAllDone)
            buttonAddsAll = ! buttonAddsAll;             // the next click takes it back
        updateButtonText();
    };
    editor.setFont (makeYaHeiFont (18.0f));
    editor.setBorder ({});
    editor.setColour (juce::TextEditor::backgroundColourId, {});
    editor.setColour (juce::TextEditor::outlineColourId, {});
    editor.setColour (juce::TextEditor::focusedOutlineColourId, {});
    editor.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
    editor.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
    editor.showsHintWhileFocused = true;
    editor.setTextToShowWhenEmpty ("请输入搜索代码/名称简拼/板块"_s, juce::Colour (hintText));
    editor.setEscapeAndReturnKeysConsumed (false);
    editor.addListener (this);
    editor.addKeyListener (this);
    editor.addMouseListener (this, false);
    progressBar.setPercentageDisplay (false);
    progressBar.setColour (juce::ProgressBar::backgroundColourId, juce::Colour (0xffbbbbbb));
    progressBar.setColour (juce::ProgressBar::foregroundColourId, juce::Colour (0xff169dff));
    for (auto* part : std::initializer_list<juce::Component*> { &searchIcon, &editor, &importButton })
        addAndMakeVisible (part);
    for (auto* part : std::initializer_list<juce::Component*> { &clearButton, &backButton, &list, &uploadButton, &toggleAllButton, &progressBar })
        addChildComponent (part);
    setSize (398, 428);
    search ({});
}

CodeListComponent::~CodeListComponent() { StockImport::getInstance()->cancel(); }

// When the dialog opens, a code can be typed at once.
void CodeListComponent::parentHierarchyChanged()
{
    if (isShowing())
        editor.grabKeyboardFocus();
}

// Lists the shares, sectors and indices that match the text in the search field. As long as nothing is typed,
// the list shows what the user added today. If that is nothing, a text explains what he can search for.
void CodeListComponent::search (const juce::String& typed)
{
    searchedText = typed;
    if (const auto text = toSearchText (typed); text.isNotEmpty())
    {
        // QZdata_SpiritChange searches, and calls showMatches before it returns.
        const auto showMatches = [this] (const auto& found) { list.setResults (found); };
        v1::QZdata_SpiritChange (text.toStdString(), mostMatches, showMatches, searchedShares | searchedSectors | searchedIndices);
        return setState (State::search);
    }

    // This dialog has a search history of its own, which begins anew every day.
    const auto addedToday = KeyboardSpiritHistory::getInstance()->getRecords (addDialogHistory, pickedShares | pickedSectors | pickedIndices);
    if (! addedToday.empty())
        list.setResults (addedToday);
    setState (addedToday.empty() ? State::explanation : State::history);
}

void CodeListComponent::setState (State newState)
{
    state = newState;
    const bool isImporting = state == State::readingFile;
    if (! isImporting)
    {
        StockImport::getInstance()->cancel();
        stopTimer();
    }
    clearButton.setVisible (editor.getText().isNotEmpty());
    backButton.setVisible (state == State::choosingFile || isImporting || state == State::imported);
    searchIcon.setVisible (! backButton.isVisible());
    list.setVisible (state == State::history || state == State::search || state == State::imported);
    uploadButton.setVisible (state == State::choosingFile);
    toggleAllButton.setVisible (state == State::imported);
    progressBar.setVisible (isImporting);
    resized();
    repaint();
}

void CodeListComponent::updateButtonText() { toggleAllButton.setButtonText (buttonAddsAll ? "全部添加"_s : "全部删除"_s); }

void CodeListComponent::chooseFile()
{
    const platform::FileQuestion question { .title = "打开"_s, .start = juce::File::getSpecialLocation (juce::File::userDesktopDirectory),
                                            .kinds = { { "导入图片"_s, "*.jpg;*.jpeg;*.png;*.bmp;*.gif" }, { "导入文件"_s, "*.txt;*.xls;*.csv" } } };
    fileDialog = std::make_unique<platform::FileDialog> (*this, question, [this] (const juce::File& file) { startImport (file); });
}

void CodeListComponent::startImport (const juce::File& file)
{
    progress = 0.0;
    setState (State::readingFile);
    startTimer (50);
    StockImport::getInstance()->start (file, [alive = SafePointer<CodeListComponent> (this)] (auto result, const auto& found)
    {
        if (alive != nullptr)
            alive->showImport (result, found);
    });
}

// Moves the progress bar on while a file is read, until it is almost full.
void CodeListComponent::timerCallback()
{
    constexpr double step = 0.005, almostFull = 0.95;
    progress += step;
    if (progress >= almostFull)
        stopTimer();
}

// Lists the securities that were found in a file, with a button that adds them all to the group. If the file can't be read, the user is told why.
void CodeListComponent::showImport (StockImport::Result result, const std::vector<v1::ObjInfo>& found)
{
    if (result == StockImport::recognised)
    {
        list.setResults (found);
        buttonAddsAll = true;
        updateButtonText();
        return setState (State::imported);
    }
    setState (State::choosingFile);
    showQZMessageBox ("提示"_s, getImportError (result));
}

void CodeListComponent::searchNewText()
{
    if (editor.getText() != searchedText)
        search (editor.getText());
}

// Gives the keys Up, Down and Return to the list of matches below the search field. Returns whether it used the key.
bool CodeListComponent::passToList (const juce::KeyPress& key)
{
    // The toolkit may not have reported the latest letters yet. The list must match them before it gets the key.
    searchNewText();

    // Return adds the selected match. Then the user can type the next code over this one.
    const int keyCode = key.getKeyCode();
    if (keyCode == juce::KeyPress::returnKey)
        editor.selectAll();
    const bool isForList = keyCode == juce::KeyPress::upKey || keyCode == juce::KeyPress::downKey || keyCode == juce::KeyPress::returnKey;
    return isForList && list.isVisible() && list.keyPressed (key);
}

// Gets the keys that no other part of the dialog has used. They go to the list of matches, or into the search field.
bool CodeListComponent::keyPressed (const juce::KeyPress& key)
{
    if (passToList (key))
        return true;

    // A search field that has the keyboard has seen the key already. Escape is left to the window, which then closes.
    if (editor.hasKeyboardFocus (true) || key.getKeyCode() == juce::KeyPress::escapeKey)
        return false;

    // What the user types now replaces the former text.
    editor.grabKeyboardFocus();
    editor.selectAll();
    return editor.keyPressed (key);
}

// A click into the search field shows the matches of its text again, for instance after a file was imported.
void CodeListComponent::mouseDown (const juce::MouseEvent& event)
{
    if (event.eventComponent == &editor)
        search (editor.getText());
}

// The frame around the list, between the search field and the bottom of the dialog.
juce::Rectangle<int> CodeListComponent::getFrame() const
{
    return getLocalBounds().withTrimmedTop (margin + searchHeight).withTrimmedBottom (bottomHeight).reduced (margin - 1, 0).withTrimmedTop (8);
}

void CodeListComponent::resized()
{
    placeSearchRow (getLocalBounds().reduced (margin).removeFromTop (searchHeight));
    const auto area = getFrame().reduced (1);
    const int captionHeight = state == State::history ? 24 : 0;
    list.setBounds (area.withTrimmedTop (captionHeight));
    uploadButton.setBounds ((getWidth() - 200) / 2, area.getY() + 215, 200, 40);     // is only visible while the list is hidden
    progressBar.setBounds ((getWidth() - 250) / 2, area.getY() + 130, 250, 8);       // is also only visible while the list is hidden
    toggleAllButton.setBounds (getWidth() - margin - 90, getHeight() - 44, 90, 30);
}

// Places the search field between the buttons on its left and right.
void CodeListComponent::placeSearchRow (juce::Rectangle<int> row)
{
    if (backButton.isVisible())
        backButton.setBounds (row.removeFromLeft (64).withTrimmedLeft (2).withSizeKeepingCentre (60, 30));
    else
        searchIcon.setBounds (row.removeFromLeft (searchHeight).reduced (6));
    importButton.setBounds (row.removeFromRight (90).withSizeKeepingCentre (90, 30));
    if (clearButton.isVisible())
        clearButton.setBounds (row.removeFromRight (30).reduced (5));
    editor.setBounds (row);
}

// Writes a text into the middle of an area, with narrower letters if it is too long.
static void drawCentred (juce::Graphics& g, const juce::String& text, juce::Rectangle<int> area, float fontSize, juce::uint32 colour)
{
    g.setColour (juce::Colour (colour));
    g.setFont (makeYaHeiFont (fontSize));
    g.drawFittedText (text, area.reduced (5, 0), juce::Justification::centred, 1, 0.8f);
}

// Tells the user what he can search for.
static void drawExplanation (juce::Graphics& g, juce::Rectangle<int> area)
{
    const auto lines = wrapText (g.getCurrentFont(), "提示：\n\n可搜索内容：股票代码、股票名称简拼、板块"_s, (float) area.getWidth());
    g.setColour (juce::Colour (hintText));
    drawLines (g, lines, area, juce::Justification::topLeft);
}

// Asks the user to upload a picture or a file with a list of shares.
static void drawRequestForFile (juce::Graphics& g, juce::Rectangle<int> area)
{
    const auto pictureArea = area.withTrimmedTop (15).withHeight (95).withSizeKeepingCentre (120, 95);
    const auto placement = juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize;
    g.drawImage (findPicture (uploadPicture), pictureArea.toFloat(), placement);
    drawCentred (g, "选择含股票列表的图片(文件)"_s, area.withTrimmedTop (125).withHeight (30), 21.0f, textColour);
    drawCentred (g, "只支持常见图片格式、txt和excel的文件格式"_s, area.withTrimmedTop (160).withHeight (30), 18.0f, greyText);
}

// In this panel, the user finds shares for his watch lists. He searches for them, or imports them from a file: the
// program finds the shares that a picture, text or table names. Draws the frames, and a text for the present `state`.
void CodeListComponent::paint (juce::Graphics& g)
{
    const auto searchRow = getLocalBounds().reduced (margin).removeFromTop (searchHeight);
    const auto listFrame = getFrame();
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (ground));
    g.fillRect (listFrame);
    g.setColour (juce::Colour (frameColour));
    g.drawRect (listFrame);
    g.drawRect (searchRow.expanded (1));

    // The text stands next to the list of shares, or in place of the list.
    g.setColour (juce::Colour (greyText));
    g.setFont (makeYaHeiFont (18.0f));
    if (state == State::explanation)
        drawExplanation (g, listFrame.reduced (20));
    else if (state == State::history)
        drawText (g, "搜索历史"_s, listFrame.translated (8, 2).withSize (200, 22), juce::Justification::centredLeft);
    else if (state == State::choosingFile)
        drawRequestForFile (g, listFrame);
    else if (state == State::readingFile)
        drawCentred (g, "识别中"_s, listFrame.withTrimmedTop (85).withHeight (30), 20.0f, textColour);
    else if (state == State::imported)
        drawText (g, "共导入"_s + juce::String (list.getNumResults()) + "只股票"_s, toggleAllButton.getBounds().withX (margin).withWidth (250),
                  juce::Justification::centredLeft);
}
