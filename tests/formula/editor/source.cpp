// Colours, completion and explanations of the source.
#include <gtest/gtest.h>

#include "tests/support/MessageLoop.h"
#include "tests/widgets/Mouse.h"
#include "formula/editor/CodeEditor.h"
#include "formula/editor/InsertFunction.h"
#include "formula/editor/KeywordTip.h"

namespace
{
// "MA5=colon :=punct" for "MA5:"
juce::String tokensOf (const char* source)
{
    static const char* const names[] { "error", "comment", "keyword", "op", "name", "int", "float", "text", "bracket", "punct", "pre", "colon" };
    juce::CodeDocument document;
    document.replaceAllContent (juce::String::fromUTF8 (source));
    CCodeEditorTokeniser tokeniser;
    juce::CodeDocument::Iterator place (document);
    juce::StringArray tokens;
    for (int start = 0; start < document.getNumCharacters(); start = place.getPosition())
    {
        const int type = tokeniser.readNextToken (place);
        const auto text = document.getTextBetween ({ document, start }, { document, place.getPosition() }).trim();
        if (text.isNotEmpty())
            tokens.add (text + "=" + names[type]);
    }
    return tokens.joinIntoString (" ");
}

struct Editor : FormulaPanel
{
    Editor()
    {
        setSize (600, 400);
        addAndMakeVisible (code);
        code.setBounds (50, 50, 400, 200);
    }
    void type (const juce::String& text)
    {
        for (int i = 0; i < text.length(); ++i)
            code.keyPressed ({ (int) text[i], {}, text[i] });
    }
    void press (int key) { code.keyPressed (juce::KeyPress (key)); }

    juce::CodeDocument document;
    CCodeEditorTokeniser tokeniser;
    CCodeEditorCtrl code { document, tokeniser };
};
}

TEST (Source, HasColours)
{
    EXPECT_EQ (tokensOf ("MA5:ma(CLOSE,5);"), "MA5=colon :=punct ma=keyword (=bracket CLOSE=keyword ,=punct 5=int )=bracket ;=punct");
    EXPECT_EQ (tokensOf ("DIF:=-1.5e3f+0x1F"), "DIF=colon :=punct ==op -1.5e3f=float +=op 0x1F=int");
    EXPECT_EQ (tokensOf ("PXUP10 LINETHICKX abc : [1]"), "PXUP10=keyword LINETHICKX=name abc=colon :=punct [=keyword 1=int ]=keyword");
    EXPECT_EQ (tokensOf ("均线:'it' // C"), juce::String::fromUTF8 ("均线=colon :=punct 'it'=text // C=comment"));
    EXPECT_EQ (tokensOf ("/* a\nb */ C $"), "/* a\nb */=comment C=keyword $=error");
    EXPECT_EQ (tokensOf ("08 1..2"), "08=int 1.=float .2=float");
}

TEST (Source, CompletesWords)
{
    Editor editor;
    editor.type ("A:ma");
    EXPECT_EQ (editor.code.getShownCompletions(), juce::StringArray ("MA", "MAX", "MARKETLABEL", "MARKETNAME"));
    editor.press (juce::KeyPress::upKey);                // to the last one
    editor.press (juce::KeyPress::returnKey);
    EXPECT_EQ (editor.document.getAllContent(), "A:MARKETNAME");
    editor.type ("(c");
    EXPECT_FALSE (editor.code.getShownCompletions().isEmpty());
    editor.type (",");
    EXPECT_TRUE (editor.code.getShownCompletions().isEmpty());
    editor.press (juce::KeyPress::returnKey);
    EXPECT_EQ (editor.document.getNumLines(), 2);

    editor.document.replaceAllContent ("xMA");
    editor.code.moveCaretTo ({ editor.document, 0, 0 }, false);
    editor.type ("m");                                   // in front of a word
    EXPECT_TRUE (editor.code.getShownCompletions().isEmpty());

    // The explanation of the word under the mouse makes room for them. The toolkit reports the resting mouse again after a key.
    editor.document.replaceAllContent ("MA(");
    editor.code.moveCaretToEnd (false);
    const auto isExplained = [&editor, event = makeMouseEvent (editor.code,
                                                               editor.code.getCharacterArea ({ editor.document, 0, 1 }).getCentre(),
                                                               {}, {})]
    {
        editor.code.mouseMove (event);
        const auto& children = editor.getChildren();
        return std::any_of (children.begin(), children.end(), [] (auto* child) { return dynamic_cast<CKeyWordTip*> (child) != nullptr; });
    };
    EXPECT_TRUE (isExplained());
    editor.type ("c");
    EXPECT_FALSE (isExplained());
}

