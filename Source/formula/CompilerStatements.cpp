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

// A formula is a small program that computes with prices. This makes instructions of the next statement in its text,
// such as an assignment or a loop.
void FuncParser::compileStatement()
{
    // Statements can contain others. Without a limit, a text with too many levels would exhaust the stack.
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        throwError (syntaxError);

    // A statement can also be a value alone. Then the value is an output, a result of the formula, without a name.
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

// Turns a statement of a formula that begins with a keyword, such as the loop FOR, into instructions.
void FuncParser::compileKeywordStatement (Keyword keyword)
{
    // The keywords that can begin a statement, each with the function that compiles it
    struct Statement { Keyword firstWord; void (FuncParser::*compile)(); };
    static constexpr Statement statements[] {
        { Keyword::input, &FuncParser::compileInput }, { Keyword::refLine, &FuncParser::compileRefLines },
        { Keyword::variable, &FuncParser::compileDeclarations }, { Keyword::begin, &FuncParser::compileBlock },
        { Keyword::loopFor, &FuncParser::compileFor }, { Keyword::loopWhile, &FuncParser::compileWhile },
        { Keyword::breakLoop, &FuncParser::compileBreak }, { Keyword::exit, &FuncParser::compileExit } };
    const auto* statement = findRow (statements, &Statement::firstWord, keyword);

    // Other keywords, such as TO, can't begin a statement.
    if (statement == nullptr)
        throwError (syntaxError);
    (this->*statement->compile)();
}

// Whether a statement of a formula gives a variable a value, as X := 5, X[1] := 5, or X : 5, by which charts show X.
bool FuncParser::isAssignment (const Meaning& firstWord) const
{
    const int secondToken = peekKind();
    if (secondToken == Token::openSquareBracket)
        return isAssignmentToElement();

    // Declarations, such as INPUT : N (5), also have a colon behind their first word.
    return isAssignmentSign (secondToken) && ! firstWord.isDeclaration();
}

// Whether a statement of a formula that begins like X[1] gives this element a value, as X[1] := 5 does.
bool FuncParser::isAssignmentToElement() const
{
    // A copy of the scanner looks ahead, as compiling goes on from the present place. It first reads the [.
    Scanner ahead (scanner);

    // Finds the ] that belongs to this one. There may be other brackets in between, as in X[Y[1]].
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

// Makes a variable of a formula an output: a result that charts show, such as a line. This is possible only once.
void FuncParser::makeOutput (CVariableTable& variable)
{
    if (variable.isOutput)
        throwError (alreadyDefined);

    // A trading system is a formula that tells when to buy and sell. Its outputs are these signals, with fixed names.
    const bool isSignal = std::ranges::find (signals, variable.name) != signals.end();
    if (formula.formulaType == formula_types::trading && ! isSignal)
        throwError (notASignal);
    variable.isOutput = true;
}

// Turns a statement of a formula that is just a value, such as MA (CLOSE, 5), into instructions. The value becomes an
// output without a name: a result that charts show, such as a line.
void FuncParser::compileAnonymousOutput()
{
    const int type = compileExpression();

    // A trading system is a formula that tells when to buy and sell. Its outputs are these signals, which need names.
    if (formula.formulaType == formula_types::trading)
        throwError (notASignal);
    if (type == typeText)
        throwError (wrongOutputType);

    // A variable without a name keeps the value.
    const size_t index = variables.size();
    variables.push_back ({ .isDefined = true, .isOutput = true, .valueType = type });
    constexpr bool isOutput = true;
    emitStore (index, isOutput);

    // Words such as COLORRED may follow, which say how the output is drawn.
    compileAttributes (variables[index].attributes);
}

// A formula computes values for a price chart. Behind such a value, its text can say how the value is drawn, by words
// such as COLORRED or LINETHICK2. This reads these words. The commas before them may be left out.
void FuncParser::compileAttributes (OutputAttributes& attributes)
{
    // Formulas of this kind only colour the bars of the chart. This colour counts if the text names no other.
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

// A formula is a small program that computes with prices. Its parameters are numbers that the user can change. This
// reads one from its text: NAME (default, minimum, maximum, step). The last three numbers may be left out.
void FuncParser::compileParameter()
{
    auto& parameter = findOrAddParameter();
    readNextToken();
    skipExpected (Token::openParenthesis, syntaxError);
    parameter.defaultValue = readSignedNumber();

    // Reads the last three numbers, as far as the text has them.
    readLimits (parameter);
    if (token.kind == Token::comma)
        throwError (tooManyLimits);
    skipExpected (Token::closeParenthesis, syntaxError);
}

// Reads the limits of a parameter, a number in a formula that the user can change: N (5, 1, 50, 2) has the default
// value 5, the minimum 1, the maximum 50 and the step 2. The last three may be left out.
void FuncParser::readLimits (FormulaParam& parameter)
{
    constexpr float usualMinimum = 0, usualMaximum = 100, usualStep = 1, smallestStep = 0.0001f;

    // These limits count if the formula gives no others. A default value outside the usual ones widens them.
    parameter.minimum = std::min (parameter.defaultValue, usualMinimum);
    parameter.maximum = std::max (parameter.defaultValue, usualMaximum);
    parameter.stepValue = usualStep;

    // Reads the limits that the formula gives.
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

// A formula is a small program that computes with prices. Its text declares a variable here, by NAME = value, or an
// array, by NAME[length] = value of each element. This makes instructions of the declaration.
void FuncParser::compileDeclaration()
{
    const size_t index = readVariableToSetOrFail();
    if (token.kind == Token::openSquareBracket)
        return compileArray (index);
    skipEqualSign();
    const int type = compileExpression();

    // From here on, the text can read the variable.
    variables[index].define (type);

    // When the formula runs, this instruction gives the variable its value.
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

// Compiles the declaration of an array in a user's formula, behind the array's name: [10] = 0 makes ten elements with
// the value 0. This value also decides whether the array is one of numbers or of texts.
void FuncParser::compileArray (size_t variableIndex)
{
    compileArrayLength();
    const size_t positionOfDeclaration = emitVariable (opDeclareArray, variableIndex);
    skipEqualSign();
    const int elementType = compileExpression();
    if (! isNumberOrText (elementType))
        throwError (wrongType);

    // The instruction that makes the array was added before this type was known, as if the elements were numbers.
    if (elementType == typeText)
        formula.instructions[positionOfDeclaration].makeTextArray();

    variables[variableIndex].defineArray (elementType);
    emitArrayFill (variableIndex);
}

// A formula is a small program that computes with prices. Its text must have the name of a variable here, which gets a
// value, as X in X := 5. This goes on behind the name, and returns the index of the variable in the list `variables`.
size_t FuncParser::readVariableToSetOrFail (Code errorIfNoVariable)
{
    // Any word without another meaning can be a variable, also a new one.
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

// Turns a loop of a formula into instructions: FOR I = 1 TO 10 DO statement, or FOR I = 10 DOWNTO 1 DO statement.
void FuncParser::compileFor()
{
    beginLoop();
    const size_t counter = compileFirstCount();
    const bool countsDown = isKeyword (Keyword::downTo);
    if (! countsDown && ! isKeyword (Keyword::to))
        throwError (syntaxError);
    readNextToken();

    // Each round begins with a condition, such as I <= 10. At its end, the loop jumps back there.
    const int positionOfCondition = getPosition();
    compileForCondition (counter, countsDown);
    compileStatementAndStep (counter, countsDown);
    endLoopWithJumpTo (positionOfCondition);
}

// A formula is a small program that computes with prices. Its text has a loop here: FOR I = 1 TO 10 DO, for instance,
// or FOR I = 10 DOWNTO 1 DO. This makes instructions that compare the counter I with the last number before each round.
void FuncParser::compileForCondition (size_t counter, bool countsDown)
{
    emitVariable (opLoadVariable, counter);
    compileNumberBeforeDo();
    emit ({ countsDown ? opGreaterEqual : opLessEqual });

    // Leaves the loop when the counter has passed the last number.
    emitExitIfFalse();
}

// A formula is a small program that computes with prices. Its text has a loop here, such as FOR I = 1 TO 10 DO. This
// makes instructions of what is repeated: a statement, and then a step of the counter I, up or down by 1.
void FuncParser::compileStatementAndStep (size_t counter, bool countsDown)
{
    // The two marks do nothing when the formula runs, but belong to the format of formula files.
    emitMark (opBlockBegin);
    compileStatement();
    emitVariable (countsDown ? opDecrement : opIncrement, counter);
    emitMark (opBlockEnd);
}

// A formula is a small program that computes with prices. The compiler, which makes instructions of its text, has come
// to the first word of a loop, such as FOR. This prepares for the loop, and goes on behind the word.
void FuncParser::beginLoop()
{
    // A loop can contain others, but only so many.
    if (jumpsOutOfLoops.size() >= maxOpenLoops)
        throwError (syntaxError);

    // This new list is for the jumps out of the loop. Where they lead is only known at the end of the loop.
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

// A formula is a small program that computes with prices. Its text has a loop here, such as FOR I = 1 TO 10 DO. This
// makes instructions of the part I = 1, and returns the index of the counter I in the list `variables`.
size_t FuncParser::compileFirstCount()
{
    const size_t counter = readVariableToSetOrFail();
    skipEqualSign();
    if (compileExpression() != typeNumber || variables[counter].isArray)
        throwError (syntaxError);

    // From here on, the text can read the counter.
    variables[counter].define (typeNumber);

    // When the formula runs, this instruction gives the counter its first value.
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

// A formula is a small program that computes with prices. The compiler, which makes instructions of its text, has come
// to the end of a loop. This adds the jump back to the loop's condition.
void FuncParser::endLoopWithJumpTo (int positionOfCondition)
{
    emit ({ opJump, static_cast<uint32_t> (positionOfCondition) });

    // Only now it's known where the loop ends. All jumps out of it get the position of the next instruction.
    for (const int positionOfJump : jumpsOutOfLoops.back())
        makeJumpLeadHere (positionOfJump);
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
