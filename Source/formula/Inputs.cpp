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

struct Declaration
{
    size_t start = 0, end = 0;                        // without the semicolon
    std::vector<FormulaParam> params;
};

std::optional<float> readNumber (Scanner& scanner)
{
    Token token = scanner.next();
    const bool negative = token.kind == Token::subtract;
    if (negative)
        token = scanner.next();
    return token.kind == Token::number ? std::optional (negative ? -token.value : token.value) : std::nullopt;
}

// NAME (default, minimum, maximum, step); what is missing counts as the compiler takes it.
std::optional<FormulaParam> readParameter (Scanner& scanner)
{
    const Token name = scanner.next();
    if (name.kind != Token::name || scanner.next().kind != Token::open)
        return {};
    const auto value = readNumber (scanner);
    if (! value)
        return {};
    FormulaParam param { name.word, *value, std::min (*value, 0.0f), std::max (*value, 100.0f), FormulaParam::unset, 1.0f };
    Token token = scanner.next();
    for (const auto field : { &FormulaParam::minimum, &FormulaParam::maximum, &FormulaParam::stepValue })
    {
        if (token.kind != Token::comma)
            break;
        const auto next = readNumber (scanner);
        if (! next)
            return {};
        param.*field = *next;
        token = scanner.next();
    }
    return token.kind == Token::close ? std::optional (param) : std::nullopt;
}

bool readDeclaration (Scanner& scanner, Declaration& declaration)
{
    scanner.next();                                   // the colon
    for (;;)
    {
        const auto param = readParameter (scanner);
        if (! param)
            return false;
        declaration.params.push_back (*param);
        declaration.end = scanner.getPosition();
        if (const int kind = Scanner (scanner).next().kind; kind != Token::comma)
            return kind == Token::semicolon || kind == Token::end;
        scanner.next();
    }
}

std::optional<std::vector<Declaration>> findDeclarations (const std::string& source)
{
    std::vector<Declaration> found;
    Scanner scanner (source);
    int former = Token::semicolon;
    for (Token token = scanner.next(); token.kind != Token::end; token = scanner.next())
    {
        if (former == Token::semicolon && token.kind == Token::name && findKeyword (token.word) == Keyword::input
            && Scanner (scanner).next().kind == Token::colon)
        {
            found.push_back ({ token.position, 0, {} });
            if (! readDeclaration (scanner, found.back()))
                return {};
        }
        former = token.kind;
    }
    return found;
}

// With the semicolon, and with the line's end when nothing else stands on the line.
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

}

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

std::string replaceInputs (const std::string& source, const std::vector<FormulaParam>& params)
{
    const auto declarations = findDeclarations (source);
    if (! declarations || declarations->empty())
        return source;

    std::string result = source;
    for (size_t i = declarations->size(); --i > 0;)
        eraseStatement (result, (*declarations)[i]);
    const auto& first = declarations->front();
    if (params.empty())
    {
        eraseStatement (result, first);
        return result;
    }

    std::string text = "INPUT:";
    for (const auto& param : params)
    {
        text += (&param == &params.front() ? "" : ",") + param.name + "(" + formatParamValue (param.defaultValue) + ","
              + formatParamValue (param.minimum) + "," + formatParamValue (param.maximum);
        if (param.stepValue > 0 && std::abs (param.stepValue - 1) > 1e-6f)
            text += "," + formatParamValue (param.stepValue);
        text += ")";
    }
    return result.replace (first.start, first.end - first.start, text);
}

std::string formatParamValue (double stored)
{
    const double value = toWrittenNumber (static_cast<float> (stored));
    char text[64];
    if (std::abs (value - std::trunc (value)) < 1e-6)
    {
        std::snprintf (text, sizeof text, "%.0f", value);
        return text;
    }
    std::snprintf (text, sizeof text, "%f", value);
    std::string result = text;
    result.erase (result.find_last_not_of ('0') + 1);
    return result;
}

int checkParamName (const std::string& name)
{
    using namespace formula_errors;
    Scanner scanner (name);
    const Token token = scanner.next();
    if (token.kind == Token::longName)
        return nameTooLong;
    if (token.kind != Token::name || scanner.getPosition() != name.size())
        return unreadableName;
    const bool isReserved = findFunction (token.word) != nullptr || findKeyword (token.word) != Keyword::none || isAttribute (token.word);
    return isReserved ? reservedWord : 0;
}