TEST (Source, ExplainsWords)
{
    const struct { const char* line; int index; const char* word; } cases[] {
        { "A:c;", 2, "CLOSE" }, { "XMA(C,5)", 1, nullptr }, { "AB12MA", 4, nullptr }, { "(12MA", 3, "MA" }, { "12MA", 2, "MA" },
        { "IIF(", 0, "IF" }, { "IF C THEN", 6, nullptr }, { "LINETHICK3", 2, "LINETHICK" }, { "LINETHICK3", 9, nullptr },
        { "F10FIND(", 3, "F10FIND" }, { "DATETOD1970(", 0, "DATETOD1970" }, { "MA5X", 3, nullptr }, { "MA_X", 3, nullptr }, { "_MA", 1, nullptr },
        { "A[1]", 1, "[]" }, { "C", 1, nullptr } };
    for (const auto& [line, index, expected] : cases)
    {
        const auto* word = findWordAt (line, index).word;
        EXPECT_EQ (word != nullptr ? word->name : juce::String(), juce::String (expected)) << line << " " << index;
    }
}

// Chinese characters are wider than the others: cursor and mouse go by what is drawn.
TEST (Source, PlacesChineseText)
{
    Editor editor;
    editor.document.replaceAllContent (juce::String::fromUTF8 ("A:C;\t//中文注释 B\nC"));
    const auto x = [&editor] (int index) { return editor.code.getCharacterArea ({ editor.document, 0, index }).getX(); };
    EXPECT_GT (x (8) - x (7), (x (1) - x (0)) * 3 / 2);
    EXPECT_NEAR (x (5) - x (0), (x (1) - x (0)) * 8, 1); // the tab
    for (const int index : { 0, 3, 7, 9, 11, 13 })
        EXPECT_EQ (editor.code.findCursorPlace ({ x (index) + 1, 3 }).getIndexInLine(), index);

    // Far to the right, the cursor stays in sight.
    editor.document.replaceAllContent (juce::String::repeatedString ("中"_s, 60));
    editor.code.moveCaretToEnd (false);
    const auto cursor = editor.code.getCharacterArea (editor.code.getCaretPos());
    EXPECT_LT (cursor.getRight(), editor.code.getWidth());
    EXPECT_GT (cursor.getX(), 0);
}

TEST (Source, IsMarkedBeyondTheScreenByTheWheel)
{
    Editor editor;
    editor.document.replaceAllContent (juce::String::repeatedString ("C;\n", 60));
    editor.code.moveCaretTo ({ editor.document, 0, 0 }, false);
    const auto event = makeMouseEvent (editor.code, editor.code.getCharacterArea ({ editor.document, 2, 1 }).getCentre(), {},
                                       juce::ModifierKeys::leftButtonModifier);
    editor.code.mouseDown (event);
    editor.code.mouseWheelMove (event, { 0.0f, -1.0f, false, false, false });
    editor.code.mouseDrag (event);                       // the toolkit reports the resting mouse after each step
    runMessageLoop (20);
    EXPECT_EQ (editor.code.getFirstLineOnScreen(), 10);
    EXPECT_EQ (editor.code.getHighlightedRegion().getLength(), 30);
    editor.code.mouseWheelMove (event, { 0.0f, -10.0f, false, false, false });
    EXPECT_EQ (editor.code.getFirstLineOnScreen() + editor.code.getNumLinesOnScreen(), editor.document.getNumLines());
}

// What is painted after a change is what would be painted anew.
TEST (Source, RepaintsAcrossLines)
{
    Editor editor;
    editor.document.replaceAllContent ("A:C;\nB\n\n:O;\nD:'x';\nE:H;");
    const auto picture = [] (Editor& shown)
    {
        runMessageLoop (20);
        return shown.code.createComponentSnapshot (shown.code.getLocalBounds());
    };
    const auto isSame = [] (const juce::Image& a, const juce::Image& b)
    {
        for (int y = 0; y < a.getHeight(); ++y)
            for (int x = 0; x < a.getWidth(); ++x)
                if (a.getPixelAt (x, y) != b.getPixelAt (x, y))
                    return false;
        return true;
    };
    picture (editor);
    const std::tuple<int, int, const char*> changes[] { { 0, 3, "'" }, { 3, 0, "C" }, { 5, 1, "/*" }, { 1, 0, "*/" }, { 0, 0, "\n'" } };
    for (const auto& [line, index, text] : changes)
    {
        editor.document.insertText ({ editor.document, line, index }, text);
        Editor fresh;
        fresh.document.replaceAllContent (editor.document.getAllContent());
        EXPECT_TRUE (isSame (picture (editor), picture (fresh))) << editor.document.getAllContent();
    }
}

