#include "formula/Compiler.h"

#include "constants/Formulas.h"
#include "formula/Nesting.h"

#include <algorithm>
#include <array>

using namespace formula_errors;

constexpr size_t maxOpenLoops = 30;                   // one inside the other
constexpr int usualCandleColour = 0xff0000;           // red
constexpr std::array<const char*, 4> signals { "ENTERLONG", "EXITLONG", "ENTERSHORT", "EXITSHORT" };

static bool isAssignmentSign (int tokenKind) { return tokenKind == Token::assign || tokenKind == Token::colon; }
static bool isNumberOrText (int type) { return type == typeNumber || type == typeText; }

// Compiles the next statement of a formula, such as an assignment or a loop.
void FuncParser::compileStatement()
{
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        throwError (syntaxError);
    if (token.kind != Token::name)
        return compileAnonymousOutput();
    const Meaning firstWord = getMeaning (token.word);
    if (isAssignment (firstWord))
        compileAssignment();
    else if (firstWord.canBeginValue())
        compileAnonymousOutput();
    else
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
        throwError (syntaxError);
    (this->*statement->compile)();
}

// Whether a statement gives a variable a value, as X := 5 or X : 5. Declarations have a colon behind their first word, too: INPUT : N (5).
bool FuncParser::isAssignment (const Meaning& firstWord) const
{
    const int secondToken = peekKind();
    if (secondToken == Token::openSquareBracket)
        return isAssignmentToElement();
    return isAssignmentSign (secondToken) && ! firstWord.isDeclaration();
}

// Whether a statement that begins with NAME[ sets an element of an array, as in NAME[1] := 5.
bool FuncParser::isAssignmentToElement() const
{
    Scanner ahead (scanner);                             // stands behind NAME, so the first token that it gives is the [
    int openBrackets = 0;
    do
    {
        const int kind = ahead.next().kind;
        if (kind == Token::endOfText || kind == Token::semicolon)
            return false;
        if (kind == Token::openSquareBracket)
            ++openBrackets;
        if (kind == Token::closeSquareBracket)
            --openBrackets;
    } while (openBrackets > 0);
    return isAssignmentSign (ahead.next().kind);
}

// Compiles a statement that gives a variable a value, such as X := 5, or X[3] := 5 for one of its elements. With a
// colon instead of :=, as in X : 5, COLORRED, the variable is also an output: a result that a chart shows, here in red.
void FuncParser::compileAssignment()
{
    // If the first word can't be a variable, such as BEGIN, the error is reservedWord.
    const size_t variableIndex = readVariableToSetOrFail (Code::reservedWord);
    const bool isElement = token.kind == Token::openSquareBracket;
    if (isElement)
        compileElementNumber();
    const bool isOutput = token.kind == Token::colon;
    if (isOutput)
        makeOutput (variables[variableIndex]);

    // Skip the colon or :=, and compile the value.
    readNextToken();
    const int type = compileExpression();

    // Note the variable's type, so that later statements can be checked.
    if (isElement)
        setTypeByElement (variables[variableIndex], type);
    else
        setType (variables[variableIndex], type);

    if (isOutput && type == typeText)
        throwError (wrongOutputType);
    emitStore (variableIndex, isOutput, isElement);

    // Read words such as COLORRED, if there are any.
    compileAttributes (variables[variableIndex].attributes);
}

// When a formula gives a variable a value, as in X := 5, this notes the type of the value as that of the variable: for
// X, a number. So later statements that use X can be checked.
void FuncParser::setType (CVariableTable& variable, int type)
{
    // An array keeps the type that it has, and can't get values of another type.
    if (! variable.isArray)
        variable.define (type);
    else if (type != variable.valueType)
        throwError (wrongElementType);
}

