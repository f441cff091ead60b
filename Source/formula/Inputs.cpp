#include "formula/Inputs.h"

#include "formula/FormulaErrors.h"
#include "formula/FunctionTable.h"
#include "formula/Scanner.h"
#include "formula/Text.h"
#include "formula/Words.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

// An INPUT statement of a formula's text, such as INPUT:N(20,2,300),P(2,1,10);
struct Declaration
{
    size_t start = 0, end = 0;                        // in the text, without the semicolon
    std::vector<FormulaParam> params;
};

// A number, with a minus sign if it is negative. Nothing if something else follows.
std::optional<float> readNumber (Scanner& scanner)
{
    Token token = scanner.next();
    const bool isNegative = token.kind == Token::subtract;
    if (isNegative)
        token = scanner.next();
    if (token.kind != Token::number)
        return {};
    return isNegative ? -token.value : token.value;
}

// Reads a parameter in the form NAME (default, minimum, maximum, step). All but the default may be missing. Then the minimum is 0, the maximum 100
// and the step 1, but a default outside these limits becomes a limit itself.
std::optional<FormulaParam> readParameter (Scanner& scanner)
{
    const Token name = scanner.next();
    if (name.kind != Token::name || scanner.next().kind != Token::openParenthesis)
        return {};
    const auto defaultValue = readNumber (scanner);
    if (! defaultValue)
        return {};

    FormulaParam param { .name = name.word, .defaultValue = *defaultValue };
    param.minimum = std::min (*defaultValue, 0.0f);
    param.maximum = std::max (*defaultValue, 100.0f);
    param.stepValue = 1;
    Token token = scanner.next();
    for (float* value : { &param.minimum, &param.maximum, &param.stepValue })
    {
        if (token.kind != Token::comma)
            break;
        const auto number = readNumber (scanner);
        if (! number)
            return {};
        *value = *number;
        token = scanner.next();
    }
    return token.kind == Token::closeParenthesis ? std::optional (param) : std::nullopt;
}

// The kind of the next token, which stays to be read: a copy of the scanner reads it.
int lookAhead (const Scanner& scanner) { return Scanner (scanner).next().kind; }

// Reads the colon and the parameters of an INPUT statement, up to its semicolon. False if it is incomplete or can't be read.
bool readDeclaration (Scanner& scanner, Declaration& declaration)
{
    do
    {
        scanner.next();                               // the colon, or the comma between two parameters
        const auto param = readParameter (scanner);
        if (! param)
            return false;
        declaration.params.push_back (*param);
        declaration.end = scanner.getPosition();
    }
    while (lookAhead (scanner) == Token::comma);
    return lookAhead (scanner) == Token::semicolon || lookAhead (scanner) == Token::end;
}

// The INPUT statements of a formula's text. Nothing if one of them is incomplete or can't be read.
std::optional<std::vector<Declaration>> findDeclarations (const std::string& source)
{
    std::vector<Declaration> found;
    Scanner scanner (source);
    bool isStatementStart = true;
    for (Token token = scanner.next(); token.kind != Token::end; token = scanner.next())
    {
        const bool isInput = token.kind == Token::name && findKeyword (token.word) == Keyword::input;
        if (isStatementStart && isInput && lookAhead (scanner) == Token::colon)
        {
            found.push_back ({ .start = token.position });
            if (! readDeclaration (scanner, found.back()))
                return {};
        }
        isStatementStart = token.kind == Token::semicolon;
    }
    return found;
}

// Erases an INPUT statement with its semicolon. If it has a line of its own, the line's end goes, too.
void eraseStatement (std::string& source, const Declaration& declaration)
{
    size_t end = source.find (';', declaration.end);
    end = end == std::string::npos ? source.size() : end + 1;
    const bool startsLine = declaration.start == 0 || source[declaration.start - 1] == '\n';
    if (startsLine && source.compare (end, 2, "\r\n") == 0)
        end += 2;
    else if (startsLine && source.compare (end, 1, "\n") == 0)
        end += 1;
    source.erase (declaration.start, end - declaration.start);
}

// An INPUT statement for these parameters, such as INPUT:N(20,2,300),P(2,1,10). A step is written only if it isn't the usual 1.
std::string makeStatement (const std::vector<FormulaParam>& params)
{
    std::string text;
    for (const auto& param : params)
    {
        text += text.empty() ? "INPUT:" : ",";
        text += param.name + "(" + formatParamValue (param.defaultValue) + ","
              + formatParamValue (param.minimum) + "," + formatParamValue (param.maximum);
        const bool hasUsualStep = std::abs (param.stepValue - 1) <= 1e-6f;
        if (param.stepValue > 0 && ! hasUsualStep)
            text += "," + formatParamValue (param.stepValue);
        text += ")";
    }
    return text;
}

}

// The parameters that a formula's text declares by INPUT statements. Nothing if one of these is incomplete or can't be read.
std::optional<std::vector<FormulaParam>> readInputs (const std::string& source)
{
    const auto declarations = findDeclarations (source);
    if (! declarations)
        return {};
    std::vector<FormulaParam> params;
    for (const auto& declaration : *declarations)
        params.insert (params.end(), declaration.params.begin(), declaration.params.end());
    return params;
}

// The formula's text with one INPUT statement for these parameters in the place of the first that it has. All others are erased.
// A text without such a statement stays as it is.
std::string replaceInputs (const std::string& source, const std::vector<FormulaParam>& params)
{
    const auto declarations = findDeclarations (source);
    if (! declarations || declarations->empty())
        return source;

    std::string result = source;
    for (size_t i = declarations->size() - 1; i > 0; --i)                // backwards: so the places of the others stay right
        eraseStatement (result, (*declarations)[i]);
    const auto& first = declarations->front();
    if (params.empty())
        eraseStatement (result, first);
    else
        result.replace (first.start, first.end - first.start, makeStatement (params));
    return result;
}

// A parameter's value as users read and type it: with up to six decimals, the last of them never 0. Formulas store 0.1 as 0.100000001.
std::string formatParamValue (double stored)
{
    const double value = recoverTypedNumber (static_cast<float> (stored)), whole = std::trunc (value);
    const bool isWhole = std::abs (value - whole) < 1e-6;
    char text[64];
    std::snprintf (text, sizeof text, "%f", isWhole ? whole : value);
    std::string result = text;
    result.erase (result.find_last_not_of ('0') + 1);
    if (result.ends_with ('.'))
        result.pop_back();
    return result;
}

// Whether a new parameter can have this name: 0, or the code of the message that says why not (see getFormulaMessage).
int checkParamName (const std::string& name)
{
    using namespace formula_errors;
    Scanner scanner (name);
    const Token token = scanner.next();
    if (token.kind == Token::longName)
        return nameTooLong;
    if (token.kind != Token::name || scanner.getPosition() != name.size())       // several words, or none
        return unreadableName;
    const bool isReserved = findFunction (token.word) != nullptr || findKeyword (token.word) != Keyword::none || isAttribute (token.word);
    return isReserved ? reservedWord : 0;
}
