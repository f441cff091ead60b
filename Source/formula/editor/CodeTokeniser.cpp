#include "formula/editor/CodeTokeniser.h"

#include "formula/FunctionTable.h"

namespace
{
constexpr int longestWord = 20, longWord = 10;           // completions are sorted by length; words beyond longWord count as equally long

// Words that are followed by a number: LINETHICK3, PXUP10.
constexpr const char* numberedWords[] { "ALIGN", "LINETHICK", "PRECISION", "PXDN", "PXUP", "SHIFT" };
constexpr const char* statementWords[] { "END", "THEN", "ELSE", "UNTIL",
                                         "DATA3", "DATA4", "DATA5", "DATA6", "DATA7", "DATA8", "DATA9", "DATA10",
                                         "DOWNTO", "REPEAT", "CONTINUE" };

struct Vocabulary
{
    Vocabulary()
    {
        for (const auto& function : getFormulaFunctions())
            for (const auto& word : { function.name, function.alias })
                add ({ toText (word), toText (function.name), toText (function.chineseName), toText (function.help) });
        for (const auto* word : statementWords)
            add ({ word, word, {}, {} });
        // Completions are offered in this order: short words first, and all long ones by the alphabet.
        std::sort (words.begin(), words.end(), [] (const auto& a, const auto& b)
        {
            const int lengthA = std::min (a.word.length(), longWord), lengthB = std::min (b.word.length(), longWord);
            return lengthA != lengthB ? lengthA < lengthB : a.word < b.word;
        });
        for (const auto& word : words)
            byWord.emplace (word.word.toStdString(), &word);
    }

    void add (FormulaWord word)
    {
        // The function IF comes before the statement of that name.
        const bool isNew = word.word.isNotEmpty() && known.insert (word.word).second;
        if (isNew)
            words.push_back (std::move (word));
    }

