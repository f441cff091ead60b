#include "formula/Compiler.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Nesting.h"
#include "formula/Signatures.h"
#include "formula/Text.h"

#include <algorithm>

using namespace formula_errors;

// Gives the type of what a formula computes from two values, as in CLOSE - 5. CLOSE is a series: it has a value for
// each bar of a chart, such as a day. If one side is a series, so is the result.
int FuncParser::getComputedType (int leftType, int rightType)
{
    // Nothing can be computed from other types, such as texts.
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

// Turns a part of a formula such as CLOSE > 5 AND CLOSE < 9 into instructions, and gives the type of its value. It may
// also be a single comparison. AND binds closer than OR, which joins such parts.
int FuncParser::compileAnd()
{
    int type = compileComparison();

    // Formulas can write AND as &&, too.
    while (token.kind == Token::logicalAnd || isKeyword (Keyword::logicalAnd))
    {
        readNextToken();
        type = getComputedType (type, compileComparison());

        // The instruction stands behind those that compute its two sides.
        emit ({ opAnd });
    }
    return type;
}

// Turns a comparison in a formula, such as CLOSE > OPEN, into instructions, and gives the type of its value. Without a
// sign such as >, there is only a sum, such as OPEN + 1.
int FuncParser::compileComparison()
{
    const int leftType = compileSum();

    // The signs =, <>, >, >=, < and <= have successive numbers.
    const bool isComparison = token.kind >= Token::equal && token.kind <= Token::lessEqual;
    if (! isComparison)
        return leftType;
    const int opcode = readOperator();
    const int rightType = compileSum();

    // The instruction stands behind those that compute its two sides.
    emit ({ opcode });

    // Texts can be compared, too. The result is a number: 1 for yes, 0 for no.
    if (leftType == typeText && rightType == typeText)
        return typeNumber;
    return getComputedType (leftType, rightType);
}

// Turns a sum in a formula, such as -OPEN + 2 * CLOSE, into instructions, and gives the type of its value. The parts
// between + and - are products, or single values. The first of them may have a sign.
int FuncParser::compileSum()
{
    int type = compileProductWithSign();
    while (token.kind == Token::add || token.kind == Token::subtract)
    {
        const int opcode = readOperator();
        const int rightType = compileProduct();

        // The instruction stands behind those that compute its two sides.
        emit ({ opcode });

        // Two texts give a text: 'AB' + 'C' is 'ABC', and 'ABC' - 'B' is 'AC'.
        const bool areTexts = type == typeText && rightType == typeText;
        if (! areTexts)
            type = getComputedType (type, rightType);
    }
    return type;
}

// Turns the first product of a sum in a formula into instructions, such as -OPEN * 2 in -OPEN * 2 + CLOSE, and gives
// the type of its value. It may begin with a sign: +, - or +-.
int FuncParser::compileProductWithSign()
{
    // A plus sign changes nothing.
    if (token.kind == Token::add)
        readNextToken();

    // The minus sign of a number, such as -5, belongs to the number: compileProduct() reads both.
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

// A formula is a small program that computes with prices. The compiler, which makes instructions of its text, has come
// to a number or a percentage. This adds an instruction with this opcode, which contains the number.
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

// A formula is a small program that computes with prices. Its text reads a variable here, as PRICE, or one element of
// it, as PRICE[3]. This adds the instructions for that, and returns the type of the value, such as a number.
int FuncParser::compileVariable()
{
    const size_t index = findDefinedVariable (token.word);
    readNextToken();
    if (token.kind == Token::openSquareBracket)
        return compileElement (index);

    // An array can only be read element by element.
    if (variables[index].isArray)
        throwError (syntaxError);
    emitVariable (opLoadVariable, index);
    return variables[index].valueType;
}

// A formula is a small program that computes with prices. Its text reads one element of a variable here, as in
// PRICE[3]. This makes instructions of it, from the bracket on, and returns the type of the element.
int FuncParser::compileElement (size_t index)
{
    // Arrays have elements, and so do series, which have a value for each day or other period of a price chart.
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

// A formula is a small program that computes with prices. Its text calls a function here, as in MA (CLOSE, 5), an
// average of five prices. This adds the instructions for the call, and returns the type of its result.
int FuncParser::compileCall (int functionId)
{
    noteNeededData (functionId);
    readNextToken();

    // The instructions that compute the arguments come before the call itself.
    const auto argumentTypes = compileArguments (functionId);
    const int resultType = getResultType (functionId, argumentTypes);

    // The function can't be called with arguments of these types together.
    if (resultType == typeMismatch)
        throwError (wrongType);

    // The id of a function is also the opcode of the instruction that calls it.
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

// Turns an argument of a function in a formula into instructions, and gives its type. `allowedTypes` has a bit for each
// type that the function accepts here.
int FuncParser::compileArgument (int functionId, int allowedTypes)
{
    // A few functions, such as SORT, work on a variable itself instead of a value. Then no bit is set.
    if (allowedTypes == variableInsteadOfValue)
        return compileArgumentVariable (functionId);
    const int type = compileExpression();
    if ((type & allowedTypes) == 0)
        throwError (wrongType);
    return type;
}

// Compiles an argument for which a function needs the variable itself, not its value: SORT (X, 1, 10, 0) sorts elements
// of X. All variables of a formula are numbered, and the function gets the number of X as its argument.
int FuncParser::compileArgumentVariable (int functionId)
{
    if (token.kind != Token::name || getMeaning (token.word).kind != Meaning::variableOrUnknown)
        throwError (variableExpected);
    const size_t variableNumber = findDefinedVariable (token.word);

    // These functions work on the elements of an array, or of a series, which has one number for each step in time of a
    // chart. Only SETLBOUND also takes a variable with a single number, and makes a series of it.
    const bool isSingleValue = ! variables[variableNumber].hasElements();
    if (isSingleValue && functionId != getFunctionId ("SETLBOUND"))
        throwError (wrongType);

    // For the function, the variable's number is a constant, as if the formula had SORT (7, 1, 10, 0).
    emitVariable (opPushConstant, variableNumber);
    readNextToken();
    return typeNumber;
}

// A formula is a small program that computes with prices. Some functions need further market data, and the file of a
// formula tells which. This notes the data that the formula needs because it calls this function.
void FuncParser::noteNeededData (int functionId)
{
    // Volume is how much was traded. Ticks are the single trades, with the offers at that time. Breadth is how many
    // stocks have risen and fallen.
    static const auto dataOfFunctions = indexByFunction<uint16_t> ({
        { "VOL AMOUNT", CFormula::usesVolume },
        { "BUYVOL SELLVOL", CFormula::usesVolume | CFormula::usesTicks },
        { "ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL", CFormula::usesTicks },
        { "ADVANCE DECLINE", CFormula::usesBreadth } });
    const auto found = dataOfFunctions.find (functionId);
    if (found != dataOfFunctions.end())
        neededData |= found->second;
}

// Turns a price of another security (such as a share), as DATA2.CLOSE in a formula, into an instruction, and gives its
// type. Formulas may contain such prices, but these never have a value when the formula runs.
int FuncParser::compileOtherSecurity()
{
    // DATA2 to DATA10 are other securities in the same chart. They get the numbers 0 to 8.
    const int numberInName = std::stoi (token.word.substr (4));
    const auto security = static_cast<uint32_t> (numberInName - 2);
    readNextToken();
    skipExpected (Token::dot, syntaxError);
    const uint32_t field = getFieldOrThrow (syntaxError);

    // CAPITAL is no price, but the number of shares, which can't be read in this way.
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

// A formula is a small program that computes with prices. Its text refers to another formula here, as in "MA.MA1" (5),
// or to the prices of another stock. This adds the instructions for that, and returns the type of the value.
int FuncParser::compileReference()
{
    // The reference stands in quotation marks. Arguments may follow in brackets.
    const Reference reference = readReference();
    const int argumentCount = compileReferenceArguments (reference);
    emitReference (reference, static_cast<uint32_t> (argumentCount));

    // A series has a value for each day or other period of a price chart.
    return typeSeries;
}

// Adds the instruction for a reference. In a formula, "MA.MA1" (5, 10) is a reference to the result MA1 of the formula
// MA, with two arguments. Other references are to data of a security (such as a share), for example its price.
void FuncParser::emitReference (const Reference& reference, uint32_t argumentCount)
{
    // The names in the reference are added to a list, and the instruction has their index there. It has only one byte
    // for each of its numbers.
    constexpr uint32_t largestByte = 255;
    const auto index = static_cast<uint32_t> (formula.references.size());
    if (index > largestByte || argumentCount > largestByte)
        throwError (tooManyReferences);
    formula.references.push_back (reference.record);

    // `fieldOrPeriod` tells which data of the security to read, or for which period, such as days, the formula MA runs.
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

// A formula, a small program that computes with prices, can refer to another one, as in "SYSTEM.NAME". The word before
// the dot may tell what kind of formula that is. Returns this kind, or 0 if the word means none.
static uint32_t findFormulaKind (const std::string& word)
{
    const auto keyword = findKeyword (toUpperAscii (word));

    // A formula of this kind selects stocks.
    if (keyword == Keyword::explorer)
        return reference_kinds::selection;

    // A trading system is a formula that tells when to buy and to sell.
    return keyword == Keyword::system ? reference_kinds::trading : 0;
}

// A formula can take values from another formula, whose name and kind this reads. In "MA.MA1", the name is MA, and MA1
// is one of that formula's results. In "SYSTEM.TREND", the name is TREND, and the keyword SYSTEM tells the kind.
void FuncParser::readReferencedName (Reference& reference)
{
    // Read the first word, MA or SYSTEM, and also the dot behind the word, which is then in `token`.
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

// A formula is a small program that computes with prices, also with those of other stocks: "SH600000$CLOSE" means the
// closing prices of the stock SH600000. This reads the part behind the $.
void FuncParser::readQuoteField (Reference& reference)
{
    // Goes on from the $ to the name of the field.
    readNextToken();
    reference.fieldOrPeriod = getFieldOrThrow (dataMissing);
    reference.kind = reference_kinds::quoteField;
    readNextToken();
}

// A formula, a small program that computes with prices, can refer to an extension, a function from outside this
// program: "LIBRARY@FUNCTION". This reads the part behind the @. Such a reference never has a value.
void FuncParser::readExtension (Reference& reference)
{
    const std::string function = scanner.readReferenceName();
    if (function.empty())
        throwError (functionNameMissing);

    // The name is stored where a reference to another formula has the name of an output, which is one of its results.
    reference.record.output = function;
    reference.kind = reference_kinds::extension;
    readNextToken();
}

// Reads the rest of a reference to another formula, behind the name MA: "MA" has no more, "MA.MA1" names one of its
// outputs, such as a line, and "MA.MA1#WEEK" also a period: this output is computed from the prices of whole weeks.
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

// A formula, a small program that computes with prices, can refer to an output of another one, which is one of its
// results: "MA.MA1" means the output MA1 of the formula MA. This reads the part behind the dot.
void FuncParser::readOutputName (Reference& reference)
{
    // Goes on from the dot to the name.
    readNextToken();
    if (token.kind != Token::name)
        throwError (syntaxError);
    reference.record.output = token.word;
    readNextToken();
}

// Reads the period of a reference to another formula. By "MA#WEEK", the formula MA is computed from the prices of whole
// weeks, and each day of a chart gets the value of its week.
void FuncParser::readPeriod (Reference& reference)
{
    // By "MA##WEEK", each day gets the value of the week before.
    if (token.kind == Token::doubleHash)
        reference.kind |= reference_kinds::barBefore;
    readNextToken();
    const int period = token.kind == Token::name ? findPeriodCode (token.word) : unknownWord;
    if (period == unknownWord)
        throwError (unknownPeriod);
    reference.fieldOrPeriod = static_cast<uint32_t> (period);
    readNextToken();
}

// Finds a formula by its name, as another one uses its result. If none has exactly this name, it is tried in capitals.
std::shared_ptr<CFormula> FuncParser::findReferenced (const std::string& name)
{
    for (const auto& spelling : { name, toUpperAscii (name) })
    {
        // A formula that needs its own result would never end.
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
