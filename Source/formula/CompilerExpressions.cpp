#include "formula/Compiler.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Nesting.h"
#include "formula/Signatures.h"
#include "formula/Text.h"

#include <algorithm>

using namespace formula_errors;

// The type of what is computed from two values: a number from two numbers, else a series. Nothing can be computed from texts and percentages.
int FuncParser::getComputedType (int leftType, int rightType)
{
    for (const int type : { leftType, rightType })
        if (type != typeNumber && type != typeSeries)
            throwError (wrongType);
    return leftType == typeNumber && rightType == typeNumber ? typeNumber : typeSeries;
}

// Compiles an expression in a user's formula, such as A > B OR C > D, and gives the type of its value. The compiled
// formula runs on a stack: so the instruction of an operator comes after those that compute its two sides.
int FuncParser::compileExpression()
{
    // compileAnd() compiles one side of OR, with all other operators in it, as these bind closer.
    int type = compileAnd();

    // OR can also be written as ||, which is a token of its own.
    while (token.kind == Token::logicalOr || isKeyword (Keyword::logicalOr))
    {
        readNextToken();
        type = getComputedType (type, compileAnd());
        emit ({ opOr });
    }
    return type;
}

// Compiles a comparison, or several joined by AND, which binds closer than OR. Gives the type of the value.
int FuncParser::compileAnd()
{
    int type = compileComparison();
    while (token.kind == Token::logicalAnd || isKeyword (Keyword::logicalAnd))           // && or AND
    {
        readNextToken();
        type = getComputedType (type, compileComparison());
        emit ({ opAnd });
    }
    return type;
}

// Compiles a comparison such as CLOSE > OPEN, or only a sum. Gives the type of the value: comparing two texts gives a number.
int FuncParser::compileComparison()
{
    const int leftType = compileSum();
    const bool isComparison = token.kind >= Token::equal && token.kind <= Token::lessEqual;
    if (! isComparison)
        return leftType;
    const int opcode = readOperator();
    const int rightType = compileSum();
    emit ({ opcode });
    if (leftType == typeText && rightType == typeText)
        return typeNumber;
    return getComputedType (leftType, rightType);
}

// Compiles a sum: products joined by + and -, the first of which may have a sign. Gives its type. Texts can be joined, too: 'ABC' - 'B' is 'AC'.
int FuncParser::compileSum()
{
    int type = compileProductWithSign();
    while (token.kind == Token::add || token.kind == Token::subtract)
    {
        const int opcode = readOperator();
        const int rightType = compileProduct();
        emit ({ opcode });
        const bool areTexts = type == typeText && rightType == typeText;
        if (! areTexts)
            type = getComputedType (type, rightType);
    }
    return type;
}

// Compiles the first product of a sum, which may begin with +, - or +-. The minus sign of a number such as -5 is left to compileProduct().
int FuncParser::compileProductWithSign()
{
    if (token.kind == Token::add)
        readNextToken();
    const bool isNegated = token.kind == Token::subtract && peekKind() != Token::number;
    return isNegated ? compileMinusAndProduct() : compileProduct();
}

// Compiles -X as 0 - X, and gives the type of the value.
int FuncParser::compileMinusAndProduct()
{
    readNextToken();
    emit (Instruction::withConstant (opPushConstant, 0));
    const int type = getComputedType (typeNumber, compileProduct());
    emit ({ opSubtract });
    return type;
}

// Compiles a product: single values joined by * and /. Gives its type.
int FuncParser::compileProduct()
{
    int type = compilePrimary();
    while (token.kind == Token::multiply || token.kind == Token::divide)
    {
        const int opcode = readOperator();
        type = getComputedType (type, compilePrimary());
        emit ({ opcode });
    }
    return type;
}

// Compiles a single value in a user's formula, such as each side of A * 5, and gives its type. It can be a number, a
// text, a name, a function call, or a whole expression in brackets.
int FuncParser::compilePrimary()
{
    // Count how deep values lie inside each other, up to the end of this function. The limit keeps a text with endless
    // brackets from exhausting the program's stack.
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        throwError (syntaxError);

    switch (token.kind)
    {
        case Token::number:          compileConstant (opPushConstant); return typeNumber;
        case Token::percent:         compileConstant (opPushPercent); return typePercent;
        case Token::text:            return compileText();
        case Token::subtract:        return compileNegativeNumber();
        case Token::openParenthesis: return compileBrackets();
        case Token::name:            return compileName();

        // Double quotes refer to something outside the formula, such as "MA.MA1" to a result of the formula MA. Texts
        // have single quotes.
        case Token::quote:           return compileReference();

        // .5 has to be written as 0.5, and gets an error message of its own.
        case Token::dot:             throwError (peekKind() == Token::number ? badNumber : syntaxError);
        default:                     throwError (syntaxError);
    }
}

