#include "formula/Compiler.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Nesting.h"
#include "formula/Signatures.h"
#include "formula/Text.h"

#include <algorithm>

using namespace formula_errors;

// The type of what is computed from two values: a number, or a series if one of them is a series. Nothing else can be computed with.
int FuncParser::getComputedType (int leftType, int rightType)
{
    const int bothTypes = leftType | rightType;          // types are bits
    if ((bothTypes & ~anyNumber) != 0)
        fail (wrongType);
    return leftType == typeNumber && rightType == typeNumber ? typeNumber : typeSeries;
}

// Conditions joined by OR. Gives the type of the value, as all that follow.
int FuncParser::compileExpression()
{
    int type = compileAnd();
    while (token.kind == Token::logicalOr || isKeyword (Keyword::logicalOr))
    {
        next();
        type = getComputedType (type, compileAnd());
        emit ({ opOr });
    }
    return type;
}

// Comparisons joined by AND, which binds closer than OR.
int FuncParser::compileAnd()
{
    int type = compileComparison();
    while (token.kind == Token::logicalAnd || isKeyword (Keyword::logicalAnd))
    {
        next();
        type = getComputedType (type, compileComparison());
        emit ({ opAnd });
    }
    return type;
}

// A sum, or two that are compared, as CLOSE > OPEN. Texts can be compared, too.
int FuncParser::compileComparison()
{
    const int leftType = compileSum();
    const bool isCompared = token.kind >= Token::equal && token.kind <= Token::lessEqual;
    if (! isCompared)
        return leftType;

    const int opcode = token.kind;                       // operators have the numbers of their opcodes
    next();
    const int rightType = compileSum();
    emit ({ opcode });
    return leftType == typeText && rightType == typeText ? typeNumber : getComputedType (leftType, rightType);
}

// Products joined by + and -. Between texts, + joins them, and - cuts the right one out of the left one.
int FuncParser::compileSum()
{
    if (token.kind == Token::add)                        // a plus before the first product changes nothing
        next();
    int type = typeNumber;
    const bool isNegated = token.kind == Token::subtract && peekKind() != Token::number;     // in -5 the minus belongs to the number
    if (isNegated)
    {
        next();
        emit (Instruction::withConstant (opPushConstant, 0));                // -X is computed as 0 - X
        type = getComputedType (typeNumber, compileProduct());
        emit ({ opSubtract });
    }
    else
        type = compileProduct();

    while (token.kind == Token::add || token.kind == Token::subtract)
    {
        const int opcode = token.kind;                   // operators have the numbers of their opcodes
        next();
        const int rightType = compileProduct();
        emit ({ opcode });
        const bool areTexts = type == typeText && rightType == typeText;
        if (! areTexts)
            type = getComputedType (type, rightType);
    }
    return type;
}

// Single values joined by * and /.
int FuncParser::compileProduct()
{
    int type = compilePrimary();
    while (token.kind == Token::multiply || token.kind == Token::divide)
    {
        const int opcode = token.kind;                   // operators have the numbers of their opcodes
        next();
        type = getComputedType (type, compilePrimary());
        emit ({ opcode });
    }
    return type;
}

// A single value: a literal, an expression in brackets, or what a name or reference stands for.
int FuncParser::compilePrimary()
{
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        fail (syntaxError);

    const Token current = token;
    switch (current.kind)
    {
        case Token::subtract:
            if (peekKind() != Token::number)
                fail (syntaxError);
            next();
            emit (Instruction::withConstant (opPushConstant, -token.value));
            next();
            return typeNumber;

        case Token::number:
            next();
            emit (Instruction::withConstant (opPushConstant, current.value));
            return typeNumber;

        case Token::percent:
            next();
            emit (Instruction::withConstant (opPushPercent, current.value));
            return typePercent;

        case Token::text:
            next();
            emit ({ opPushText, static_cast<uint32_t> (findOrAddText (current.word)) });
            return typeText;

        case Token::openParenthesis:
        {
            next();
            const int type = compileExpression();
            expect (Token::closeParenthesis, bracketMissing);
            return type;
        }

        case Token::name:  return compileName();
        case Token::quote: return compileReference();
        case Token::dot:   fail (peekKind() == Token::number ? badNumber : syntaxError);
        default:           fail (syntaxError);
    }
}

