// One key in a source of 2,000 lines, with all that follows it until it is painted: the toolkit's own editor with its C++ colours,
// and ours with its list of completions open. Ours may take twice as long.
#include <benchmark/benchmark.h>

#include "Screen.h"
#include "formula/editor/CodeEditor.h"

namespace
{
constexpr int numLines = 2000, editedLine = 1000;

juce::String makeSource()
{
    juce::StringArray lines;
    for (int i = 0; i < numLines; ++i)
        lines.add ("A" + juce::String (i) + ":=IF(CROSS(C,MA(CLOSE,5))," + juce::String (i) + ".5,REF(HIGH,1)*2); // "
                   + (i % 5 == 0 ? "均线"_s : juce::String ("average")));
    return lines.joinIntoString ("\n");
}

template <typename Tokeniser, typename Editor> void typeKeys (benchmark::State& state)
{
    FormulaPanel panel;
    panel.setSize (800, 650);
    juce::CodeDocument document;
    document.replaceAllContent (makeSource());
    Tokeniser tokeniser;
    Editor editor (document, tokeniser);
    panel.addAndMakeVisible (editor);
    editor.setBounds (290, 230, 490, 330);
    editor.moveCaretTo ({ document, editedLine, 0 }, false);
    panel.setVisible (true);
    Screen screen (panel);
    screen.paintFrame();

    const juce::KeyPress keys[] { { 'm', {}, 'm' }, juce::KeyPress (juce::KeyPress::backspaceKey) };
    size_t next = 0;
    for (auto _ : state)
    {
        const double start = getSeconds (CLOCK_THREAD_CPUTIME_ID);
        editor.keyPressed (keys[next++ % 2]);
        juce::MessageManager::getInstance()->runDispatchLoopUntil (1);
        screen.paintFrame();
        state.SetIterationTime (getSeconds (CLOCK_THREAD_CPUTIME_ID) - start);
    }
}

struct ToolkitEditor : juce::CodeEditorComponent
{
    ToolkitEditor (juce::CodeDocument& document, juce::CPlusPlusCodeTokeniser& tokeniser) : juce::CodeEditorComponent (document, &tokeniser)
    {
        setFont (juce::Font ("SimSun", 14.0f, juce::Font::plain));
    }
};
}

BENCHMARK (typeKeys<juce::CPlusPlusCodeTokeniser, ToolkitEditor>)->Name ("key/toolkit")->UseManualTime()->Unit (benchmark::kMillisecond);
BENCHMARK (typeKeys<CCodeEditorTokeniser, CCodeEditorCtrl>)->Name ("key/formula_editor")->UseManualTime()->Unit (benchmark::kMillisecond);

int main (int argc, char** argv)
{
    juce::ScopedJuceInitialiser_GUI toolkit;
    benchmark::Initialize (&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
