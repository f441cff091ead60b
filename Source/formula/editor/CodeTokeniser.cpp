#include "formula/editor/CodeTokeniser.h"

#include "formula/FunctionTable.h"
#include "formula/Text.h"

namespace
{
constexpr size_t longestName = 20;                       // the compiler refuses longer ones

// Words that are followed by a number: LINETHICK3, PXUP10.
constexpr const char* numberedWords[] { "ALIGN", "LINETHICK", "PRECISION", "PXDN", "PXUP", "SHIFT" };
constexpr const char* statementWords[] { "END", "THEN", "ELSE", "UNTIL",
                                         "DATA3", "DATA4", "DATA5", "DATA6", "DATA7", "DATA8", "DATA9", "DATA10", "DOWNTO", "REPEAT", "CONTINUE" };

// The order in which completions are offered: short words first. Long ones, of 10 letters and more, are sorted by the alphabet alone.
bool isOfferedBefore (const FormulaWord& a, const FormulaWord& b)
{
    constexpr int longWord = 10;
    const int lengthA = std::min (a.word.length(), longWord);
    const int lengthB = std::min (b.word.length(), longWord);
    return lengthA != lengthB ? lengthA < lengthB : a.word < b.word;
}

// All words of the formula language, in the order in which they are offered to the user.
struct Vocabulary
{
    // Collects all words, each of them once.
    Vocabulary()
    {
        for (const auto& function : getFormulaFunctions())
            for (const auto& word : { function.name, function.alias })
                addWord (word, function);
        for (const auto* word : statementWords)
            words.insert (FormulaWord { .word = word, .name = word });
        for (const auto& word : words)
            byText.emplace (word.word.toStdString(), &word);
    }

    // Adds one word to those that the formula editor knows, with the texts that explain the function of this name. Some
    // functions have a second name, which is added in the same way. For the others, the second name is empty.
    void addWord (std::string_view word, const FormulaFunction& function)
    {
        if (! word.empty())
            words.insert (FormulaWord { .word = toText (word), .name = toText (function.name),
                                        .brief = toText (function.chineseName), .help = toText (function.help) });
    }

