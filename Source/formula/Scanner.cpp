#include "formula/Scanner.h"

#include "formula/Text.h"

#include <algorithm>
#include <charconv>

namespace {

constexpr size_t maxNameLength = 15, maxLiteralLength = 1000;         // counted as in GBK
constexpr int tabWidth = 4;

bool isDigit (char c) { return c >= '0' && c <= '9'; }

bool isNameCharacter (char c)
{
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || static_cast<uint8_t> (c) >= 0x7f
        || std::string_view ("%_\\^`}~").find (c) != std::string_view::npos;
}

// A formula that was copied from a web page, or typed with a Chinese input method, may contain unusual blanks. If the
// text begins with one, this returns how many bytes it has, and otherwise 0.
size_t getSpecialBlankLength (std::string_view text)
{
    // One that keeps two words in the same line, one as wide as a Chinese character, and two without any width.
    for (const std::string_view blank : { "\u00a0", "\u3000", "\u200b", "\ufeff" })
        if (text.starts_with (blank))
            return blank.size();
    return 0;
}

// The value of a hexadecimal digit. Every other character counts as 0.
int getHexDigit (char c)
{
    const size_t value = std::string_view ("0123456789ABCDEF").find (toUpperAscii ({ &c, 1 }));
    return value == std::string_view::npos ? 0 : static_cast<int> (value);
}

}

// Goes on by one byte in the text of a formula, and keeps count of the line and column, by which errors are reported.
// Columns count as in editors: a Chinese character takes two, and a tab leads to the next multiple of four.
void Scanner::advance()
{
    const auto byte = static_cast<uint8_t> (peek());

    // In UTF-8, a Chinese character has several bytes. Only the first one counts. The others begin with the bits 1, 0.
    const bool isInsideCharacter = (byte & 0xc0) == 0x80;
    const bool isAscii = byte < 0x80;

    ++position;
    if (byte == '\n')
    {
        ++line;
        column = 0;
    }
    else if (byte == '\t')
        column = (column / tabWidth + 1) * tabWidth;
    else if (byte != '\r' && ! isInsideCharacter)
        column += isAscii ? 1 : 2;
}

// Skips what means nothing in the text of a formula: blanks, line ends and comments. An opening brace counts as
// a blank. A closing one doesn't, as it can be part of a name.
void Scanner::skipBlanks()
{
    while (position < source.size())
    {
        const char c = peek();

        // A comment goes from two slashes to the end of the line, or of the text if no other line follows.
        if (c == '/' && peek (1) == '/')
            advanceTo (std::min (source.find ('\n', position), source.size()));
        else if (c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == '{')
            advance();
        else
        {
            // Web pages and input methods put special blanks into texts, which have several bytes.
            const size_t specialBlankLength = getSpecialBlankLength (source.substr (position));
            const bool isAtMeaningfulText = specialBlankLength == 0;
            if (isAtMeaningfulText)
                return;
            advanceTo (position + specialBlankLength);
        }
    }
}

// Reads the next token of a user's formula: a name, a number, a text in quotes, or a sign such as an operator.
Token Scanner::next()
{
    skipBlanks();
    Token token;
    token.line = line;
    token.column = column;
    token.position = position;

    // A new token is of the kind endOfText.
    if (position >= source.size())
        return token;

    // The first character tells what it is.
    if (isDigit (peek()))
        readNumber (token);
    else if (isNameCharacter (peek()))
        readName (token);
    else if (peek() == '\'')
        readText (token);
    else
        readOperator (token);
    return token;
}

// Reads a name in the text of a formula: that of a function, variable or keyword. Capitals and small letters
// mean the same there, so `token` gets the name in capitals.
void Scanner::readName (Token& token)
{
    const size_t start = position;

    // Special blanks, such as the wide Chinese one, end a name, too. isNameCharacter would accept them.
    const auto isAtSpecialBlank = [this] { return getSpecialBlankLength (source.substr (position)) > 0; };
    while ((isNameCharacter (peek()) || isDigit (peek())) && ! isAtSpecialBlank())
        advance();
    token.word = toUpperAscii (source.substr (start, position - start));

    // The length is that in the encoding GBK, where a Chinese character counts as two.
    const bool isTooLong = getGbkLength (token.word) > maxNameLength;
    token.kind = isTooLong ? Token::longName : Token::name;
}

