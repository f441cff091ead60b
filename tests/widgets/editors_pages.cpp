#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/FindChild.h"
#include "tests/support/MessageLoop.h"
#include "widgets/PageNumberBar.h"
#include "widgets/TextEditors.h"

using testing::ElementsAre;

namespace
{
// Enabled entries of the context menu.
juce::String menuOf (CCustomTextEditor& editor)
{
    juce::PopupMenu menu;
    editor.addPopupMenuItems (menu, nullptr);
    juce::StringArray texts;
    for (juce::PopupMenu::MenuItemIterator item (menu); item.next();)
        if (item.getItem().isEnabled && ! item.getItem().isSeparator)
            texts.add (item.getItem().text);
    return texts.joinIntoString (" ");
}
}

TEST (TextEditors, ContextMenuOffersWhatIsPossible)
{
    CCustomTextEditor editor;
    editor.setText ("abc");
    EXPECT_EQ (menuOf (editor), "剪切 粘贴 删除 全选"_s);
    editor.selectAll();
    EXPECT_EQ (menuOf (editor), "剪切 复制 粘贴 删除 全选"_s);
    editor.insertTextAtCaret ("x");
    EXPECT_EQ (menuOf (editor), "剪切 粘贴 删除 全选 撤销"_s);
    editor.undo();
    EXPECT_TRUE (menuOf (editor).endsWith ("重做"_s));
    editor.selectAll();
    editor.setReadOnly (true);
    EXPECT_EQ (menuOf (editor), "复制 全选"_s);
    editor.contextMenuEnabled = false;
    EXPECT_EQ (menuOf (editor), "");

    CCustomTextEditor password ({}, '*');
    EXPECT_EQ (menuOf (password), "粘贴 删除 全选"_s) << "a password is not copied";
}

TEST (TextEditors, ALineStandsInTheMiddleOfItsField)
{
    CCustomTextEditor editor;
    editor.setSize (200, 30);
    EXPECT_EQ (editor.getCaretRectangle().getCentreY(), 15);
}

TEST (TextEditors, ACopiedLineComesWithoutWhatNobodySees)
{
    CCustomTextEditor password ({}, '*');
    password.insertTextAtCaret ("\ufeff\t\n se\u200bcret \t\r\n"_s);
    EXPECT_EQ (password.getText(), " secret ");
    password.setMultiLine (true);
    password.insertTextAtCaret ("\n");
    EXPECT_EQ (password.getText(), " secret \n");
}

TEST (TextEditors, ADragMarksWhatItPassedAlsoWhenItEndsBesideTheLine)
{
    CCustomTextEditor editor;
    editor.setSize (200, 40);
    editor.setText ("600000 600036");
    editor.addToDesktop (0);
    editor.setVisible (true);
    for (const float endY : { -30.0f, 20.0f, 38.0f, 90.0f })
    {
        const auto send = [&] (float x, float y, int button)
        {
            editor.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, { x, y }, button, 0, 0,
                                                juce::Time::currentTimeMillis());
        };
        send (190, 20, juce::ModifierKeys::leftButtonModifier);
        send (-20, endY, juce::ModifierKeys::leftButtonModifier);
        send (-20, endY, 0);
        EXPECT_EQ (editor.getHighlightedText(), editor.getText()) << endY;
    }
}

TEST (TextEditors, ArrowKeysLeadFromMarkedTextToItsEnds)
{
    const struct { juce::Range<int> marked; int key, place; } cases[] {
        { { 0, 6 }, juce::KeyPress::rightKey, 6 }, { { 0, 6 }, juce::KeyPress::leftKey, 0 },
        { { 2, 4 }, juce::KeyPress::rightKey, 4 }, { { 2, 4 }, juce::KeyPress::leftKey, 2 }, { { 3, 3 }, juce::KeyPress::rightKey, 4 } };
    CCustomTextEditor editor;
    editor.setText ("600000");
    for (const auto& [marked, key, place] : cases)
    {
        editor.setCaretPosition (marked.getEnd());
        for (int i = marked.getLength(); --i >= 0;)      // from its end, as Ctrl+A does
            editor.keyPressed (juce::KeyPress (juce::KeyPress::leftKey, juce::ModifierKeys::shiftModifier, 0));
        EXPECT_TRUE (editor.keyPressed (juce::KeyPress (key)));
        EXPECT_EQ (editor.getCaretPosition(), place) << marked.getStart() << " to " << marked.getEnd();
        EXPECT_TRUE (editor.getHighlightedRegion().isEmpty());
    }
}

TEST (TextEditors, WhatIsTypedRightAfterTheFieldWasEmptiedStays)
{
    CCustomTextEditor editor;
    editor.setText ("600000");
    runMessageLoop (20);
    editor.setText ({});
    editor.insertTextAtCaret ("6");
    runMessageLoop (20);
    EXPECT_EQ (editor.getText(), "6");
}

TEST (TextEditors, SearchListenerSeesKeysBeforeTheEditor)
{
    struct Listener : CSearchEditor::CListener
    {
        void editorKeyPressed (const juce::KeyPress&) override { textBefore = editor->getText(); }
        CSearchEditor* editor = nullptr;
        juce::String textBefore { "?" };
    } listener;

    CSearchEditor editor;
    listener.editor = &editor;
    editor.listener = &listener;
    editor.keyPressed (juce::KeyPress ('x', 0, 'x'));
    EXPECT_EQ (listener.textBefore, "");
    EXPECT_EQ (editor.getText(), "x");
}

TEST (PageNumberBar, ReportsValidPagesOnce)
{
    CPageNumberBar bar;
    std::vector<int> pages;
    bar.onPage = [&pages] (int page) { pages.push_back (page); };
    bar.setPageCount (27);
    for (int page : { 1, 1, 0, 28, 5 })
        bar.setCurrentPage (page);
    EXPECT_THAT (pages, ElementsAre (1, 5));

    auto& editor = getChild<juce::TextEditor> (bar);
    const auto find = [&] (const juce::String& text) -> juce::Button&
    {
        return getChild<juce::Button> (bar, [&] (auto& button) { return button.getName() == text; });
    };
    auto& jump = find ("跳转"_s);
    editor.setText ("99");
    jump.onClick();
    EXPECT_EQ (bar.getCurrentPage(), 5) << "there is no such page";
    editor.onReturnKey();
    EXPECT_EQ (bar.getCurrentPage(), 27);
    EXPECT_EQ (editor.getHighlightedText(), "99") << "the next number replaces it";
    EXPECT_FALSE (editor.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey))) << "it is the dialog's";
    editor.setText ("3");
    jump.onClick();
    find ("上一页"_s).onClick();
    EXPECT_THAT (pages, ElementsAre (1, 5, 27, 3, 2));
}

TEST (PageNumberBar, ShowsSevenPagesAroundTheCurrentOne)
{
    const struct { int current, count; std::vector<int> shown; } cases[] {
        { 0, 0, {} }, { 2, 3, { 1, 2, 3 } }, { 1, 7, { 1, 2, 3, 4, 5, 6, 7 } }, { 1, 27, { 1, 2, 3, 4, 5, 6, 0, 27 } },
        { 12, 27, { 1, 0, 10, 11, 12, 13, 14, 0, 27 } }, { 27, 27, { 1, 0, 22, 23, 24, 25, 26, 27 } }, { 4, 8, { 1, 2, 3, 4, 5, 6, 0, 8 } } };
    for (const auto& [current, count, shown] : cases)
        EXPECT_EQ (CPageNumberBar::getShownPages (current, count), shown) << current << " of " << count;
}