// A value that begins with a name: a call, a parameter, a variable, or a field of another security.
int FuncParser::compileName()
{
    const std::string name = token.word;
    const Word word = resolve (name);
    switch (word.kind)
    {
        case Word::function:
            return compileCall (word.index);

        case Word::parameter:
            next();
            emit ({ opLoadParameter, static_cast<uint32_t> (word.index) });
            return typeNumber;

        case Word::variable:
            return compileVariable (findOrAddVariable (name));

        case Word::keyword:
            if (word.word == Keyword::otherSecurity)     // DATA2 to DATA10
                return compileOtherSecurity (std::stoi (name.substr (std::size ("DATA") - 1)));
            fail (syntaxError);

        case Word::attribute:
        default:
            fail (syntaxError);
    }
}

// The value of a variable, or of one element: NAME[index].
int FuncParser::compileVariable (int index)
{
    const CVariableTable variable = variables[static_cast<size_t> (index)];              // a copy, as the index may add variables
    if (! variable.defined)
        fail (undefinedName);
    next();

    const bool isSubscripted = token.kind == Token::openSquareBracket;
    if (variable.isArray && ! isSubscripted)
        fail (syntaxError);                              // an array has no value as a whole
    if (isSubscripted && ! variable.isArray && variable.valueType != typeSeries)
        fail (notAnArray);
    if (isSubscripted)
        compileIndex();
    emitVariable (opLoadVariable, index, { .isSubscripted = isSubscripted });
    return isSubscripted && variable.valueType != typeText ? typeNumber : variable.valueType;
}

void FuncParser::compileIndex()
{
    expect (Token::openSquareBracket, syntaxError);
    if (compileExpression() != typeNumber)
        fail (syntaxError);
    expect (Token::closeSquareBracket, syntaxError);
}

// NAME (argument, argument, ...), or the name alone for a function without arguments, as CLOSE.
int FuncParser::compileCall (int id)
{
    noteNeededData (id);
    next();
    const auto expected = getArgumentTypes (id);
    std::vector<int> types;
    if (! expected.empty())
    {
        expect (Token::openParenthesis, wrongArgumentCount);
        for (const auto allowedTypes : expected)
        {
            if (! types.empty())
                expect (Token::comma, wrongArgumentCount);
            if (allowedTypes == argumentVariable)
            {
                compileArgumentVariable (id);
                types.push_back (typeNumber);
                continue;
            }
            types.push_back (compileExpression());
            if ((types.back() & allowedTypes) == 0)
                fail (wrongType);
        }
        expect (Token::closeParenthesis, bracketMissing);
    }

    const int type = getResultType (id, types);
    if (type == typeMismatch)
        fail (wrongType);
    emit ({ id });
    return type;
}

// The function works on a variable itself: instead of its value it gets its number.
void FuncParser::compileArgumentVariable (int functionId)
{
    if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
        fail (variableExpected);
    const int index = findOrAddVariable (token.word);
    const auto& variable = variables[static_cast<size_t> (index)];
    if (! variable.defined)
        fail (undefinedName);

    const bool hasElements = variable.isArray || variable.valueType == typeSeries;
    const bool makesSeries = functionId == getFunctionId ("SETLBOUND");          // of a variable that holds a number
    if (! hasElements && ! makesSeries)
        fail (wrongType);
    emitVariable (opPushConstant, index);
    next();
}

// Notes which market data beside prices a formula needs because it calls this function.
void FuncParser::noteNeededData (int functionId)
{
    struct Need { std::vector<int> functions; CFormula::UsageFlag flag; };
    static const Need needs[] {
        { getFunctionIds ("VOL AMOUNT BUYVOL SELLVOL"), CFormula::usesVolume },
        { getFunctionIds ("BUYVOL SELLVOL ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL"), CFormula::usesTicks },
        { getFunctionIds ("ADVANCE DECLINE"), CFormula::usesBreadth },
    };
    for (const auto& [functions, flag] : needs)
        if (std::ranges::find (functions, functionId) != functions.end())
            neededData |= flag;
}

// DATA2.CLOSE to DATA10.CLOSE: a field of another security's bars.
int FuncParser::compileOtherSecurity (int securityNumber)
{
    next();
    expect (Token::dot, syntaxError);
    const int field = token.kind == Token::name ? findField (token.word) : -1;
    if (field < 0 || field == capitalField)
        fail (syntaxError);
    next();

    const int securityIndex = securityNumber - 2;        // DATA2 is the first
    emit ({ opOtherSecurity, static_cast<uint32_t> (securityIndex | field << 8) });
    neededData |= CFormula::usesOtherSecurity;
    return typeSeries;
}

