// Reads the words of a formula's text.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct Token
{
    enum Kind : int
    {
        endOfText, name, number, percent, text,
        add = 31, subtract, multiply, divide,         // operators have the numbers of their opcodes
        equal = 39, notEqual, greater, greaterEqual, less, lessEqual, logicalAnd, logicalOr,
        openParenthesis = 641, closeParenthesis, comma, semicolon, assign, colon, quote, dot, at, hash, dollar, doubleHash,
        openSquareBracket, closeSquareBracket,
        illegal,
        malformedNumber, longName, longText
    };

    int kind = endOfText;
    std::string word;                                 // name in capitals, literal as written
    float value = 0;
    int line = 0, column = 0;
    size_t position = 0;                              // of its first byte
};

// Cheap to copy: looking ahead is reading on with a copy.
class Scanner
{
public:
    explicit Scanner (std::string_view sourceToUse) : source (sourceToUse.substr (0, sourceToUse.find ('\0'))) {}

    Token next();
    std::string readReferenceName();                  // up to one of . # $ @ ' ; or a double quote
    size_t getPosition() const { return position; }   // behind the last token

private:
    char peek (size_t ahead = 0) const { return position + ahead < source.size() ? source[position + ahead] : '\0'; }
    void advance();
    void advanceTo (size_t newPosition) { while (position < newPosition) advance(); }
    void skipBlanks();
    void readNumber (Token& token);
    void readHexadecimal (Token& token);
    void readOperator (Token& token);
    void readName (Token& token);
    void readText (Token& token);
    bool readIfNext (char c);

    std::string_view source;
    size_t position = 0;
    int line = 0, column = 0;
};
