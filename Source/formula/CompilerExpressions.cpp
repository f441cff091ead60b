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
            fail (wrongType);
    return leftType == typeNumber && rightType == typeNumber ? typeNumber : typeSeries;
}

// Compiles a value of any kind, as A > B OR C > D, and gives its type. An operator's instruction stands behind those that compute its two sides.
int FuncParser::compileExpression()
{
    int type = compileAnd();
    while (token.kind == Token::logicalOr || isKeyword (Keyword::logicalOr))             // || or OR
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

// Compiles a sum, or two that are compared, as CLOSE > OPEN. Gives the type of the value: it's a number if two texts are compared.
int FuncParser::compileComparison()
{
    const int leftType = compileSum();
    const bool isCompared = token.kind >= Token::equal && token.kind <= Token::lessEqual;            // = <> > >= < <=
    if (! isCompared)
        return leftType;

    const int opcode = readOperator();
    const int rightType = compileSum();
    emit ({ opcode });
    const bool areTexts = leftType == typeText && rightType == typeText;
    return areTexts ? typeNumber : getComputedType (leftType, rightType);
}

// Compiles a sum: products joined by + and -. Gives its type. Between texts both signs are allowed, too: 'ABC' - 'B' is 'AC'.
int FuncParser::compileSum()
{
    int type = compileFirstProduct();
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

// Compiles the first product of a sum, which may have a sign: +X is X, and -X is computed as 0 - X. Gives the type of the value.
int FuncParser::compileFirstProduct()
{
    if (token.kind == Token::add)
        readNextToken();
    const bool isNegated = token.kind == Token::subtract && peekKind() != Token::number;             // in -5, the sign belongs to the number
    if (! isNegated)
        return compileProduct();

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

// Compiles a single value: a number, a percentage or a text, an expression in brackets, or what a name or reference stands for. Gives its type.
int FuncParser::compilePrimary()
{
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        fail (syntaxError);

    switch (token.kind)
    {
        case Token::number:          return compileConstant (opPushConstant, typeNumber);
        case Token::percent:         return compileConstant (opPushPercent, typePercent);
        case Token::text:            return compileText();
        case Token::subtract:        return compileNegativeNumber();
        case Token::openParenthesis: return compileBrackets();
        case Token::name:            return compileName();
        case Token::quote:           return compileReference();
        case Token::dot:             fail (peekKind() == Token::number ? badNumber : syntaxError);       // .5 has to be written as 0.5
        default:                     fail (syntaxError);
    }
}

// Compiles a number or percentage, as 5 or 5%, into an instruction with this opcode. Gives the type of the value.
int FuncParser::compileConstant (int opcode, int type)
{
    const float constant = token.value;
    readNextToken();
    emit (Instruction::withConstant (opcode, constant));
    return type;
}

// Compiles a text in single quotes, as 'ABC'. Gives the type of the value.
int FuncParser::compileText()
{
    const std::string text = token.word;
    readNextToken();
    emit ({ opPushText, findOrAddText (text) });
    return typeText;
}

// Compiles a number with a minus sign, as -5 in 2 * -5. Other values can't have a sign behind an operator. Gives the type of the value.
int FuncParser::compileNegativeNumber()
{
    if (peekKind() != Token::number)
        fail (syntaxError);
    readNextToken();
    emit (Instruction::withConstant (opPushConstant, -token.value));
    readNextToken();
    return typeNumber;
}

// Compiles an expression in brackets, as (HIGH + LOW). Gives the type of its value.
int FuncParser::compileBrackets()
{
    readNextToken();
    const int type = compileExpression();
    expect (Token::closeParenthesis, bracketMissing);
    return type;
}

// Compiles a value that begins with a name: a call, a variable, a parameter, or a field of another security. Gives its type.
int FuncParser::compileName()
{
    const Meaning meaning = getMeaning (token.word);
    if (meaning.kind == Meaning::function)
        return compileCall (meaning.functionId);
    if (meaning.kind == Meaning::variableOrUnknown)
        return compileVariable();
    if (meaning.is (Keyword::otherSecurity))
        return compileOtherSecurity();
    if (meaning.kind != Meaning::parameter)
        fail (syntaxError);
    readNextToken();
    emit ({ opLoadParameter, static_cast<uint32_t> (meaning.parameterIndex) });
    return typeNumber;
}

// Compiles the reading of a variable, or of one of its elements, as NAME[3]. An array can't be read as a whole. Gives the type of the value.
int FuncParser::compileVariable()
{
    const size_t index = findDefinedVariable (token.word);
    const bool isArray = variables[index].isArray;
    const int type = variables[index].valueType;
    readNextToken();

    const bool isElement = token.kind == Token::openSquareBracket;
    if (! isElement)
    {
        if (isArray)
            fail (syntaxError);
        emitVariable (opLoadVariable, index);
        return type;
    }

    if (! isArray && type != typeSeries)
        fail (notAnArray);
    compileElementNumber();
    emitVariable (opLoadVariable, index, { .isSubscripted = true });
    return type == typeText ? typeText : typeNumber;
}

// The part [number] behind the name of a variable.
void FuncParser::compileElementNumber()
{
    expect (Token::openSquareBracket, syntaxError);
    if (compileExpression() != typeNumber)
        fail (syntaxError);
    expect (Token::closeSquareBracket, syntaxError);
}

// Compiles the call of a function, as MA (CLOSE, 5). One without arguments has no brackets, as CLOSE. Gives the type of the result.
int FuncParser::compileCall (int functionId)
{
    noteNeededData (functionId);
    readNextToken();
    std::vector<int> argumentTypes;
    for (const int allowedTypes : getArgumentTypes (functionId))
    {
        expect (argumentTypes.empty() ? Token::openParenthesis : Token::comma, wrongArgumentCount);
        argumentTypes.push_back (compileArgument (functionId, allowedTypes));
    }
    if (! argumentTypes.empty())
        expect (Token::closeParenthesis, bracketMissing);

    const int resultType = getResultType (functionId, argumentTypes);
    if (resultType == typeMismatch)
        fail (wrongType);
    emit ({ .opcode = functionId });
    return resultType;
}

// Compiles an argument of a call. Gives its type, which must be one of the allowed ones: each type is a bit.
int FuncParser::compileArgument (int functionId, int allowedTypes)
{
    if (allowedTypes == variableInsteadOfValue)
        return compileArgumentVariable (functionId);
    const int type = compileExpression();
    const bool isAllowed = (type & allowedTypes) != 0;
    if (! isAllowed)
        fail (wrongType);
    return type;
}

// Compiles the argument X of a function that changes a variable, as SORT (X, 1, 10, 0). The function gets the number of the variable, not its value.
int FuncParser::compileArgumentVariable (int functionId)
{
    if (token.kind != Token::name || getMeaning (token.word).kind != Meaning::variableOrUnknown)
        fail (variableExpected);
    const size_t index = findDefinedVariable (token.word);
    const bool hasElements = variables[index].isArray || variables[index].valueType == typeSeries;
    const bool takesAnyVariable = functionId == getFunctionId ("SETLBOUND");             // it makes a series of a number
    if (! hasElements && ! takesAnyVariable)
        fail (wrongType);
    emitVariable (opPushConstant, index);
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

// Compiles a field of another security's bars: DATA2.CLOSE to DATA10.CLOSE. Gives the type of the value.
int FuncParser::compileOtherSecurity()
{
    constexpr std::string_view wordBeforeNumber = "DATA";
    constexpr int firstNumber = 2;                       // DATA2 is the first of the other securities
    const int security = std::stoi (token.word.substr (wordBeforeNumber.size())) - firstNumber;
    readNextToken();
    expect (Token::dot, syntaxError);
    const int field = token.kind == Token::name ? findField (token.word) : unknownWord;
    if (field == unknownWord || field == capitalField)   // bars have no capital
        fail (syntaxError);
    readNextToken();
    emit (Instruction::withBytes (opOtherSecurity, static_cast<uint32_t> (security), static_cast<uint32_t> (field)));
    neededData |= CFormula::usesOtherSecurity;
    return typeSeries;
}

// Compiles a reference, as "FORMULA.OUTPUT#PERIOD" (5), "SECURITY$FIELD" or "LIBRARY@FUNCTION" (5). Gives the type of the value.
int FuncParser::compileReference()
{
    Reference reference;
    readReferencedName (reference);
    if (token.kind == Token::dollar)
        readQuoteField (reference);
    else if (token.kind == Token::at)
        readExtension (reference);
    else
        readFormulaOutput (reference);
    expect (Token::quote, quoteMissing);

    const auto argumentCount = static_cast<uint32_t> (compileReferenceArguments (reference.formula.get()));
    const auto recordIndex = static_cast<uint32_t> (formula.references.size());
    if (recordIndex > 255 || argumentCount > 255)        // the instruction has a byte for each
        fail (tooManyReferences);
    formula.references.push_back (reference.record);
    emit (Instruction::withBytes (opReference, recordIndex, reference.fieldOrPeriod, argumentCount, reference.kind));
    return typeSeries;
}

// Reads the name of the formula, security or library. "EXPLORER.NAME" is a selection formula, and "SYSTEM.NAME" a trading system.
void FuncParser::readReferencedName (Reference& reference)
{
    constexpr size_t longestName = 1000;
    std::string& name = reference.record.name;
    name = scanner.readReferenceName();
    readNextToken();
    const auto keyword = findKeyword (toUpperAscii (name));
    if (token.kind == Token::dot && (keyword == Keyword::explorer || keyword == Keyword::system))
    {
        reference.kind = keyword == Keyword::explorer ? reference_kinds::selection : reference_kinds::trading;
        name = scanner.readReferenceName();
        readNextToken();
    }
    if (name.empty() || name.size() > longestName)
        fail (syntaxError);
}

// Reads the part $FIELD of a reference "SECURITY$FIELD".
void FuncParser::readQuoteField (Reference& reference)
{
    readNextToken();
    const int field = token.kind == Token::name ? findField (token.word) : unknownWord;
    if (field == unknownWord)
        fail (dataMissing);
    reference.fieldOrPeriod = static_cast<uint32_t> (field);
    reference.kind = reference_kinds::quoteField;
    readNextToken();
}

// The part @FUNCTION of "LIBRARY@FUNCTION", a function from outside the program.
void FuncParser::readExtension (Reference& reference)
{
    reference.record.output = scanner.readReferenceName();
    if (reference.record.output.empty())
        fail (functionNameMissing);
    reference.kind = reference_kinds::extension;
    readNextToken();
}

// Reads the parts .OUTPUT and #PERIOD of a reference "FORMULA.OUTPUT#PERIOD", and finds the formula. Both parts may be missing.
void FuncParser::readFormulaOutput (Reference& reference)
{
    const auto isAtHash = [this] { return token.kind == Token::hash || token.kind == Token::doubleHash; };
    const bool hasEnded = token.kind == Token::quote;
    if (token.kind != Token::dot && ! isAtHash() && ! hasEnded)
        fail (syntaxError);
    reference.formula = findReferenced (reference.record.name);
    reference.record.name = reference.formula->getName();
    if (token.kind == Token::dot)
    {
        readNextToken();
        if (token.kind != Token::name)
            fail (syntaxError);
        reference.record.output = token.word;
        readNextToken();
    }
    if (isAtHash())
        readPeriod (reference);
}

// Reads the period: "MA#WEEK" runs the formula MA over weekly bars. With "MA##WEEK", each week gets the value of the week before.
void FuncParser::readPeriod (Reference& reference)
{
    if (token.kind == Token::doubleHash)
        reference.kind |= reference_kinds::shifted;
    readNextToken();
    const int period = token.kind == Token::name ? findPeriodCode (token.word) : unknownWord;
    if (period == unknownWord)
        fail (unknownPeriod);
    reference.fieldOrPeriod = static_cast<uint32_t> (period);
    readNextToken();
}

// The other formula that the text refers to. Its name is looked up as the text has it, and then in capitals.
std::shared_ptr<CFormula> FuncParser::findReferenced (const std::string& name)
{
    for (const auto& spelling : { name, toUpperAscii (name) })
    {
        if (spelling == formula.getName())
            fail (refersToItself);
        const auto found = formulaStore != nullptr ? formulaStore->getFormula (spelling) : nullptr;
        if (found != nullptr)
            return found;
    }
    fail (unknownReference);
}

// Compiles the arguments behind a reference, and gives how many. A formula needs a number for each of its parameters, or no brackets at all.
int FuncParser::compileReferenceArguments (const CFormula* referencedFormula)
{
    if (token.kind != Token::openParenthesis)
        return 0;
    readNextToken();
    int count = 0;
    while (token.kind != Token::closeParenthesis)
    {
        if (count > 0)
            expect (Token::comma, wrongArgumentCount);
        const int type = compileExpression();
        if (referencedFormula != nullptr && type != typeNumber)
            fail (wrongType);
        ++count;
    }
    if (referencedFormula != nullptr && count != static_cast<int> (referencedFormula->params.size()))
        fail (wrongArgumentCount);
    readNextToken();
    return count;
}