// "FORMULA.OUTPUT#PERIOD", "SECURITY$FIELD" or "LIBRARY@FUNCTION", with arguments behind the closing quote.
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

    const int argumentCount = compileReferenceArguments (reference.formula.get());
    const auto recordIndex = formula.references.size();
    if (recordIndex > 255 || argumentCount > 255)        // the instruction has a byte for each
        fail (tooManyVariables);
    formula.references.push_back (reference.record);
    emit ({ opReference, static_cast<uint32_t> (recordIndex) | reference.fieldOrPeriod << 8 | static_cast<uint32_t> (argumentCount) << 16
                             | reference.kind << 24 });
    return typeSeries;
}

// The name of a formula, security or library. "EXPLORER.NAME" is a selection formula, and "SYSTEM.NAME" a trading system.
void FuncParser::readReferencedName (Reference& reference)
{
    constexpr size_t longestName = 1000;
    auto& name = reference.record.name;
    name = scanner.readReferenceName();
    next();
    const auto keyword = findKeyword (toUpperAscii (name));
    const bool isTypeOfFormula = keyword == Keyword::explorer || keyword == Keyword::system;
    if (isTypeOfFormula && token.kind == Token::dot)
    {
        reference.kind = keyword == Keyword::explorer ? reference_kinds::selection : reference_kinds::trading;
        name = scanner.readReferenceName();
        next();
    }
    if (name.empty() || name.size() > longestName)
        fail (syntaxError);
}

// The part $FIELD of "SECURITY$FIELD".
void FuncParser::readQuoteField (Reference& reference)
{
    next();
    const int field = token.kind == Token::name ? findField (token.word) : -1;
    if (field < 0)
        fail (dataMissing);
    reference.fieldOrPeriod = static_cast<uint32_t> (field);
    reference.kind = reference_kinds::quoteField;
    next();
}

// The part @FUNCTION of "LIBRARY@FUNCTION", a function from outside the program.
void FuncParser::readExtension (Reference& reference)
{
    reference.record.output = scanner.readReferenceName();
    if (reference.record.output.empty())
        fail (functionNameMissing);
    reference.kind = reference_kinds::extension;
    next();
}

// The parts .OUTPUT and #PERIOD of "FORMULA.OUTPUT#PERIOD". Both may be missing.
void FuncParser::readFormulaOutput (Reference& reference)
{
    const auto isAtPeriod = [this] { return token.kind == Token::hash || token.kind == Token::doubleHash; };
    const bool hasOutput = token.kind == Token::dot;
    if (! hasOutput && ! isAtPeriod() && token.kind != Token::quote)
        fail (syntaxError);
    reference.formula = findReferenced (reference.record.name);
    reference.record.name = reference.formula->getName();
    if (hasOutput)
    {
        next();
        if (token.kind != Token::name)
            fail (syntaxError);
        reference.record.output = token.word;
        next();
    }
    if (isAtPeriod())
        readPeriod (reference);
}

// #PERIOD: the referenced formula runs over bars of this period. ##PERIOD: and gives each bar the value of the period before.
void FuncParser::readPeriod (Reference& reference)
{
    if (token.kind == Token::doubleHash)
        reference.kind |= reference_kinds::shifted;
    next();
    const int period = token.kind == Token::name ? findPeriodCode (token.word) : -1;
    if (period < 0)
        fail (unknownPeriod);
    reference.fieldOrPeriod = static_cast<uint32_t> (period);
    next();
}

// The formula with this name, in the user's spelling or in capitals.
std::shared_ptr<CFormula> FuncParser::findReferenced (const std::string& name)
{
    for (const auto& spelling : { name, toUpperAscii (name) })
    {
        if (spelling == formula.getName())
            fail (refersToItself);
        if (auto found = store != nullptr ? store->getFormula (spelling) : nullptr)
            return found;
    }
    fail (unknownReference);
}

// (argument, ...) behind a reference. A referenced formula needs a number for each parameter. Null: it's a security or a library.
int FuncParser::compileReferenceArguments (const CFormula* referenced)
{
    if (token.kind != Token::openParenthesis)
        return 0;
    next();
    int count = 0;
    while (token.kind != Token::closeParenthesis)
    {
        if (count > 0)
            expect (Token::comma, wrongArgumentCount);
        const int type = compileExpression();
        if (referenced != nullptr && type != typeNumber)
            fail (wrongType);
        ++count;
    }
    if (referenced != nullptr && count != static_cast<int> (referenced->params.size()))
        fail (wrongArgumentCount);
    next();
    return count;
}