// Compiles the number that stands here in the formula's text into an instruction with this opcode.
void FuncParser::compileConstant (int opcode)
{
    const float constant = token.value;
    readNextToken();
    emit (Instruction::withConstant (opcode, constant));
}

int FuncParser::compileText()
{
    const std::string text = token.word;
    readNextToken();
    emit ({ opPushText, findOrAddText (text) });
    return typeText;
}

// Compiles a number with a minus sign in a user's formula, such as -5 in 2 * -5, and gives the type of the value.
// Behind an operator, only numbers can have a sign: 2 * -X is an error.
int FuncParser::compileNegativeNumber()
{
    // The current token is the minus sign. Look at the one after it.
    if (peekKind() != Token::number)
        throwError (syntaxError);

    // Go on to the number, and then to what follows it.
    readNextToken();
    emit (Instruction::withConstant (opPushConstant, -token.value));
    readNextToken();
    return typeNumber;
}

int FuncParser::compileBrackets()
{
    readNextToken();
    const int type = compileExpression();
    skipExpected (Token::closeParenthesis, bracketMissing);
    return type;
}

// Formulas, such as CLOSE > N + 1, are translated into instructions. This translates one value whose first word is a
// name, such as CLOSE or N, and returns the type of the value. `token` is that word.
int FuncParser::compileName()
{
    // The name can be that of a function, a variable, a parameter, or another security (such as a share).
    const Meaning meaning = getMeaning (token.word);
    if (meaning.kind == Meaning::function)
        return compileCall (meaning.functionId);
    if (meaning.kind == Meaning::variableOrUnknown)
        return compileVariable();
    if (meaning.is (Keyword::otherSecurity))
        return compileOtherSecurity();

    // A parameter is a number that the user can change. The instruction names its place in the list of parameters.
    if (meaning.kind == Meaning::parameter)
    {
        readNextToken();
        emit ({ opLoadParameter, static_cast<uint32_t> (meaning.parameterIndex) });
        return typeNumber;
    }

    // Any other word, such as FOR, has no value.
    throwError (syntaxError);
}

// Compiles the reading of a variable, as PRICE, or of one of its elements, as PRICE[3]. Gives the type of the value.
int FuncParser::compileVariable()
{
    const size_t index = findDefinedVariable (token.word);
    readNextToken();
    if (token.kind == Token::openSquareBracket)
        return compileElement (index);
    if (variables[index].isArray)
        throwError (syntaxError);
    emitVariable (opLoadVariable, index);
    return variables[index].valueType;
}

// Compiles the reading of one element of a variable, behind its name: [3]. Gives the type of the element.
int FuncParser::compileElement (size_t index)
{
    if (! variables[index].hasElements())
        throwError (notAnArray);
    compileElementNumber();
    emitElementLoad (index);
    return variables[index].getElementType();
}

void FuncParser::compileElementNumber()
{
    skipExpected (Token::openSquareBracket, syntaxError);
    if (compileExpression() != typeNumber)
        throwError (syntaxError);
    skipExpected (Token::closeSquareBracket, syntaxError);
}

// Compiles the call of a function, as MA (CLOSE, 5), and gives the type of the result.
int FuncParser::compileCall (int functionId)
{
    noteNeededData (functionId);
    readNextToken();
    const auto argumentTypes = compileArguments (functionId);
    const int resultType = getResultType (functionId, argumentTypes);
    if (resultType == typeMismatch)
        throwError (wrongType);
    emit ({ .opcode = functionId });
    return resultType;
}

// Compiles the arguments of a function call in a user's formula, such as (CLOSE, 5), and gives their types. A function
// that takes no arguments is called without brackets.
std::vector<int> FuncParser::compileArguments (int functionId)
{
    std::vector<int> types;
    for (const int allowedTypes : getArgumentTypes (functionId))
    {
        // The opening bracket stands before the first argument, and a comma before each other one.
        const bool isFirstArgument = types.empty();
        skipExpected (isFirstArgument ? Token::openParenthesis : Token::comma, wrongArgumentCount);
        types.push_back (compileArgument (functionId, allowedTypes));
    }
    if (! types.empty())
        skipExpected (Token::closeParenthesis, bracketMissing);
    return types;
}

// Compiles an argument, and gives its type. allowedTypes has a bit for each type that the function takes, or none if it takes a variable.
int FuncParser::compileArgument (int functionId, int allowedTypes)
{
    if (allowedTypes == variableInsteadOfValue)
        return compileArgumentVariable (functionId);
    const int type = compileExpression();
    if ((type & allowedTypes) == 0)
        throwError (wrongType);
    return type;
}

