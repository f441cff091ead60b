// Colours of a formula's text, and what the editor knows of the language's words.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

// Texts of the function table.
inline juce::String toText (std::string_view text) { return juce::String::fromUTF8 (text.data(), (int) text.size()); }

struct FormulaWord
{
    juce::String word {};                                // in capitals; a name or an alias
    juce::String name {}, brief {}, help {};             // of the function that it stands for; statement words have no texts
};

const FormulaWord* findFormulaWord (const juce::String& word);       // in any case. LINETHICK3: its LINETHICK
std::vector<const FormulaWord*> findCompletions (const juce::String& beginning);     // the short ones first

bool isChinesePunctuation (juce::juce_wchar character);

class CCodeEditorTokeniser final : public juce::CodeTokeniser
{
public:
    enum TokenType { error, comment, keyword, op, identifier, integer, floatingPoint, text, bracket, punctuation, preprocessor, colonVariable };

    int readNextToken (juce::CodeDocument::Iterator& source) override;
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override;
};