// Notes the type of a variable in a formula when one of its elements gets a value, as in X[3] := 5. `elementType` is
// the type of this value, here a number.
void FuncParser::setTypeByElement (CVariableTable& variable, int elementType)
{
    if (! isNumberOrText (elementType))
        throwError (wrongElementType);

    // If X isn't an array, a number makes it a series, which has one number for each step in time of a chart.
    if (! variable.isArray && elementType == typeNumber)
        return setType (variable, typeSeries);

    // An array has the type of its elements. Without an array, a text makes X a text.
    setType (variable, elementType);
}

// Makes a variable an output, which is possible only once. The outputs of a trading system are its signals to buy and sell, which have fixed names.
void FuncParser::makeOutput (CVariableTable& variable)
{
    if (variable.isOutput)
        throwError (alreadyDefined);
    const bool isSignal = std::ranges::find (signals, variable.name) != signals.end();
    if (formula.formulaType == formula_types::trading && ! isSignal)
        throwError (notASignal);
    variable.isOutput = true;
}

// Compiles an output without a name, as "MA (CLOSE, 5);". The outputs of a trading system are its signals, which need names.
void FuncParser::compileAnonymousOutput()
{
    const int type = compileExpression();
    if (formula.formulaType == formula_types::trading)
        throwError (notASignal);
    if (type == typeText)
        throwError (wrongOutputType);
    const size_t index = variables.size();
    variables.push_back ({ .isDefined = true, .isOutput = true, .valueType = type });
    constexpr bool isOutput = true;
    emitStore (index, isOutput);
    compileAttributes (variables[index].attributes);
}

// Reads the words behind a value that say how it's drawn: COLORRED, LINETHICK2. Commas before them may be left out.
void FuncParser::compileAttributes (OutputAttributes& attributes)
{
    if (formula.formulaType == formula_types::candleColours)
        attributes.colour = usualCandleColour;
    while (token.kind == Token::comma || isAtAttribute())
    {
        if (token.kind == Token::comma)
            readNextToken();
        if (! isAtAttribute())
            throwError (syntaxError);
        applyAttribute (token.word, attributes);
        readNextToken();
    }
}

float FuncParser::readSignedNumber()
{
    const bool isNegative = token.kind == Token::subtract;
    if (isNegative)
        readNextToken();
    const float number = token.value;
    skipExpected (Token::number, syntaxError);
    return isNegative ? -number : number;
}

// Compiles a list such as REFLINE: 20, 80. It begins at the keyword, and compileItem compiles each item.
template <typename CompileItem> void FuncParser::compileList (CompileItem compileItem)
{
    readNextToken();
    skipExpected (Token::colon, syntaxError);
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
    skipExpected (Token::openParenthesis, syntaxError);
    parameter.defaultValue = readSignedNumber();
    readLimits (parameter);
    if (token.kind == Token::comma)
        throwError (tooManyLimits);
    skipExpected (Token::closeParenthesis, syntaxError);
}

// Reads the minimum, the maximum and the step of a parameter. What the formula's text leaves out gets a usual value.
void FuncParser::readLimits (FormulaParam& parameter)
{
    constexpr float usualMinimum = 0, usualMaximum = 100, usualStep = 1, smallestStep = 0.0001f;
    parameter.minimum = std::min (parameter.defaultValue, usualMinimum);
    parameter.maximum = std::max (parameter.defaultValue, usualMaximum);
    parameter.stepValue = usualStep;
    parameter.minimum = readNextNumberOr (parameter.minimum);
    if (parameter.defaultValue < parameter.minimum)
        throwError (defaultOutOfRange);
    parameter.maximum = readNextNumberOr (parameter.maximum);
    if (parameter.defaultValue > parameter.maximum)
        throwError (defaultOutOfRange);
    parameter.stepValue = readNextNumberOr (parameter.stepValue);
    if (parameter.stepValue < smallestStep)
        throwError (stepTooSmall);
}