// Compiles an argument for which a function needs the variable itself, not its value: SORT (X, 1, 10, 0) sorts elements
// of X.
int FuncParser::compileArgumentVariable (int functionId)
{
    if (token.kind != Token::name || getMeaning (token.word).kind != Meaning::variableOrUnknown)
        throwError (variableExpected);

    // All variables of a formula are numbered.
    const size_t variableNumber = findDefinedVariable (token.word);

    // These functions work on the elements of an array, or of a series, which has one number for each step in time of a
    // chart. Only SETLBOUND also takes a variable with a single number, and makes a series of it.
    const bool isSingleValue = ! variables[variableNumber].hasElements();
    if (isSingleValue && functionId != getFunctionId ("SETLBOUND"))
        throwError (wrongType);

    // The function gets the number of the variable as its argument, in the bits of a floating-point constant. So the
    // argument's type is always a number, even if the variable is a series.
    emitVariable (opPushConstant, variableNumber);
    readNextToken();
    return typeNumber;
}

// Notes which market data beside prices a formula needs because it calls this function.
void FuncParser::noteNeededData (int functionId)
{
    static const auto dataOfFunctions = indexByFunction<uint16_t> ({
        { "VOL AMOUNT", CFormula::usesVolume },
        { "BUYVOL SELLVOL", CFormula::usesVolume | CFormula::usesTicks },
        { "ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL", CFormula::usesTicks },
        { "ADVANCE DECLINE", CFormula::usesBreadth } });
    const auto found = dataOfFunctions.find (functionId);
    if (found != dataOfFunctions.end())
        neededData |= found->second;
}

// Compiles a price or volume of another security, such as DATA2.CLOSE. There is no DATA2.CAPITAL. Gives the type of the value.
int FuncParser::compileOtherSecurity()
{
    const auto security = static_cast<uint32_t> (std::stoi (token.word.substr (4)) - 2);         // 0 for DATA2, the first of them
    readNextToken();
    skipExpected (Token::dot, syntaxError);
    const uint32_t field = getFieldOrThrow (syntaxError);
    if (field == capitalField)
        throwError (syntaxError);
    readNextToken();
    emit (Instruction::withBytes (opOtherSecurity, security, field));
    neededData |= CFormula::usesOtherSecurity;
    return typeSeries;
}

// Gives the number of the field whose name stands here, such as CLOSE.
uint32_t FuncParser::getFieldOrThrow (Code errorIfUnknown)
{
    const int field = token.kind == Token::name ? findField (token.word) : unknownWord;
    if (field == unknownWord)
        throwError (errorIfUnknown);
    return static_cast<uint32_t> (field);
}

// Compiles a reference to another formula, such as "MA.MA1" (5), or to other data. Gives the type of the value.
int FuncParser::compileReference()
{
    const Reference reference = readReference();
    const int argumentCount = compileReferenceArguments (reference);
    emitReference (reference, static_cast<uint32_t> (argumentCount));
    return typeSeries;
}

// Adds the instruction for a reference to other data. In a formula, "MA.MA1#WEEK" (5, 10) refers to the result MA1 of
// the formula MA, computed for weeks, with two arguments. "SHARE$CLOSE" refers to the price CLOSE of a share.
void FuncParser::emitReference (const Reference& reference, uint32_t argumentCount)
{
    // `reference.record` has the names, such as MA and MA1. The record is added to a list, and the instruction gets the
    // record's index in the list. Each number of an instruction must fit into one byte.
    constexpr uint32_t largestByte = 255;
    const auto index = static_cast<uint32_t> (formula.references.size());
    if (index > largestByte || argumentCount > largestByte)
        throwError (tooManyReferences);
    formula.references.push_back (reference.record);

    // `fieldOrPeriod` stands for WEEK in "MA.MA1#WEEK", and for CLOSE in "SHARE$CLOSE".
    emit (Instruction::withBytes (opReference, index, reference.fieldOrPeriod, argumentCount, reference.kind));
}

// Reads what stands between double quotes: "FORMULA.OUTPUT", "SECURITY$FIELD" or "LIBRARY@FUNCTION".
FuncParser::Reference FuncParser::readReference()
{
    Reference reference;
    readReferencedName (reference);
    if (token.kind == Token::dollar)
        readQuoteField (reference);
    else if (token.kind == Token::at)
        readExtension (reference);
    else
        readFormulaOutput (reference);
    skipExpected (Token::quote, quoteMissing);
    return reference;
}

