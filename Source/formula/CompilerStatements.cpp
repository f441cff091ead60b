#include "formula/Compiler.h"

#include "constants/Formulas.h"
#include "formula/Nesting.h"

#include <algorithm>
#include <array>

using namespace formula_errors;

namespace {

constexpr size_t maxOpenLoops = 30;                   // one inside the other
constexpr std::array<const char*, 4> signals { "ENTERLONG", "EXITLONG", "ENTERSHORT", "EXITSHORT" };

}

// Compiles the next statement of a formula. Its first word tells what it is: a keyword such as FOR or INPUT begins a loop or a declaration. All
// others are assignments, or values such as MA (CLOSE, 5), which become outputs without a name.
void FuncParser::compileStatement()
{
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        fail (syntaxError);
    if (token.kind != Token::name)
        return compileAnonymousOutput();

    const Meaning firstWord = getMeaning (token.word);
    if (isAssignment (firstWord))
        return compileAssignment();
    const bool isValue = firstWord.kind != Meaning::keyword || firstWord.is (Keyword::otherSecurity);            // such as DATA2.CLOSE
    if (isValue)
        return compileAnonymousOutput();
    compileKeywordStatement (firstWord.keywordId);
}

// Compiles a statement that begins with a keyword, such as a loop or a declaration. Some keywords, such as TO, can't begin one.
void FuncParser::compileKeywordStatement (Keyword keyword)
{
    struct Statement { Keyword firstWord; void (FuncParser::*compile)(); };
    static constexpr Statement statements[] {
        { Keyword::input, &FuncParser::compileInput }, { Keyword::refLine, &FuncParser::compileRefLines },
        { Keyword::variable, &FuncParser::compileDeclarations }, { Keyword::begin, &FuncParser::compileBlock },
        { Keyword::loopFor, &FuncParser::compileFor }, { Keyword::loopWhile, &FuncParser::compileWhile },
        { Keyword::breakLoop, &FuncParser::compileBreak }, { Keyword::exit, &FuncParser::compileExit } };
    const auto* statement = findRow (statements, &Statement::firstWord, keyword);
    if (statement == nullptr)
        fail (syntaxError);
    (this->*statement->compile)();
}

// Whether a statement gives a variable a value: NAME := value, NAME : value, or the same with NAME[number]. INPUT: N (5) only looks like that.
bool FuncParser::isAssignment (const Meaning& firstWord) const
{
    const int secondToken = peekKind();
    if (secondToken == Token::openSquareBracket)
        return isAssignmentToElement();
    const bool isDeclaration = firstWord.is (Keyword::input) || firstWord.is (Keyword::refLine) || firstWord.is (Keyword::variable);
    return ! isDeclaration && (secondToken == Token::assign || secondToken == Token::colon);
}

// Whether a statement that begins with NAME[number] sets this element: then := or : follows. The number may have brackets, too, as in NAME[A[1]].
bool FuncParser::isAssignmentToElement() const
{
    Scanner ahead (scanner);                             // a copy, so that the compiler stays where it is in the text
    int openBrackets = 0;
    do
    {
        const int kind = ahead.next().kind;
        if (kind == Token::end || kind == Token::semicolon)
            return false;
        if (kind == Token::openSquareBracket)
            ++openBrackets;
        else if (kind == Token::closeSquareBracket)
            --openBrackets;
    }
    while (openBrackets != 0);

    const int following = ahead.next().kind;
    return following == Token::assign || following == Token::colon;
}

// Compiles NAME := value, which sets an intermediate variable, or NAME : value, an output. NAME[number] sets one element of an array or series.
void FuncParser::compileAssignment()
{
    if (getMeaning (token.word).kind != Meaning::variableOrUnknown)
        fail (reservedWord);
    const size_t index = findOrAddVariable (token.word);
    readNextToken();
    const bool isElement = token.kind == Token::openSquareBracket;
    if (isElement)
        compileElementNumber();

    const bool isOutput = token.kind == Token::colon;
    if (isOutput)
        checkNewOutput (variables[index]);
    readNextToken();

    const int type = compileExpression();
    auto& variable = variables[index];
    if (isElement || variable.isArray)                   // an array gives the value to all its elements
        checkElementType (variable, type);
    if (isOutput && type == typeText)
        fail (wrongOutputType);

    const bool isElementOfSeries = isElement && ! variable.isArray && type == typeNumber;            // the variable is a series from now on
    variable.valueType = isElementOfSeries ? typeSeries : type;
    variable.isDefined = true;
    variable.isOutput |= isOutput;
    emitVariable (opStoreVariable, index, { .isElement = isElement, .isIntermediate = ! isOutput });
    compileAttributes (variable.attributes);
}

