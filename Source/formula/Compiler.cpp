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

// Compiles a formula: a small program in which a user describes what to compute from prices, such as a line in a chart.
// Gives the first error in its text, or one with the code 0 if the text is correct.
FormulaError FuncParser::compile()
{
    // Remove what an earlier text of the formula has left, also the horizontal lines that it drew in the chart.
    formula.clearCompiled();
    setHorizontalLines ({});
    try
    {
        if (source.size() > maxSourceLength)
            throwError (textTooLong);

        // The text consists of statements, each with a semicolon at its end.
        readNextToken();
        while (token.kind != Token::endOfText)
        {
            const bool isEmptyStatement = token.kind == Token::semicolon;
            if (! isEmptyStatement)
                compileStatement();
            skipExpected (Token::semicolon, semicolonMissing);
        }

        // Do what needs the whole text, such as numbering the variables.
        completeFormula();
    }
    catch (const Stop&)
    {
        // throwError() has noted the error in `error`. A formula with an error gets no instructions, and so can't run.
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

// A formula is a small program that computes with prices. The compiler, which makes instructions of its text, has come
// to an operator, such as + or >. This goes on behind it, and returns its opcode, the number of the instruction for it.
int FuncParser::readOperator()
{
    // For operators, the kind of the token is the same number as the opcode.
    const int opcode = token.kind;
    readNextToken();
    return opcode;
}

// Goes on behind a sign that must stand here in a formula's text, such as a closing bracket. A token is a word, a
// number or a sign of this text.
void FuncParser::skipExpected (int kind, Code errorIfMissing)
{
    // The error is shown at the token before, where the sign is missing: the present one may stand lines below.
    if (token.kind != kind)
        throwErrorAt (previousToken, errorIfMissing);
    readNextToken();
}

// A formula is a small program that computes with prices. The compiler makes instructions of its text. This adds one,
// and returns its position among them.
int FuncParser::emit (Instruction instruction)
{
    // The user reads that the text is too long, because he doesn't know of the instructions.
    if (formula.instructions.size() >= maxInstructions)
        throwError (textTooLong);
    formula.instructions.push_back (instruction);

    // getPosition() is where the next instruction will be.
    return getPosition() - 1;
}

// Adds an instruction that uses a variable to the compiled formula, and gives its position there. What the two flags
// mean depends on the opcode: for example, that only one element of an array is read or set.
size_t FuncParser::emitVariable (int opcode, size_t variableNumber, bool firstFlag, bool secondFlag)
{
    const int position = emit (Instruction::withVariable (opcode, static_cast<int> (variableNumber), firstFlag, secondFlag));

    // The formula's parameters are numbered before its variables, but how many there are is only known at the end of
    // the text. Then the variable's number is corrected in all these instructions.
    instructionsWithVariables.push_back (position);
    return static_cast<size_t> (position);
}

// A formula is a small program that computes with prices. It can contain texts in quotation marks, which are kept in a
// list. Returns the index of a text in this list, and adds it if it isn't there yet.
uint32_t FuncParser::findOrAddText (const std::string& text)
{
    const auto found = std::ranges::find (formula.texts, text);

    // For a new text, this is already the index that it is about to get at the end of the list.
    const auto index = static_cast<uint32_t> (found - formula.texts.begin());
    if (found == formula.texts.end())
        formula.texts.push_back (text);
    return index;
}

// A formula is a small program that computes with prices. Its text gives a value to a variable here, as in X := 5.
// Returns the index of this variable in the list `variables`, and adds it if it isn't there yet.
size_t FuncParser::findOrAddVariable (const std::string& name)
{
    const auto found = std::ranges::find (variables, name, &CVariableTable::name);

    // For a new variable, this is already the index that it is about to get at the end of the list.
    const auto index = static_cast<size_t> (found - variables.begin());
    if (found == variables.end())
        variables.push_back ({ .name = name });
    return index;
}

// A formula is a small program that computes with prices. Its text reads a variable here, and this returns the index of
// the variable in the list `variables`.
size_t FuncParser::findDefinedVariable (const std::string& name)
{
    const auto found = std::ranges::find (variables, name, &CVariableTable::name);

    // A variable can only be read if it has got a value further above in the text.
    if (found == variables.end() || ! found->isDefined)
        throwError (undefinedName);
    return static_cast<size_t> (found - variables.begin());
}

// Finds out what a word in a formula stands for, such as a function or a parameter. Formulas are short programs by
// which users compute the lines of a chart. The word is in capitals.
FuncParser::Meaning FuncParser::getMeaning (const std::string& word)
{
    // The table of functions also has line styles, such as STICK. They are attributes, which say how a line is drawn.
    const auto* function = findFunction (word);
    if (function != nullptr && function->category != FormulaFunction::lineStyleCategory)
    {
        // Compiling ends here if the function draws, but formulas of this type may not.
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

    // Note which market data the formula needs.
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
