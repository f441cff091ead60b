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
constexpr int largestIndex = 0xffff;                  // of a text or variable: an instruction has 16 bits for it

}

FuncParser::FuncParser (CFormula& formulaToUse, const CFormulaMgr* storeToUse)
    : formula (formulaToUse)
    , store (storeToUse != nullptr ? storeToUse : CFormulaMgr::getInstance())
    , source (formula.getSource())
    , scanner (source)
{
}

// Makes the formula's program from its text. The first error ends this, and the formula has no program then.
FormulaError FuncParser::compile()
{
    formula.clearCompiled();
    if (auto* indicator = dynamic_cast<CIndicator*> (&formula))
        indicator->refLineValues.clear();
    try
    {
        if (source.size() > maxSourceLength)
            fail (textTooLong);
        next();
        while (token.kind != Token::end)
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
    catch (const Stop&)                               // thrown by fail(), which has noted the error
    {
        formula.clearCompiled();
    }
    return error;
}

void FuncParser::failAt (const Token& place, Code code)
{
    error = { code, place.line, place.column };
    throw Stop();
}

// Reads the next word or sign of the formula's text.
void FuncParser::next()
{
    formerToken = std::move (token);
    token = scanner.next();
    switch (token.kind)
    {
        case Token::malformedNumber: fail (badNumber);
        case Token::longName:        fail (nameTooLong);
        case Token::longText:        fail (textTooLong);
        default:                     break;
    }
}

// Goes on behind a sign that must stand here. A missing one is reported at the word before: what stands here may be lines below.
void FuncParser::expect (int kind, Code errorIfMissing)
{
    if (token.kind != kind)
        failAt (formerToken, errorIfMissing);
    next();
}

// Adds an instruction to the formula's program, and gives its position there.
int FuncParser::emit (Instruction instruction)
{
    if (formula.instructions.size() >= maxInstructions)
        fail (textTooLong);
    formula.instructions.push_back (instruction);
    return static_cast<int> (formula.instructions.size()) - 1;
}

void FuncParser::emitVariable (int opcode, int variable, VariableUse use)
{
    const int position = emit (Instruction::withVariable (opcode, variable, use.isIntermediate || use.isSubscripted, use.isElement));
    instructionsWithVariables.push_back (static_cast<size_t> (position));
}

// The jump, which stands further above, goes to the next instruction that is added.
void FuncParser::makeJumpLeadHere (int jump)
{
    formula.instructions[static_cast<size_t> (jump)].operand = static_cast<uint32_t> (getPosition());
}

// The number of a quoted text in the formula's list of texts. Instructions name texts by it.
int FuncParser::findOrAddText (const std::string& literal)
{
    const auto found = std::find (formula.texts.begin(), formula.texts.end(), literal);
    const auto index = found - formula.texts.begin();
    if (found == formula.texts.end())
        formula.texts.push_back (literal);
    if (index > largestIndex)
        fail (tooManyTexts);
    return static_cast<int> (index);
}

// The number of a variable of the formula. Instructions name variables by it, counted behind the parameters.
int FuncParser::findOrAddVariable (const std::string& name)
{
    const auto found = std::find_if (variables.begin(), variables.end(), [&] (auto& variable) { return variable.name == name; });
    const auto index = static_cast<int> (found - variables.begin());
    if (found == variables.end())
    {
        if (variables.size() + maxParameters > largestIndex)
            fail (tooManyVariables);
        addVariable (name);
    }
    return index;
}

void FuncParser::addVariable (const std::string& name)
{
    CVariableTable variable;
    variable.name = name;
    variable.attributes.colour = -1;                  // the text hasn't named a colour yet
    variables.push_back (variable);
}

// What a name in the formula's text stands for. Functions hide keywords, keywords hide attributes, and parameters hide variables.
FuncParser::Word FuncParser::resolve (const std::string& name)
{
    const auto* function = findFunction (name);
    const bool isLineStyle = function != nullptr && function->category == FormulaFunction::lineStyleCategory;      // STICK, ...: an attribute
    if (function != nullptr && ! isLineStyle)
    {
        const bool isDrawing = getDrawCode (function->id) != 0;
        if (isDrawing && formula.formulaType != formula_types::indicator)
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

// At the end of the text all parameters and variables are known.
void FuncParser::finish()
{
    // Variables are numbered behind the parameters, and INPUT may stand anywhere: until now their numbers began with 0.
    const auto paramCount = static_cast<uint32_t> (formula.params.size());
    for (const size_t position : instructionsWithVariables)
        formula.instructions[position].operand += paramCount;

    int outputCount = 0, intermediateCount = 0;
    for (const auto& variable : variables)
    {
        if (variable.isOutput)
        {
            formula.variableSlots.push_back (outputCount);
            formula.outputs.push_back ({ variable.attributes });
            formula.outputs.back().name = variable.name;
            ++outputCount;
        }
        else
        {
            formula.variableSlots.push_back (intermediateCount | CFormula::intermediateSlot);
            formula.variableNames += variable.name + '\xff';
            ++intermediateCount;
        }
    }

    if (outputCount == 0)
        fail (noOutput);
    if (outputCount > 1 && formula.formulaType == formula_types::selection)
        fail (severalConditions);
    formula.usageFlags = neededData;
}