    std::set<FormulaWord, decltype (&isOfferedBefore)> words { &isOfferedBefore };
    std::unordered_map<std::string, const FormulaWord*> byText;
};

const Vocabulary& getVocabulary()
{
    static const Vocabulary vocabulary;
    return vocabulary;
}

// Finds a word of the formula language, written in capitals. Some words are followed by a number: LINETHICK3 gives LINETHICK.
const FormulaWord* findWordInCapitals (const std::string& word)
{
    const auto& words = getVocabulary().byText;
    const auto found = words.find (word);
    if (found != words.end())
        return found->second;
    const auto withoutNumber = word.substr (0, word.find_last_not_of ("0123456789") + 1);
    const bool mayHaveNumber = std::ranges::find (numberedWords, withoutNumber) != std::end (numberedWords);
    return mayHaveNumber ? words.at (withoutNumber) : nullptr;
}

using Source = juce::CodeDocument::Iterator;
constexpr int noNumber = -1;                             // instead of a token type

bool isDigit (juce::juce_wchar c) { return c >= '0' && c <= '9'; }
bool isLetter (juce::juce_wchar c)                       // the toolkit's own test knows no Chinese letters
{
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == '@' || (c >= 128 && ! isChinesePunctuation (c));
}
bool isPartOfWord (juce::juce_wchar c) { return isLetter (c) || isDigit (c); }
bool isHexDigit (juce::juce_wchar c) { return juce::CharacterFunctions::getHexDigitValue (c) >= 0; }

// Skips all characters that match, and counts them.
int skip (Source& source, bool (*matches) (juce::juce_wchar))
{
    int count = 0;
    while (matches (source.peekNextChar()))
    {
        source.skip();
        ++count;
    }
    return count;
}

// Skips the next character if it is one of these. Returns whether it was.
bool skipOneOf (Source& source, std::string_view characters)
{
    const bool isOneOfThem = std::ranges::find (characters, source.peekNextChar()) != characters.end();
    if (isOneOfThem)
        source.skip();
    return isOneOfThem;
}

// Skips a number such as 0x1F. Returns false and skips nothing if there is none.
bool skipHexNumber (Source& source)
{
    Source ahead (source);
    const bool isFound = skipOneOf (ahead, "0") && skipOneOf (ahead, "xX") && skip (ahead, isHexDigit) > 0;
    if (isFound)
        source = ahead;
    return isFound;
}

// Skips the exponent of a number, such as e3 or E-3. Returns false and skips nothing if there is none.
bool skipExponent (Source& source)
{
    Source ahead (source);
    if (! skipOneOf (ahead, "eE"))
        return false;
    skipOneOf (ahead, "+-");
    const bool isFound = skip (ahead, isDigit) > 0;
    if (isFound)
        source = ahead;
    return isFound;
}

// Reads a number such as 5, 1.5, .5 or 2e-3f, and returns its token type, or noNumber.
int readDecimalNumber (Source& source)
{
    int numDigits = skip (source, isDigit);
    const bool hasPoint = skipOneOf (source, ".");
    if (hasPoint)
        numDigits += skip (source, isDigit);
    if (numDigits == 0)
        return noNumber;
    const bool hasExponent = skipExponent (source);
    const bool hasFloatSuffix = skipOneOf (source, "fF");
    return hasPoint || hasExponent || hasFloatSuffix ? CCodeEditorTokeniser::floatingPoint : CCodeEditorTokeniser::integer;
}

// Reads a number in the text of a formula, and returns its type, which decides on its colour. If there is no number at
// this place, it reads nothing and returns noNumber.
int readNumber (Source& source)
{
    // `source` itself only moves on when a number was found.
    Source ahead (source);
    skipOneOf (ahead, "-");
    const int type = skipHexNumber (ahead) ? (int) CCodeEditorTokeniser::integer : readDecimalNumber (ahead);
    if (type == CCodeEditorTokeniser::integer)
    {
        // As in C, a whole number may end with L or U.
        skipOneOf (ahead, "LUlu");

        // With other letters behind it, as in 5MA, it isn't a number.
        if (isPartOfWord (ahead.peekNextChar()))
            return noNumber;
    }
    if (type != noNumber)
        source = ahead;
    return type;
}

// Skips a text in quotation marks. A mark behind a backslash belongs to the text.
void skipQuotedText (Source& source)
{
    const auto quote = source.nextChar();
    for (auto c = source.nextChar(); c != quote && c != 0; c = source.nextChar())
        if (c == '\\')
            source.skip();
}

// Takes a word from the source and returns it, with a question mark for each Chinese character.
std::string takeWord (Source& source)
{
    std::string word;
    while (isPartOfWord (source.peekNextChar()))
    {
        const auto c = source.nextChar();
        word += c < 128 ? (char) c : '?';
    }
    return word;
}

bool isBeforeColon (Source source) { source.skipWhitespace(); return source.peekNextChar() == ':'; }

// Reads a word and returns its token type: a word of the formula language, a name before a colon, or another name.
int readWord (Source& source)
{
    const auto word = takeWord (source);
    if (word.length() > longestName)
        return CCodeEditorTokeniser::identifier;
    if (findWordInCapitals (toUpperAscii (word)) != nullptr)
        return CCodeEditorTokeniser::keyword;
    if (! isBeforeColon (source))
        return CCodeEditorTokeniser::identifier;
    source.skipWhitespace();                             // the spaces before the colon become part of the name's token
    return CCodeEditorTokeniser::colonVariable;
}

bool isAtComment (Source source) { return skipOneOf (source, "/") && skipOneOf (source, "/*"); }
void skipLineEnd (Source& source) { skipOneOf (source, "\r"); skipOneOf (source, "\n"); }
bool isAtLineEnd (const Source& source) { return source.peekNextChar() == '\n' || source.peekNextChar() == 0; }

// Skips the rest of a line up to a comment. A line that ends with a backslash goes on in the next one.
void skipPreprocessorLine (Source& source)
{
    while (! isAtLineEnd (source) && ! isAtComment (source))
    {
        if (source.peekNextChar() == '"')
            skipQuotedText (source);
        else if (skipOneOf (source, "\\"))
            skipLineEnd (source);
        else
            source.skip();
    }
}

// Skips a comment: // with the rest of its line, or /* with all up to its end.
void skipComment (Source& source)
{
    source.skip();                                       // the first slash
    const bool mayHaveSeveralLines = skipOneOf (source, "*");
    if (! mayHaveSeveralLines)
        return source.skipToEndOfLine();
    for (auto c = source.nextChar(); c != 0; c = source.nextChar())
        if (c == '*' && skipOneOf (source, "/"))
            return;
}

// Reads an operator, a bracket or a punctuation mark in the text of a formula, and returns its type, which decides on
// its colour. An operator of several characters, such as <=, is read as a whole.
int readSign (Source& source)
{
    using Type = CCodeEditorTokeniser;
    const auto sign = source.nextChar();
    switch (sign)
    {
        case ',': case ';': case ':': case '.': return Type::punctuation;
        case '(': case ')': case '{': case '}': return Type::bracket;
        case '?': case '~': return Type::op;

        // In A[1], these brackets work as a function.
        case '[': case ']': return Type::keyword;

        // These can have an = behind them, as in *=.
        case '*': case '/': case '%': case '=': case '!':
            skipOneOf (source, "=");
            return Type::op;

        // These can be doubled or have an = behind them: ++ and +=.
        case '+': case '-':
            skipOneOf (source, sign == '+' ? "+=" : "-=");
            return Type::op;

        // These can be doubled, have an = behind them, or both: <<, <= and <<=.
        case '<': case '>': case '&': case '|': case '^':
            if (source.peekNextChar() == sign)
                source.skip();
            skipOneOf (source, "=");
            return Type::op;

        default: return Type::error;
    }
}
}

