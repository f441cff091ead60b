#include "formula/Compiler.h"

#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Text.h"

#include <algorithm>
#include <utility>

using namespace formula_errors;

namespace {

constexpr size_t maxSourceLength = 500000;            // fits into a stored field

}

FuncParser::FuncParser (CFormula& formulaToUse, const CFormulaMgr* storeToUse)
    : formula (formulaToUse)
    , store (storeToUse != nullptr ? storeToUse : CFormulaMgr::getInstance())
    , source (formula.getSource())
    , scanner (source)
{
}

FormulaError FuncParser::compile()
{
    formula.clearCompiled();
    if (auto* indicator = dynamic_cast<CIndicator*> (&formula))
        indicator->refLineValues.clear();
    try
    {
        if (source.size() > maxSourceLength)
            fail (textTooLong);
        for (next(); token.kind != Token::end;)
        {
            if (token.kind == Token::semicolon)
            {
                next();
                continue;
            }
            compileStatement();
            expect (Token::semicolon, semicolonMissing);
        }
        finish();
    }
    catch (const Stop&)
    {
        formula.clearCompiled();
    }
    return error;
}

void FuncParser::fail (Code code)
{
    error = { code, token.line, token.column };
    throw Stop();
}

void FuncParser::next()
{
    former = std::exchange (token, scanner.next());
    switch (token.kind)
    {
        case Token::malformedNumber: fail (badNumber);
        case Token::longName:        fail (nameTooLong);
        case Token::longText:        fail (textTooLong);
        default:                     break;
    }
}

void FuncParser::expect (int kind, Code code)
{
    if (token.kind != kind)
    {
        token = former;                               // the sign is missing there, perhaps lines above
        fail (code);
    }
    next();
}

int FuncParser::emit (Instruction instruction)
{
    if (formula.instructions.size() >= maxInstructions)
        fail (textTooLong);
    formula.instructions.push_back (instruction);
    return static_cast<int> (formula.instructions.size()) - 1;
}

void FuncParser::emitVariable (int opcode, int variable, bool intermediate, bool element)
{
    variableOperands.push_back (static_cast<size_t> (emit (Instruction::withVariable (opcode, variable, intermediate, element))));
}

void FuncParser::jumpHere (int instruction)
{
    formula.instructions[static_cast<size_t> (instruction)].operand = static_cast<uint32_t> (getPosition());
}

int FuncParser::getTextIndex (const std::string& literal)
{
    const auto found = std::find (formula.texts.begin(), formula.texts.end(), literal);
    const auto index = found - formula.texts.begin();
    if (found == formula.texts.end())
        formula.texts.push_back (literal);
    if (index > 0xffff)
        fail (tooManyTexts);
    return static_cast<int> (index);
}

int FuncParser::getVariable (const std::string& name)
{
    const auto found = std::find_if (variables.begin(), variables.end(), [&] (auto& variable) { return variable.name == name; });
    const auto index = static_cast<int> (found - variables.begin());
    if (found == variables.end())
    {
        if (variables.size() + maxParameters > 0xffff)
            fail (tooManyVariables);
        addVariable (name);
    }
    return index;
}

void FuncParser::addVariable (const std::string& name)
{
    CVariableTable variable;
    variable.name = name;
    variable.attributes.colour = -1;
    variables.push_back (variable);
}

// Functions hide keywords, keywords hide attributes, and parameters hide variables.
FuncParser::Word FuncParser::resolve (const std::string& name)
{
    if (const auto* function = findFunction (name); function != nullptr && function->category != FormulaFunction::lineStyleCategory)
    {
        if (getDrawCode (function->id) != 0 && formula.formulaType != formula_types::indicator)
            fail (drawingNotAllowed);
        return { Word::function, function->id };
    }
    if (const auto keyword = findKeyword (name); keyword != Keyword::none)
        return { Word::keyword, 0, keyword };
    if (isAttribute (name))
        return { Word::attribute };
    const auto& params = formula.params;
    const auto param = std::ranges::find (params, name, [] (auto& candidate) { return toUpperAscii (candidate.name); });
    if (param != params.end())
        return { Word::parameter, static_cast<int> (param - params.begin()) };
    return { Word::variable };
}

// Parameters come before the other variables, and INPUT may stand anywhere: only now is their number known.
void FuncParser::finish()
{
    const auto paramCount = static_cast<uint32_t> (formula.params.size());
    for (const size_t position : variableOperands)
        formula.instructions[position].operand += paramCount;

    int outputs = 0, others = 0;
    for (const auto& variable : variables)
    {
        formula.variableSlots.push_back (variable.isOutput ? outputs++ : (others++ | CFormula::intermediateSlot));
        if (variable.isOutput)
        {
            CFormula::Output output;
            static_cast<OutputAttributes&> (output) = variable.attributes;
            output.name = variable.name;
            formula.outputs.push_back (output);
        }
        else
            formula.variableNames += variable.name + '\xff';
    }

    if (outputs == 0)
        fail (noOutput);
    if (outputs > 1 && formula.formulaType == formula_types::selection)
        fail (severalConditions);
    formula.usageFlags = usage;
}