// An element of an array or series is a number or a text, and all elements of an array have the same type.
void FuncParser::checkElementType (const CVariableTable& variable, int type)
{
    const bool isSingleValue = type == typeNumber || type == typeText;
    const bool hasTypeOfArray = ! variable.isArray || type == variable.valueType;
    if (! isSingleValue || ! hasTypeOfArray)
        fail (wrongElementType);
}

// A variable can become an output only once. The outputs of a trading system are its signals to buy and sell, which have fixed names.
void FuncParser::checkNewOutput (const CVariableTable& variable)
{
    if (variable.isOutput)
        fail (alreadyDefined);
    const bool isSignal = std::ranges::find (signals, variable.name) != signals.end();
    if (formula.formulaType == formula_types::trading && ! isSignal)
        fail (notASignal);
}

// A value without a name, as "MA (CLOSE, 5);", is an output. The outputs of a trading system are its signals, which need names.
void FuncParser::compileAnonymousOutput()
{
    const int type = compileExpression();
    if (formula.formulaType == formula_types::trading)
        fail (notASignal);
    if (type == typeText)
        fail (wrongOutputType);

    variables.push_back ({ .isDefined = true, .isOutput = true, .valueType = type });
    emitVariable (opStoreVariable, variables.size() - 1);
    compileAttributes (variables.back().attributes);
}

// Reads the words behind a value that say how it's drawn: COLORRED, LINETHICK2. Commas before them may be left out.
void FuncParser::compileAttributes (OutputAttributes& attributes)
{
    constexpr int red = 0xff0000;
    if (formula.formulaType == formula_types::candleColours)
        attributes.colour = red;                         // unless a word names another colour

    const auto isAtAttribute = [this] { return token.kind == Token::name && getMeaning (token.word).kind == Meaning::attribute; };
    while (token.kind == Token::comma || isAtAttribute())
    {
        if (token.kind == Token::comma)
            readNextToken();
        if (! isAtAttribute())
            fail (syntaxError);
        applyAttribute (token.word, attributes);
        readNextToken();
    }
}

// Reads a number such as 20 or -20.
float FuncParser::readSignedNumber()
{
    const bool isNegative = token.kind == Token::subtract;
    if (isNegative)
        readNextToken();
    const float number = token.value;
    expect (Token::number, syntaxError);
    return isNegative ? -number : number;
}

// Compiles a list such as REFLINE: 20, 80. It begins at the keyword, and compileItem compiles each item.
template <typename CompileItem> void FuncParser::compileList (CompileItem compileItem)
{
    readNextToken();
    expect (Token::colon, syntaxError);
    compileItem();
    while (token.kind == Token::comma)
    {
        readNextToken();
        compileItem();
    }
}

// INPUT: NAME (default, minimum, maximum, step), NAME (...): parameters that the user can change.
void FuncParser::compileInput() { compileList ([this] { compileParameter(); }); }

// Compiles one parameter of a formula, which the user can change: NAME (default, minimum, maximum, step). The last three numbers may be left out.
void FuncParser::compileParameter()
{
    auto& parameter = findOrAddParameter();
    readNextToken();
    expect (Token::openParenthesis, syntaxError);
    parameter.defaultValue = readSignedNumber();
    readLimits (parameter);
    if (token.kind == Token::comma)
        fail (tooManyLimits);
    expect (Token::closeParenthesis, syntaxError);
}