// Which kind of formula a word in a reference means, as in "SYSTEM.NAME". 0: none.
static uint32_t findFormulaKind (const std::string& word)
{
    const auto keyword = findKeyword (toUpperAscii (word));
    if (keyword == Keyword::explorer)
        return reference_kinds::selection;
    return keyword == Keyword::system ? reference_kinds::trading : 0;
}

// A formula can take values from another formula, whose name and kind this reads. In "MA.MA1", the name is MA, and MA1
// is one of that formula's results. In "SYSTEM.TREND", the name is TREND, and the keyword SYSTEM tells the kind.
void FuncParser::readReferencedName (Reference& reference)
{
    // Read the first word, MA or SYSTEM, and also the sign behind the word, such as a dot, which is then in `token`.
    std::string name = readNameAndNextToken();

    // SYSTEM has a kind. For a word that is no such keyword, as MA, the kind is 0.
    if (token.kind == Token::dot)
        reference.kind = findFormulaKind (name);

    // After SYSTEM and the dot, the next word is the name: TREND.
    if (reference.kind != 0)
        name = readNameAndNextToken();

    constexpr size_t longestName = 1000;
    if (name.empty() || name.size() > longestName)
        throwError (syntaxError);
    reference.record.name = name;
}

// Reads the part $FIELD of a reference "SECURITY$FIELD".
void FuncParser::readQuoteField (Reference& reference)
{
    readNextToken();                                     // skips the $
    reference.fieldOrPeriod = getFieldOrThrow (dataMissing);
    reference.kind = reference_kinds::quoteField;
    readNextToken();
}

// Reads the part @FUNCTION of "LIBRARY@FUNCTION", a function from outside the program. It is stored like an output.
void FuncParser::readExtension (Reference& reference)
{
    const std::string function = scanner.readReferenceName();
    if (function.empty())
        throwError (functionNameMissing);
    reference.record.output = function;
    reference.kind = reference_kinds::extension;
    readNextToken();
}

// Reads the rest of a quoted reference, behind the name: "MA" has none, "MA.MA1" has an output, and "MA.MA1#WEEK" a period, too.
void FuncParser::readFormulaOutput (Reference& reference)
{
    const bool canFollowName = token.kind == Token::quote || token.kind == Token::dot || isAtPeriod();
    if (! canFollowName)
        throwError (syntaxError);
    reference.setFormula (findReferenced (reference.record.name));
    if (token.kind == Token::dot)
        readOutputName (reference);
    if (isAtPeriod())
        readPeriod (reference);
}

void FuncParser::readOutputName (Reference& reference)
{
    readNextToken();
    if (token.kind != Token::name)
        throwError (syntaxError);
    reference.record.output = token.word;
    readNextToken();
}

// Reads the period of a reference: #WEEK for the values of the same week, or ##WEEK for those of the week before.
void FuncParser::readPeriod (Reference& reference)
{
    if (token.kind == Token::doubleHash)
        reference.kind |= reference_kinds::barBefore;
    readNextToken();
    const int period = token.kind == Token::name ? findPeriodCode (token.word) : unknownWord;
    if (period == unknownWord)
        throwError (unknownPeriod);
    reference.fieldOrPeriod = static_cast<uint32_t> (period);
    readNextToken();
}

// The other formula that the text refers to. Its name is looked up as the text has it, and then in capitals.
std::shared_ptr<CFormula> FuncParser::findReferenced (const std::string& name)
{
    for (const auto& spelling : { name, toUpperAscii (name) })
    {
        if (spelling == formula.getName())
            throwError (refersToItself);
        const auto found = formulaStore != nullptr ? formulaStore->getFormula (spelling) : nullptr;
        if (found != nullptr)
            return found;
    }
    throwError (unknownReference);
}

// A formula can read a result of another formula: "MA.MA1" (5, 10) runs the formula MA with the parameters 5 and 10,
// and reads its result MA1. This compiles the arguments in the brackets, and returns how many they are, here 2.
int FuncParser::compileReferenceArguments (const Reference& reference)
{
    // Without brackets, the parameters keep their usual values.
    if (token.kind != Token::openParenthesis)
        return 0;

    // A reference can also be to other data, such as prices. Then arguments have no effect, and aren't checked.
    const bool checksArguments = reference.isToFormula();

    readNextToken();
    int count = 0;
    while (token.kind != Token::closeParenthesis)
    {
        if (count > 0)
            skipExpected (Token::comma, wrongArgumentCount);
        const int type = compileExpression();

        // All parameters of formulas are numbers.
        if (checksArguments && type != typeNumber)
            throwError (wrongType);
        ++count;
    }

    // Each parameter needs an argument.
    if (checksArguments && count != static_cast<int> (reference.formula->params.size()))
        throwError (wrongArgumentCount);
    readNextToken();
    return count;
}