// Reads a comma and a number. If there is no comma, the usual number counts.
float FuncParser::readNextNumberOr (float usualNumber)
{
    if (token.kind != Token::comma)
        return usualNumber;
    readNextToken();
    return readSignedNumber();
}

// Gives the parameter whose name stands here in the text.
FormulaParam& FuncParser::findOrAddParameter()
{
    if (token.kind != Token::name)
        throwError (syntaxError);
    const Meaning meaning = getMeaning (token.word);
    if (meaning.kind == Meaning::parameter)
        return formula.params[meaning.parameterIndex];
    checkNewParameter (meaning);
    formula.params.emplace_back().name = token.word;
    return formula.params.back();
}

void FuncParser::checkNewParameter (const Meaning& meaning)
{
    if (meaning.kind != Meaning::variableOrUnknown)
        throwError (syntaxError);
    const bool isVariable = std::ranges::find (variables, token.word, &CVariableTable::name) != variables.end();
    if (isVariable)
        throwError (alreadyDefined);
    if (formula.params.size() >= maxParameters)
        throwError (tooManyParameters);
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
    const size_t index = readVariableToSetOrFail();
    if (token.kind == Token::openSquareBracket)
        return compileArray (index);
    skipEqualSign();
    const int type = compileExpression();
    variables[index].define (type);
    emitStore (index);
}

// Compiles the length of a new array in a user's formula, such as [10]. The length can also be computed, as in [N * 2].
void FuncParser::compileArrayLength()
{
    // Skip the opening bracket.
    readNextToken();

    // If a number comes first, it must be a valid length by itself. So [0] is refused, but also [0 + 5]. The result of
    // a calculation is only checked when the formula runs.
    if (token.kind == Token::number && (token.value < 1 || token.value > maxArrayLength))
        throwError (syntaxError);

    if (compileExpression() != typeNumber)
        throwError (syntaxError);
    skipExpected (Token::closeSquareBracket, syntaxError);
}

// Compiles the declaration of an array behind its name, such as [10] = 0. The value at its end tells whether it is an array of numbers or texts.
void FuncParser::compileArray (size_t index)
{
    compileArrayLength();
    const size_t positionOfDeclaration = emitVariable (opDeclareArray, index);
    skipEqualSign();
    const int elementType = compileExpression();
    if (! isNumberOrText (elementType))
        throwError (wrongType);
    if (elementType == typeText)
        formula.instructions[positionOfDeclaration].makeTextArray();
    variables[index].defineArray (elementType);
    emitArrayFill (index);
}

// Reads the name of a variable that gets a value, and gives its index.
size_t FuncParser::readVariableToSetOrFail (Code errorIfNoVariable)
{
    if (token.kind != Token::name || getMeaning (token.word).kind != Meaning::variableOrUnknown)
        throwError (errorIfNoVariable);
    const size_t index = findOrAddVariable (token.word);
    readNextToken();
    return index;
}

// Skips the sign = or := in the text of a formula, for example in the loop FOR I = 1 TO 10 DO. Before, `token` has to
// be the sign, and afterwards, `token` is what follows the sign: here the number 1.
void FuncParser::skipEqualSign()
{
    if (token.kind != Token::equal && token.kind != Token::assign)
        throwError (syntaxError);
    readNextToken();
}

// Compiles a block in a user's formula, which makes one statement of several: BEGIN statement; statement; END. The last
// one needs no semicolon.
void FuncParser::compileBlock()
{
    // Skip BEGIN. Stored formulas have marks where a block begins and ends, which do nothing when the formula runs.
    readNextToken();
    emitMark (opBlockBegin);
    while (! isKeyword (Keyword::end))
    {
        // END is missing.
        if (token.kind == Token::endOfText)
            throwError (syntaxError);

        const bool isEmptyStatement = token.kind == Token::semicolon;
        if (! isEmptyStatement)
            compileStatement();

        // At the end of the text, the next turn of the loop reports the missing END, and not a missing semicolon.
        if (token.kind == Token::semicolon)
            readNextToken();
        else if (token.kind != Token::endOfText && ! isKeyword (Keyword::end))
            throwError (semicolonMissing);
    }
    readNextToken();
    emitMark (opBlockEnd);
}

