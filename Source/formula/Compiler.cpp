#include "formula/Compiler.h"

#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Text.h"

#include <algorithm>
#include <utility>

using namespace formula_errors;

constexpr size_t maxSourceLength = 500000;            // fits into a stored field

// An instruction has 16 bits for the number of a text or variable. Each of these comes with an instruction of its own.
static_assert (maxInstructions + maxParameters <= 0xffff);

FuncParser::FuncParser (CFormula& formulaToUse, const CFormulaMgr* storeToUse)
    : formula (formulaToUse)
    , formulaStore (storeToUse != nullptr ? storeToUse : CFormulaMgr::getInstance())
    , source (formula.getSource())
    , scanner (source)
{
}

// Turns the formula's text into instructions, which a run carries out. After an error the formula has no instructions.
FormulaError FuncParser::compile()
{
    formula.clearCompiled();
    setHorizontalLines ({});                          // removes those of the former text
    try
    {
        if (source.size() > maxSourceLength)
            throwError (textTooLong);
        readNextToken();
        while (token.kind != Token::endOfText)
        {
            const bool isEmptyStatement = token.kind == Token::semicolon;
            if (! isEmptyStatement)
                compileStatement();
            skipExpected (Token::semicolon, semicolonMissing);
        }
        completeFormula();
    }
    catch (const Stop&)                               // thrown by throwError(), which has noted the error
    {
        formula.clearCompiled();
    }
    return error;
}

void FuncParser::throwErrorAt (const Token& place, Code code)
{
    error = { code, place.line, place.column };
    throw Stop();
}

void FuncParser::readNextToken()
{
    previousToken = std::move (token);
    token = scanner.next();
    switch (token.kind)
    {
        case Token::malformedNumber: throwError (badNumber);
        case Token::longName:        throwError (nameTooLong);
        case Token::longText:        throwError (textTooLong);
        default:                     break;
    }
}

// Goes on behind an operator such as + or AND, and gives its opcode, which is also the kind of its token.
int FuncParser::readOperator()
{
    const int opcode = token.kind;
    readNextToken();
    return opcode;
}

// Goes on behind a sign that must stand here, such as a closing bracket. If it's missing, the error is shown at the word before, where it belongs.
void FuncParser::skipExpected (int kind, Code errorIfMissing)
{
    if (token.kind != kind)
        throwErrorAt (previousToken, errorIfMissing);
    readNextToken();
}

// Adds an instruction to the formula, and gives its position there. A text that needs more instructions than a formula can have is too long.
int FuncParser::emit (Instruction instruction)
{
    if (formula.instructions.size() >= maxInstructions)
        throwError (textTooLong);
    formula.instructions.push_back (instruction);
    return getPosition() - 1;
}

// Adds an instruction that uses a variable, and gives its position in the formula. What the two flags mean is different for each opcode.
size_t FuncParser::emitVariable (int opcode, size_t variable, bool firstFlag, bool secondFlag)
{
    const int position = emit (Instruction::withVariable (opcode, static_cast<int> (variable), firstFlag, secondFlag));
    instructionsWithVariables.push_back (position);   // variables get their final numbers when the whole formula has been read
    return static_cast<size_t> (position);
}

// The index of a quoted text in the formula's list of texts.
uint32_t FuncParser::findOrAddText (const std::string& text)
{
    const auto found = std::ranges::find (formula.texts, text);
    const auto index = static_cast<uint32_t> (found - formula.texts.begin());
    if (found == formula.texts.end())
        formula.texts.push_back (text);
    return index;
}

// The index of a variable that gets a value.
size_t FuncParser::findOrAddVariable (const std::string& name)
{
    const auto found = std::ranges::find (variables, name, &CVariableTable::name);
    const auto index = static_cast<size_t> (found - variables.begin());
    if (found == variables.end())
        variables.push_back ({ .name = name });
    return index;
}

// The index of a variable that is read. It must have got a value further above.
size_t FuncParser::findDefinedVariable (const std::string& name)
{
    const auto found = std::ranges::find (variables, name, &CVariableTable::name);
    if (found == variables.end() || ! found->isDefined)
        throwError (undefinedName);
    return static_cast<size_t> (found - variables.begin());
}

// Finds out what a word in the formula's text stands for. The table of functions also contains line styles, such as STICK, which are attributes.
FuncParser::Meaning FuncParser::getMeaning (const std::string& word)
{
    const auto* function = findFunction (word);
    if (function != nullptr && function->category != FormulaFunction::lineStyleCategory)
    {
        checkIsAllowed (*function);
        return { .kind = Meaning::function, .functionId = function->id };
    }
    if (const auto keyword = findKeyword (word); keyword != Keyword::none)
        return { .kind = Meaning::keyword, .keywordId = keyword };
    if (isAttribute (word))
        return { .kind = Meaning::attribute };
    for (size_t i = 0; i < formula.params.size(); ++i)
        if (toUpperAscii (formula.params[i].name) == word)
            return { .kind = Meaning::parameter, .parameterIndex = i };
    return { .kind = Meaning::variableOrUnknown };
}

// Only indicators may draw.
void FuncParser::checkIsAllowed (const FormulaFunction& function)
{
    const bool isDrawing = getDrawCode (function.id) != 0;
    if (isDrawing && formula.formulaType != formula_types::indicator)
        throwError (drawingNotAllowed);
}

// Completes a formula after its whole text has been compiled. Some of its variables are outputs: results that the user
// gets to see, such as the lines in a chart. The others only hold intermediate results.
void FuncParser::completeFormula()
{
    placeVariablesBehindParameters();
    for (const auto& variable : variables)
    {
        if (variable.isOutput)
            addOutput (variable);
        else
            addIntermediate (variable);
    }
    if (formula.outputs.empty())
        throwError (noOutput);

    // A selection formula finds the shares that meet a condition. The condition is its only output.
    if (formula.formulaType == formula_types::selection && formula.outputs.size() > 1)
        throwError (severalConditions);
    formula.usageFlags = neededData;
}

// Parameters and variables are counted together when the formula runs, and parameters come first.
void FuncParser::placeVariablesBehindParameters()
{
    const auto parameterCount = static_cast<uint32_t> (formula.params.size());
    for (const int position : instructionsWithVariables)
        formula.instructions[static_cast<size_t> (position)].operand += parameterCount;
}

// Adds a variable to the outputs of a compiled formula. These are its results, such as the lines that a chart shows.
void FuncParser::addOutput (const CVariableTable& variable)
{
    // variableSlots has an entry for each variable. That of an output is its number among the outputs, from 0 on.
    const auto outputNumber = static_cast<int> (formula.outputs.size());
    formula.variableSlots.push_back (outputNumber);

    // The attributes say how the output is drawn, such as its colour. Its name isn't among them yet.
    formula.outputs.push_back ({ variable.attributes });
    formula.outputs.back().name = variable.name;
}

// Adds a variable that a compiled formula only needs for an intermediate result. So it isn't among the outputs, the
// results that a chart shows.
void FuncParser::addIntermediate (const CVariableTable& variable)
{
    // variableSlots has an entry for each variable so far. Those that aren't outputs are numbered 0, 1, 2 and so on.
    const auto intermediateNumber = static_cast<int> (formula.variableSlots.size() - formula.outputs.size());

    // Outputs are numbered 0, 1, 2 as well. An additional bit marks the number as that of an intermediate result.
    formula.variableSlots.push_back (intermediateNumber | CFormula::intermediateSlot);

    // All names are stored as one text, in which this byte ends each of them.
    constexpr char endOfName = '\xff';
    formula.variableNames += variable.name + endOfName;
}