// Reads what the user may choose for a parameter: the minimum, the maximum, and the step from one value to the next. What the formula's text leaves
// out gets a usual value.
void FuncParser::readLimits (FormulaParam& parameter)
{
    constexpr float usualMinimum = 0, usualMaximum = 100, usualStep = 1, smallestStep = 0.0001f;
    parameter.minimum = std::min (parameter.defaultValue, usualMinimum);
    parameter.maximum = std::max (parameter.defaultValue, usualMaximum);
    parameter.stepValue = usualStep;
    for (float* givenNumber : { &parameter.minimum, &parameter.maximum, &parameter.stepValue })
    {
        if (token.kind != Token::comma)
            return;
        readNextToken();
        *givenNumber = readSignedNumber();
        if (parameter.defaultValue < parameter.minimum || parameter.defaultValue > parameter.maximum)
            fail (defaultOutOfRange);
        if (parameter.stepValue < smallestStep)
            fail (stepTooSmall);
    }
}

// Gives the parameter that the text declares here. If the formula had it before the text was changed, it keeps the value that the user has chosen.
FormulaParam& FuncParser::findOrAddParameter()
{
    if (token.kind != Token::name)
        fail (syntaxError);
    const Meaning meaning = getMeaning (token.word);
    if (meaning.kind == Meaning::parameter)
        return formula.params[meaning.parameterIndex];
    if (meaning.kind != Meaning::variableOrUnknown)      // the word belongs to the language
        fail (syntaxError);
    const bool isVariable = std::ranges::find (variables, token.word, &CVariableTable::name) != variables.end();
    if (isVariable)
        fail (alreadyDefined);
    if (formula.params.size() >= maxParameters)
        fail (tooManyParameters);
    formula.params.emplace_back().name = token.word;
    return formula.params.back();
}

// REFLINE: 20, 80 draws a horizontal line at each of these values.
void FuncParser::compileRefLines()
{
    std::vector<float> values;
    compileList ([&] { values.push_back (readSignedNumber()); });
    setHorizontalLines (values);
}

// Only indicators draw horizontal lines. In other formulas they have no effect.
void FuncParser::setHorizontalLines (const std::vector<float>& values)
{
    if (auto* indicator = dynamic_cast<CIndicator*> (&formula))
        indicator->refLineValues = values;
}

// VARIABLE: NAME = value, ARRAY[length] = value of each element
void FuncParser::compileDeclarations()
{
    emitMark (opDeclarationBegin);
    compileList ([this] { compileDeclaration(); });
    emitMark (opDeclarationEnd);
}

// Compiles the declaration of a variable, NAME = value, or of an array, NAME[length] = value of each element.
void FuncParser::compileDeclaration()
{
    const size_t index = readVariableToSet();
    if (token.kind == Token::openSquareBracket)
        return compileArray (index);

    expectEqualSign();
    const int type = compileExpression();
    variables[index].valueType = type;
    variables[index].isDefined = true;
    variables[index].isArray = false;
    emitVariable (opStoreVariable, index, { .isIntermediate = true });
}

// Compiles [length] behind the name of a new array. Only a length written as a number can be checked here.
void FuncParser::compileArrayLength()
{
    readNextToken();
    if (token.kind == Token::number && (token.value < 1 || token.value > maxArrayLength))
        fail (syntaxError);
    if (compileExpression() != typeNumber)
        fail (syntaxError);
    expect (Token::closeSquareBracket, syntaxError);
}

// Compiles [length] = value behind the name of a new array: all elements get the value.
void FuncParser::compileArray (size_t index)
{
    compileArrayLength();
    emitVariable (opDeclareArray, index);
    const size_t arrayInstruction = formula.instructions.size() - 1;
    expectEqualSign();

    const int type = compileExpression();
    if (type != typeNumber && type != typeText)
        fail (wrongType);
    if (type == typeText)                                // tells the instruction above to make an array for texts
        formula.instructions[arrayInstruction].operand |= Instruction::elementBit;
    variables[index].valueType = type;
    variables[index].isDefined = true;
    variables[index].isArray = true;
    emitVariable (opFillArray, index, { .isIntermediate = true });
}

