// What the windows for formulas share. Their bodies are white in both skins.
#pragma once

#include "QZ_Common/UserChange.h"
#include "formula/Formula.h"
#include "widgets/Dialogs.h"
#include "widgets/LookAndFeels.h"

namespace formulaColours
{
constexpr uint32_t text = 0xff333333, faintText = 0xff999999, hint = 0xffcccccc, frame = 0xffa9b0c4, focusedFrame = 0xff1f76c4,
                   marked = 0xffe5e5e5, markedText = 0xffb4d5f5, listGround = 0xfffafafa, orange = 0xffff9000, good = 0xff01d56a, bad = 0xffff2d4b,
                   errorFrame = 0xffff414a, errorGround = 0xfffbeaeb, gridLine = 0xffcccccc, accent = 0xff2289e7;
}

// The skin's colours for buttons and headers, dark on white for everything else.
class FormulaLook : public LookAndFeelBase
{
public:
    FormulaLook();
    juce::Font getComboBoxFont (juce::ComboBox&) override;
    void drawScrollbar (juce::Graphics&, juce::ScrollBar&, int x, int y, int width, int height, bool vertical,
                        int thumbStart, int thumbSize, bool over, bool down) override;
};

class FormulaPanel : public juce::Component
{
public:
    FormulaPanel() { setLookAndFeel (&look); }
    ~FormulaPanel() override { setLookAndFeel (nullptr); }
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::white); }

private:
    FormulaLook look;
};

void drawFrame (juce::Graphics& g, juce::Rectangle<int> area, bool hasKeyboard = false);

// Draws pieces of text one behind the other.
struct TextPiece { juce::String text; uint32_t colour; };
void drawPieces (juce::Graphics& g, std::initializer_list<TextPiece> pieces, juce::Rectangle<int> area);
int getPiecesWidth (const juce::Font& font, std::initializer_list<TextPiece> pieces);

class CFormulaDrawButton final : public juce::TextButton
{
public:
    enum Kind { confirm, dismiss };
    explicit CFormulaDrawButton (const juce::String& caption, Kind newKind = confirm, int width = 70)
        : juce::TextButton (caption), kind (newKind) { setSize (width, 30); }
    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    const Kind kind;
};

class CCheckBox final : public juce::Button
{
public:
    CCheckBox();
    void paintButton (juce::Graphics&, bool over, bool down) override;
};

// The result of a test, below the source.
class CTestFormulaLabel final : public juce::Component
{
public:
    void setResult (const juce::String& error);          // empty: the test has passed
    void sourceChanged();
    const juce::String& getText() const { return result; }
    void paint (juce::Graphics&) override;

private:
    juce::String result;
    bool hasPassed = false;
};

juce::String formatCompileMessage (int line, int code);  // line: from 0, as the compiler counts

// How many characters a field still takes.
class CInputTipLabel final : public juce::Component
{
public:
    void setRemaining (int characters) { remaining = characters; repaint(); }
    void paint (juce::Graphics&) override;

private:
    int remaining = 0;
};

// A red bubble under the field that it complains of. It covers the field's last pixels with its tip.
class CInputTipBox final : public juce::Component
{
public:
    CInputTipBox() { setInterceptsMouseClicks (false, false); }
    void showErrorUnder (juce::TextEditor& field, const juce::String& error);    // empty: the field is in order
    void placeUnder (const juce::TextEditor& field);
    void paint (juce::Graphics&) override;

private:
    juce::String text;
};

constexpr int maxNameCharacters = 16;                    // of a formula or group
class CGroupInputFilter final : public juce::TextEditor::InputFilter
{
public:
    juce::String filterNewText (juce::TextEditor&, const juce::String& newInput) override;
};

int getLengthWithoutSelection (const juce::TextEditor& editor);
inline juce::String refuseInput (const juce::TextEditor& editor) { return editor.getHighlightedText(); }    // what a filter returns then

void setUpNameField (CCustomTextEditor& field);          // font and filter
bool isReservedGroupName (const juce::String& name);     // of a category, or of house indicators

// Asks before changes are lost.
class CModifiableTipDlg final : public CQZCommonDialog
{
public:
    class CListener : public FormulaPanel                // the content of the dialog
    {
    public:
        virtual void saveChanges() = 0;                  // ends the dialog when all is kept
        virtual bool hasChanges() = 0;
        virtual void discardChanges() = 0;               // ends the dialog
    };

    CModifiableTipDlg (const juce::String& questionTitle, const juce::String& title, CListener& content, int buttons);
    CModifiableTipDlg (const juce::String& title, CListener& newContent, int buttons) : CModifiableTipDlg (title, title, newContent, buttons) {}

    void closeButtonPressed() override;
    void mouseDoubleClick (const juce::MouseEvent&) override;

private:
    const UserChangeBlocker userChangeBlocker;
    const juce::String questionTitle;
    CListener& listener;
    int numReports = 0;                                  // of double clicks on the window: two for each
};

// Tells how something went, or asks. A DialogResult.
enum class TipKind { success, failure, question, created };
struct TipText { juce::String title { "提示"_s }, heading {}, message {}, highlight {}, tail {}; };      // the message in three parts
int showTipDialog (TipKind kind, const TipText& text);