    std::vector<FormulaWord> words;
    std::unordered_map<std::string, const FormulaWord*> byWord;
    std::set<juce::String> known;
};

const Vocabulary& getVocabulary()
{
    static const Vocabulary vocabulary;
    return vocabulary;
}

// Finds a word of the formula language, written in capitals. Some words are followed by a number: LINETHICK3 gives LINETHICK.
const FormulaWord* findUpperCase (const std::string& word)
{
    const auto& words = getVocabulary().byWord;
    if (const auto found = words.find (word); found != words.end())
        return found->second;
    const auto stem = word.substr (0, word.find_last_not_of ("0123456789") + 1);
    const bool isNumbered = std::any_of (std::begin (numberedWords), std::end (numberedWords), [&stem] (const char* numbered)
    {
        return stem == numbered;
    });
    return isNumbered ? words.at (stem) : nullptr;
}

using Source = juce::CodeDocument::Iterator;

bool isDigit (juce::juce_wchar c) { return c >= '0' && c <= '9'; }
bool isLetter (juce::juce_wchar c)                       // the toolkit's own test knows no Chinese letters
{
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == '@' || (c >= 128 && ! isChinesePunctuation (c));
}
bool isHexDigit (juce::juce_wchar c) { return juce::CharacterFunctions::getHexDigitValue (c) >= 0; }

int skip (Source& source, bool (*matches) (juce::juce_wchar))
{
    int count = 0;
    for (; matches (source.peekNextChar()); source.skip())
        ++count;
    return count;
}

bool skipChar (Source& source, juce::juce_wchar c)
{
    const bool found = source.peekNextChar() == c;
    if (found)
        source.skip();
    return found;
}

// Reads a number such as 5, 0x1F, 1.5 or 2e-3f, and returns its token type. Returns 0 and reads nothing where no number stands.
int readNumber (Source& source)
{
    using Type = CCodeEditorTokeniser;
    Source ahead (source);
    skipChar (ahead, '-');
    int type = Type::integer;
    if (Source hex (ahead); skipChar (hex, '0') && (skipChar (hex, 'x') || skipChar (hex, 'X')) && skip (hex, isHexDigit) > 0)
        ahead = hex;
    else
    {
        const int wholeDigits = skip (ahead, isDigit);
        Source fraction (ahead);
        const bool hasPoint = skipChar (fraction, '.');
        const int fractionDigits = hasPoint ? skip (fraction, isDigit) : 0;
        if (wholeDigits + fractionDigits == 0)
            return 0;
        if (hasPoint)
        {
            ahead = fraction;
            type = Type::floatingPoint;
        }
        if (Source exponent (ahead); skipChar (exponent, 'e') || skipChar (exponent, 'E'))
        {
            if (! skipChar (exponent, '-'))
                skipChar (exponent, '+');
            if (skip (exponent, isDigit) > 0)
            {
                ahead = exponent;
                type = Type::floatingPoint;
            }
        }
        if (skipChar (ahead, 'f') || skipChar (ahead, 'F'))
            type = Type::floatingPoint;
    }
    if (type == Type::integer)
        for (const char suffix : { 'L', 'U', 'l', 'u' })
            if (skipChar (ahead, (juce::juce_wchar) suffix))
                break;
    if (type == Type::integer && (isLetter (ahead.peekNextChar()) || isDigit (ahead.peekNextChar())))
        return 0;
    source = ahead;
    return type;
}

void skipQuotedText (Source& source)
{
    const auto quote = source.nextChar();
    for (auto c = source.nextChar(); c != quote && c != 0; c = source.nextChar())
        if (c == '\\')
            source.skip();
}

// Reads a name and returns its token type. A name before a colon defines a line of the chart, and is coloured together with the blanks behind it.
int readWord (Source& source)
{
    using Type = CCodeEditorTokeniser;
    char word[longestWord + 1];                          // the language's words are plain letters
    int length = 0;
    bool isPlain = true;
    for (auto c = source.peekNextChar(); isLetter (c) || isDigit (c); c = source.peekNextChar())
    {
        isPlain = isPlain && c < 128 && length < longestWord;
        if (isPlain)
            word[length] = (char) (c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
        ++length;
        source.skip();
    }
    if (isPlain && findUpperCase ({ word, (size_t) length }) != nullptr)
        return Type::keyword;
    if (length > longestWord)
        return Type::identifier;
    Source ahead (source);
    ahead.skipWhitespace();
    if (ahead.peekNextChar() != ':')
        return Type::identifier;
    source = ahead;
    return Type::colonVariable;
}

// Skips a line that begins with #, up to its end or to a comment.
void skipPreprocessorLine (Source& source)
{
    for (auto c = source.peekNextChar(); c != 0 && c != '\n'; c = source.peekNextChar())
    {
        if (c == '"')
        {
            skipQuotedText (source);
            continue;
        }
        if (c == '/')
        {
            Source ahead (source);
            ahead.skip();
            if (const auto next = ahead.peekNextChar(); next == '/' || next == '*')
                return;
        }
        source.skip();
        if (c == '\\')                                   // the directive goes on in the next line
        {
            skipChar (source, '\r');
            skipChar (source, '\n');
        }
    }
}

void skipComment (Source& source)
{
    for (auto c = source.nextChar(); c != 0; c = source.nextChar())
        if (c == '*' && skipChar (source, '/'))
            return;
}
}

bool isChinesePunctuation (juce::juce_wchar character)
{
    static const auto marks = "！（）—：《》？‘’”“，。；、【】"_s;
    return marks.containsChar (character);
}

const FormulaWord* findFormulaWord (const juce::String& word) { return findUpperCase (word.toUpperCase().toStdString()); }

std::vector<const FormulaWord*> findCompletions (const juce::String& beginning)
{
    std::vector<const FormulaWord*> found;
    for (const auto& word : getVocabulary().words)
        if (word.word.startsWithIgnoreCase (beginning))
            found.push_back (&word);
    return found;
}

int CCodeEditorTokeniser::readNextToken (juce::CodeDocument::Iterator& source)
{
    source.skipWhitespace();
    const auto c = source.peekNextChar();
    if (isDigit (c) || c == '.')
    {
        if (const int number = readNumber (source))
            return number;
        source.skip();
        return c == '.' ? punctuation : error;
    }
    if (isLetter (c))
        return readWord (source);

    switch (c)
    {
        case 0: return error;
        case ',': case ';': case ':': source.skip(); return punctuation;
        case '(': case ')': case '{': case '}': source.skip(); return bracket;
        case '[': case ']': source.skip(); return keyword;
        case '"': case '\'': skipQuotedText (source); return text;
        case '?': case '~': source.skip(); return op;
        case '#': skipPreprocessorLine (source); return preprocessor;

        case '/':
            source.skip();
            if (source.peekNextChar() == '/')
            {
                source.skipToEndOfLine();
                return comment;
            }
            if (skipChar (source, '*'))
            {
                skipComment (source);
                return comment;
            }
            skipChar (source, '=');
            return op;

        case '-':
            if (const int number = readNumber (source))
                return number;
            [[fallthrough]];
        case '+':
            source.skip();
            if (! skipChar (source, c))
                skipChar (source, '=');
            return op;

        case '*': case '%': case '=': case '!':
            source.skip();
            skipChar (source, '=');
            return op;

        case '<': case '>': case '&': case '|': case '^':
            source.skip();
            skipChar (source, c);
            skipChar (source, '=');
            return op;

        default: source.skip(); return error;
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