TEST (FunctionCatalogue, ListsAndFinds)
{
    CInsertFunctionComponent catalogue;
    EXPECT_EQ (catalogue.getCategories().size(), 20);
    EXPECT_EQ (catalogue.getCategories()[0], "行情函数"_s);
    auto sorted = catalogue.getShownFunctions();
    sorted.sort (false);
    EXPECT_EQ (catalogue.getShownFunctions(), sorted);
    EXPECT_EQ (catalogue.getSelectedFunction(), sorted[0]);

    auto found = catalogue.findMatches ("ma");
    found.removeRange (5, found.size());
    EXPECT_EQ (found, juce::StringArray ("MA", "MAX", "MARKETNAME", "MARKETLABEL", "EMA"));
    EXPECT_TRUE (catalogue.findMatches ("SUPERIN").isEmpty());
    catalogue.selectFunction ("EMA");
    EXPECT_EQ (catalogue.getSelectedFunction(), "EMA");

    catalogue.selectFunction ("OPEN");
    catalogue.sortBy (CInsertFunctionComponent::aliasColumn);                    // by initials: 比 before 成
    const auto byAlias = catalogue.getShownFunctions();
    EXPECT_LT (byAlias.indexOf ("AMOUNT"), byAlias.indexOf ("CLOSE"));
    catalogue.sortBy (CInsertFunctionComponent::aliasColumn);
    EXPECT_GT (catalogue.getShownFunctions().indexOf ("AMOUNT"), catalogue.getShownFunctions().indexOf ("CLOSE"));
    catalogue.sortBy (CInsertFunctionComponent::nameColumn);                     // the names began in order: the first click reverses them
    EXPECT_GT (catalogue.getShownFunctions().indexOf ("AMOUNT"), catalogue.getShownFunctions().indexOf ("CLOSE"));
}

TEST (SearchBox, SaysThatNothingWasFoundUntilTheUserGoesOn)
{
    FormulaPanel window;
    CLookComponent box;
    juce::TextEditor other;
    window.setSize (400, 300);
    box.setBounds (0, 0, 195, 24);
    box.addToParent (window);
    window.addAndMakeVisible (other);
    window.addToDesktop (0);
    window.setVisible (true);
    const auto& children = window.getChildren();
    const auto isSaid = [&children]
    {
        return std::any_of (children.begin(), children.end(),
                            [] (auto* child) { return dynamic_cast<juce::Label*> (child) != nullptr && child->isVisible(); });
    };
    auto& button = dynamic_cast<juce::Button&> (*box.getChildComponent (1));

    ASSERT_TRUE (waitUntil ([&button]
    {
        button.grabKeyboardFocus();
        return button.hasKeyboardFocus (false);
    }));
    box.getEditor().setText ("zzz", false);
    button.onClick();
    EXPECT_TRUE (isSaid());
    other.grabKeyboardFocus();
    EXPECT_FALSE (isSaid());

    // After a click into the matches the user types on.
    box.findMatches = [] (const juce::String&) { return juce::StringArray ("MA", "MACD"); };
    box.getEditor().grabKeyboardFocus();
    box.getEditor().setText ("m");
    ASSERT_TRUE (waitUntil ([&window] { return window.getComponentAt (20, 60) != &window; }));
    for (const int buttons : { (int) juce::ModifierKeys::leftButtonModifier, 0 })
        window.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, { 20, 60 }, buttons, 0, 0,
                                            juce::Time::currentTimeMillis());
    EXPECT_TRUE (box.getEditor().hasKeyboardFocus (false));

    juce::String chosen;
    box.onChosen = [&chosen] (const juce::String& match) { chosen = match; };
    box.getEditor().setText (" ma ", false);             // as it was copied elsewhere
    button.onClick();
    EXPECT_EQ (chosen, "MA");
}
