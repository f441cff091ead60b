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

// How many bytes a blank has that comes from web pages or input methods (no-break, ideographic, without width). 0: the text begins with none.
size_t getSpecialBlankLength (std::string_view rest)
{
    for (const std::string_view blank : { "\u00a0", "\u3000", "\u200b", "\ufeff" })
        if (rest.starts_with (blank))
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

// Goes on by one byte, and counts lines and columns as editors do: a Chinese character takes two, and a tab leads to the next multiple of four.
void Scanner::advance()
{
    const auto c = static_cast<uint8_t> (peek());
    const bool isInsideCharacter = (c & 0xc0) == 0x80;                   // in UTF-8: its first byte has counted the columns
    ++position;
    if (c == '\n')
    {
        ++line;
        column = 0;
    }
    else if (c == '\t')
        column = (column / tabWidth + 1) * tabWidth;
    else if (c != '\r' && ! isInsideCharacter)
        column += c < 0x80 ? 1 : 2;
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
            const size_t specialBlankLength = getSpecialBlankLength (source.substr (position));
            const bool isAtMeaningfulText = specialBlankLength == 0;
            if (isAtMeaningfulText)
                return;
            advanceTo (position + specialBlankLength);
        }
    }
}

// Reads the next name, number, text in quotes, operator or sign of a formula's text. At the end it gives tokens of the kind `endOfText`.
Token Scanner::next()
{
    skipBlanks();
    Token token;
    token.line = line;
    token.column = column;
    token.position = position;

    if (position >= source.size())
        return token;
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

// Reads a text in single quotes. If the closing one is missing, the text goes up to the end of the formula.
void Scanner::readText (Token& token)
{
    const size_t closingQuote = std::min (source.find ('\'', position + 1), source.size());
    token.word = source.substr (position + 1, closingQuote - position - 1);
    std::erase (token.word, '\xff');                  // this byte separates stored texts
    token.kind = getGbkLength (token.word) > maxLiteralLength ? Token::longText : Token::text;
    advanceTo (std::min (closingQuote + 1, source.size()));
}

// Reads a number such as 0xFF. Letters that aren't hexadecimal digits count as 0.
void Scanner::readHexadecimal (Token& token)
{
    constexpr double largestValue = 3e38;             // a float holds no more
    constexpr size_t prefixLength = 2;                // 0x
    advanceTo (position + prefixLength);
    double value = 0;
    for (; isNameCharacter (peek()) || isDigit (peek()); advance())
        value = value * 16 + getHexDigit (peek());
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

// Reads an operator, bracket or other sign of one or two characters.
void Scanner::readOperator (Token& token)
{
    const char c = peek();
    advance();
    switch (c)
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

// Inside a reference such as "MACD.DIFF#WEEK": the name up to the next sign that separates its parts, or up to a quote.
std::string Scanner::readReferenceName()
{
    const size_t start = position;
    while (position < source.size() && std::string_view (".#$@';\"").find (peek()) == std::string_view::npos)
        advance();
    return std::string (source.substr (start, position - start));
}