// The variable that a declaration or a loop gives a value. It may be new.
size_t FuncParser::readVariableToSet()
{
    if (token.kind != Token::name || getMeaning (token.word).kind != Meaning::variableOrUnknown)
        fail (syntaxError);
    const size_t index = findOrAddVariable (token.word);
    readNextToken();
    return index;
}

// Goes on behind the sign between a variable and its value. Declarations and loops may have = instead of :=.
void FuncParser::expectEqualSign()
{
    if (token.kind != Token::equal && token.kind != Token::assign)
        fail (syntaxError);
    readNextToken();
}

// Compiles a block: BEGIN statement; statement; END. The last statement needs no semicolon.
void FuncParser::compileBlock()
{
    readNextToken();
    emitMark (opBlockBegin);
    while (! isKeyword (Keyword::end))
    {
        if (token.kind == Token::end)
            fail (syntaxError);
        const bool isEmptyStatement = token.kind == Token::semicolon;
        if (! isEmptyStatement)
            compileStatement();
        if (token.kind == Token::semicolon)
            readNextToken();
        else if (token.kind != Token::end && ! isKeyword (Keyword::end))
            fail (semicolonMissing);
    }
    readNextToken();
    emitMark (opBlockEnd);
}

// Compiles a loop: WHILE condition DO statement.
void FuncParser::compileWhile()
{
    if (jumpsOutOfLoops.size() >= maxOpenLoops)
        fail (syntaxError);
    readNextToken();
    const int conditionPosition = getPosition();
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        fail (syntaxError);
    readNextToken();
    emitLoopExit();
    compileStatement();
    emitLoopEnd (conditionPosition);
}

// Compiles a loop: FOR counter = first TO last DO statement. With DOWNTO instead of TO, the counter falls.
void FuncParser::compileFor()
{
    if (jumpsOutOfLoops.size() >= maxOpenLoops)
        fail (syntaxError);
    readNextToken();
    const size_t counter = compileFirstCount();
    const bool isFalling = isKeyword (Keyword::downTo);
    if (! isFalling && ! isKeyword (Keyword::to))
        fail (syntaxError);
    readNextToken();

    const int conditionPosition = getPosition();         // before each round, the counter is compared with `last`
    emitVariable (opLoadVariable, counter);
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        fail (syntaxError);
    readNextToken();
    emit ({ isFalling ? opGreaterEqual : opLessEqual });
    emitLoopExit();

    emitMark (opBlockBegin);
    compileStatement();
    emitVariable (isFalling ? opDecrement : opIncrement, counter);
    emitMark (opBlockEnd);
    emitLoopEnd (conditionPosition);
}

// Compiles the part "counter = first" of a FOR loop. Gives the index of the counter among the variables.
size_t FuncParser::compileFirstCount()
{
    const size_t counter = readVariableToSet();
    expectEqualSign();
    if (compileExpression() != typeNumber || variables[counter].isArray)
        fail (syntaxError);
    variables[counter].isDefined = true;
    variables[counter].valueType = typeNumber;
    emitVariable (opStoreVariable, counter, { .isIntermediate = true });
    return counter;
}

// Stands behind the condition of a loop: if the condition doesn't hold, the formula goes on behind the loop.
void FuncParser::emitLoopExit()
{
    emitMark (opLoopTest);
    jumpsOutOfLoops.push_back ({ emit ({ opJumpIfNot }) });
}

// Stands at the end of a loop: the formula goes back to the loop's condition. All jumps out of the loop lead to what follows here.
void FuncParser::emitLoopEnd (int conditionPosition)
{
    emit ({ opJump, static_cast<uint32_t> (conditionPosition) });
    for (const int jump : jumpsOutOfLoops.back())
        makeJumpLeadHere (jump);
    jumpsOutOfLoops.pop_back();
}

// BREAK leaves the innermost loop.
void FuncParser::compileBreak()
{
    if (jumpsOutOfLoops.empty())
        fail (syntaxError);
    readNextToken();
    emitMark (opBreak);
    jumpsOutOfLoops.back().push_back (emit ({ opJump }));
}

// EXIT ends the formula.
void FuncParser::compileExit()
{
    readNextToken();
    emit ({ opExit });
}