// Reads a text in single quotes from a user's formula. If the closing quote is
// missing, the text goes up to the formula's end.
void Scanner::readText (Token& token)
{
    const size_t start = position + 1, end = std::min (source.find ('\'', start), source.size());
    token.word = source.substr (start, end - start);

    // Formula files have this byte behind each text, so it can't be in a text.
    std::erase (token.word, '\xff');

    // The compiler refuses a longText.
    token.kind = getGbkLength (token.word) > maxLiteralLength ? Token::longText : Token::text;

    // Go on behind the closing quote, if there is one.
    advanceTo (std::min (end + 1, source.size()));
}

// Reads a hexadecimal number such as 0xFF from a user's formula. Letters that aren't hexadecimal digits count as 0.
void Scanner::readHexadecimal (Token& token)
{
    constexpr size_t lengthOf0x = 2;
    advanceTo (position + lengthOf0x);
    double value = 0;
    for (; isNameCharacter (peek()) || isDigit (peek()); advance())
        value = value * 16 + getHexDigit (peek());

    // A float can't hold much more than this.
    constexpr double largestValue = 3e38;
    token.value = static_cast<float> (std::min (value, largestValue));
}

// Reads a number such as 12, 0.5, 30% or 0xFF.
void Scanner::readNumber (Token& token)
{
    token.kind = Token::number;
    if (peek() == '0' && (peek (1) == 'x' || peek (1) == 'X'))
        return readHexadecimal (token);

    const size_t start = position;
    while (isDigit (peek()))
        advance();
    if (peek() == '.')
    {
        advance();
        if (! isDigit (peek()))
        {
            token.kind = Token::malformedNumber;
            return;
        }
        while (isDigit (peek()))
            advance();
    }

    const auto digits = source.substr (start, position - start);
    if (std::from_chars (digits.data(), digits.data() + digits.size(), token.value).ec != std::errc())
        token.kind = Token::malformedNumber;
    else if (readIfNext ('%'))
        token.kind = Token::percent;
}

// Whether the next character is this one. If so, it is read.
bool Scanner::readIfNext (char c)
{
    if (peek() != c)
        return false;
    advance();
    return true;
}

// Reads the next sign in the text of a user's formula, such as + or <=, and notes in the token which one it
// is. A sign has one or two characters.
void Scanner::readOperator (Token& token)
{
    const char firstCharacter = peek();
    advance();
    switch (firstCharacter)
    {
        case '(': token.kind = Token::openParenthesis; break;
        case ')': token.kind = Token::closeParenthesis; break;
        case '[': token.kind = Token::openSquareBracket; break;
        case ']': token.kind = Token::closeSquareBracket; break;
        case ',': token.kind = Token::comma; break;
        case ';': token.kind = Token::semicolon; break;
        case '+': token.kind = Token::add; break;
        case '-': token.kind = Token::subtract; break;
        case '*': token.kind = Token::multiply; break;
        case '/': token.kind = Token::divide; break;
        case '=': token.kind = Token::equal; break;
        case '@': token.kind = Token::at; break;
        case '$': token.kind = Token::dollar; break;
        case '.': token.kind = Token::dot; break;
        case '"': token.kind = Token::quote; break;
        case ':': token.kind = readIfNext ('=') ? Token::assign : Token::colon; break;
        case '<':
            token.kind = readIfNext ('=') ? Token::lessEqual : Token::less;
            if (token.kind == Token::less && readIfNext ('>'))
                token.kind = Token::notEqual;
            break;
        case '>': token.kind = readIfNext ('=') ? Token::greaterEqual : Token::greater; break;
        case '#': token.kind = readIfNext ('#') ? Token::doubleHash : Token::hash; break;
        case '&': token.kind = readIfNext ('&') ? Token::logicalAnd : Token::illegal; break;
        case '|': token.kind = readIfNext ('|') ? Token::logicalOr : Token::illegal; break;
        default:  token.kind = Token::illegal; break;
    }
}

// Users' formulas can refer to others: "MACD.DIFF#WEEK" means the output DIFF of the formula MACD, by the week. This
// reads one of the names in such a reference, up to the next sign that can't be part of it.
std::string Scanner::readReferenceName()
{
    constexpr std::string_view signsAfterName = ".#$@';\"";
    const size_t start = position;
    while (position < source.size() && signsAfterName.find (peek()) == std::string_view::npos)
        advance();
    return std::string (source.substr (start, position - start));
}