// Compiles a loop: WHILE condition DO statement.
void FuncParser::compileWhile()
{
    beginLoop();
    const int positionOfCondition = getPosition();
    compileNumberBeforeDo();
    emitExitIfFalse();
    compileStatement();
    endLoopWithJumpTo (positionOfCondition);
}

// Compiles a loop such as FOR I = 1 TO 10 DO statement, or FOR I = 10 DOWNTO 1 DO statement.
void FuncParser::compileFor()
{
    beginLoop();
    const size_t counter = compileFirstCount();
    const bool countsDown = isKeyword (Keyword::downTo);
    if (! countsDown && ! isKeyword (Keyword::to))
        throwError (syntaxError);
    readNextToken();
    const int positionOfCondition = getPosition();
    compileForCondition (counter, countsDown);
    compileStatementAndStep (counter, countsDown);
    endLoopWithJumpTo (positionOfCondition);
}

// Compiles the condition of a FOR loop: it goes on until its counter has passed the last count.
void FuncParser::compileForCondition (size_t counter, bool countsDown)
{
    emitVariable (opLoadVariable, counter);
    compileNumberBeforeDo();
    emit ({ countsDown ? opGreaterEqual : opLessEqual });
    emitExitIfFalse();
}

// Compiles what a FOR loop repeats: its statement, and then a step of its counter, up or down by 1.
void FuncParser::compileStatementAndStep (size_t counter, bool countsDown)
{
    emitMark (opBlockBegin);
    compileStatement();
    emitVariable (countsDown ? opDecrement : opIncrement, counter);
    emitMark (opBlockEnd);
}

// Begins a loop behind its first word, with an empty list of the jumps that will lead out of it.
void FuncParser::beginLoop()
{
    if (jumpsOutOfLoops.size() >= maxOpenLoops)
        throwError (syntaxError);
    jumpsOutOfLoops.emplace_back();
    readNextToken();
}

// Compiles the part of a loop that ends with DO, such as the condition of WHILE.
void FuncParser::compileNumberBeforeDo()
{
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        throwError (syntaxError);
    readNextToken();
}

// Compiles the part "counter = first" of a FOR loop. Gives the index of the counter among the variables.
size_t FuncParser::compileFirstCount()
{
    const size_t counter = readVariableToSetOrFail();
    skipEqualSign();
    if (compileExpression() != typeNumber || variables[counter].isArray)
        throwError (syntaxError);
    variables[counter].define (typeNumber);
    emitStore (counter);
    return counter;
}

// Adds a jump out of the loop, for when its condition doesn't hold.
void FuncParser::emitExitIfFalse()
{
    emitMark (opLoopTest);
    emitJumpOutOfLoop (opJumpIfNot);
}

// Adds a jump to what follows the innermost loop.
void FuncParser::emitJumpOutOfLoop (int opcode) { jumpsOutOfLoops.back().push_back (emit ({ opcode })); }

// Ends a loop with a jump back to its condition. All jumps out of the loop lead to what follows.
void FuncParser::endLoopWithJumpTo (int positionOfCondition)
{
    emit ({ opJump, static_cast<uint32_t> (positionOfCondition) });
    for (const int jump : jumpsOutOfLoops.back())
        makeJumpLeadHere (jump);
    jumpsOutOfLoops.pop_back();
}

// Compiles BREAK, which leaves the innermost loop.
void FuncParser::compileBreak()
{
    if (jumpsOutOfLoops.empty())
        throwError (syntaxError);
    readNextToken();
    emitMark (opBreak);                                  // does nothing when the formula runs, but belongs to the format of stored formulas
    emitJumpOutOfLoop (opJump);
}