bool isChinesePunctuation (juce::juce_wchar character)
{
    static const auto marks = "！（）—：《》？‘’”“，。；、【】"_s;
    return marks.containsChar (character);
}

const FormulaWord* findFormulaWord (const juce::String& word) { return findWordInCapitals (word.toUpperCase().toStdString()); }

std::vector<const FormulaWord*> findCompletions (const juce::String& beginning)
{
    std::vector<const FormulaWord*> found;
    for (const auto& word : getVocabulary().words)
        if (word.word.startsWithIgnoreCase (beginning))
            found.push_back (&word);
    return found;
}

// Reads the next word, number, sign or comment in the text of a formula, with the blanks in front of it. Returns its
// type, which decides on its colour in the editor.
int CCodeEditorTokeniser::readNextToken (juce::CodeDocument::Iterator& source)
{
    source.skipWhitespace();
    const auto c = source.peekNextChar();

    // A point or a minus may begin a number, or stand alone.
    if (isDigit (c) || c == '.' || c == '-')
    {
        const int numberType = readNumber (source);
        if (numberType != noNumber)
            return numberType;
    }
    if (isLetter (c))
        return readWord (source);
    if (isAtComment (source))
    {
        skipComment (source);
        return comment;
    }

    switch (c)
    {
        // The text has ended. The type doesn't matter, as nothing is left to be coloured.
        case 0: return error;

        case '"': case '\'': skipQuotedText (source); return text;
        case '#': skipPreprocessorLine (source); return preprocessor;
        default: return readSign (source);
    }
}

juce::CodeEditorComponent::ColourScheme CCodeEditorTokeniser::getDefaultColourScheme()
{
    constexpr struct { const char* name; uint32_t colour; } types[] {
        { "Error", 0xffcc0000 }, { "Comment", 0xff00aa00 }, { "Keyword", 0xff0000cc }, { "Operator", 0xff225500 },
        { "Identifier", 0xff000000 }, { "Integer", 0xff880000 }, { "Float", 0xff885500 }, { "String", 0xff990099 },
        { "Bracket", 0xff000055 }, { "Punctuation", 0xff004400 },
        { "Preprocessor Text", 0xff660000 }, { "Colon Variable", 0xffff0000 } };
    juce::CodeEditorComponent::ColourScheme scheme;
    for (const auto& [name, colour] : types)
        scheme.set (name, juce::Colour (colour));
    return scheme;
}
