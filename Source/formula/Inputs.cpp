#include "formula/Inputs.h"

#include "formula/FormulaErrors.h"
#include "formula/FunctionTable.h"
#include "formula/Scanner.h"
#include "formula/Text.h"
#include "formula/Words.h"

#include <algorithm>
#include <cmath>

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

// Reads a parameter in the form NAME (default, minimum, maximum, step). All but the default may be missing.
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

// Reads the colon and the parameters of an INPUT statement, up to a semicolon or the end of the text. False if it can't be read.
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
    return lookAhead (scanner) == Token::semicolon || lookAhead (scanner) == Token::endOfText;
}

// Whether this token, the last one that was read, begins an INPUT statement.
bool beginsInput (const Token& token, const Scanner& scanner)
{
    return token.kind == Token::name && findKeyword (token.word) == Keyword::input && lookAhead (scanner) == Token::colon;
}

// Finds the INPUT statements in a formula's text. They declare numbers that users can change: INPUT:N(20,2,300);
// means that N is 20 at first, and may be 2 to 300. Returns nothing if one of them is incomplete or can't be read.
std::optional<std::vector<Declaration>> findDeclarations (const std::string& source)
{
    std::vector<Declaration> found;

    // The scanner reads the text word by word. Signs, such as a semicolon, count as words.
    Scanner scanner (source);
    bool isStatementStart = true;
    Token token = scanner.next();
    while (token.kind != Token::endOfText)
    {
        if (isStatementStart && beginsInput (token, scanner))
        {
            found.push_back ({ .start = token.position });
            if (! readDeclaration (scanner, found.back()))
                return {};

            // Read the semicolon that ends the INPUT statement. Only at the end of the text, it may be missing.
            token = scanner.next();
        }

        // After a semicolon, a new statement begins.
        isStatementStart = token.kind == Token::semicolon;
        token = scanner.next();
    }
    return found;
}

// Where the next line begins, if a line ends at this place. Else the place itself.
size_t skipLineEnd (const std::string& text, size_t place)
{
    if (text.compare (place, 2, "\r\n") == 0)
        return place + 2;
    return text.compare (place, 1, "\n") == 0 ? place + 1 : place;
}

// Erases a statement such as INPUT:N(20,2,300); from a formula's text (`source`). If it has a line of its own, the
// whole line goes.
void eraseStatement (std::string& source, const Declaration& declaration)
{
    // The declaration ends before the semicolon, and there may be blanks between them. At the end of the text, the
    // semicolon may be missing.
    const size_t start = declaration.start, semicolon = source.find (';', declaration.end);
    size_t end = semicolon == std::string::npos ? source.size() : semicolon + 1;

    // If more text follows in this line, skipLineEnd() changes nothing.
    const bool startsLine = start == 0 || source[start - 1] == '\n';
    if (startsLine)
        end = skipLineEnd (source, end);
    source.erase (start, end - start);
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

// Declares new parameters in a formula's text, in place of the former ones. They are numbers that users can change,
// and are declared as in INPUT:N(20,2,300); A text without such a statement stays as it is.
std::string replaceInputs (const std::string& source, const std::vector<FormulaParam>& params)
{
    // If a statement can't be read, the text stays as it is, too.
    const auto statements = findDeclarations (source).value_or (std::vector<Declaration>());
    if (statements.empty())
        return source;

    // Erase all statements but the first. This begins at the end, so that the earlier ones keep their places.
    std::string result = source;
    for (size_t last = statements.size() - 1; last > 0; --last)
        eraseStatement (result, statements[last]);

    // Replace the first one by a statement with all parameters. Its semicolon stays.
    const auto& first = statements.front();
    if (params.empty())
        eraseStatement (result, first);
    else
        result.replace (first.start, first.end - first.start, makeStatement (params));
    return result;
}

// Turns 1.0000008 into 1.
static double removeFractionBelowMillionth (double value) { return std::abs (value - std::trunc (value)) < 1e-6 ? std::trunc (value) : value; }

// Writes a number of a formula as the user has typed it, with at most six decimals. Formulas store numbers less
// exactly: 0.1 becomes 0.100000001.
std::string formatParamValue (double stored)
{
    const double typed = getNumberAsTyped (static_cast<float> (stored));

    // A fraction below a millionth counts as nothing, so 1.0000008 is written as 1. std::to_string(), which rounds to
    // six decimals, would make 1.000001 of it.
    std::string text = std::to_string (removeFractionBelowMillionth (typed));

    // Remove the zeros at the end, and the point if nothing is left behind it.
    text.erase (text.find_last_not_of ('0') + 1);
    if (text.ends_with ('.'))
        text.pop_back();
    return text;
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
