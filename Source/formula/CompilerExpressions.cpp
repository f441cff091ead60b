#include "formula/Compiler.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Nesting.h"
#include "formula/Signatures.h"
#include "formula/Text.h"

#include <algorithm>

using namespace formula_errors;

int FuncParser::joinNumbers (int left, int right)
{
    if (((left | right) & ~anyNumber) != 0)
        fail (wrongType);
    return left == typeNumber && right == typeNumber ? typeNumber : typeSeries;
}

int FuncParser::compileExpression()
{
    int type = compileAnd();
    while (token.kind == Token::logicalOr || isKeyword (Keyword::logicalOr))
    {
        next();
        type = joinNumbers (type, compileAnd());
        emit ({ opOr });
    }
    return type;
}

int FuncParser::compileAnd()
{
    int type = compileComparison();
    while (token.kind == Token::logicalAnd || isKeyword (Keyword::logicalAnd))
    {
        next();
        type = joinNumbers (type, compileComparison());
        emit ({ opAnd });
    }
    return type;
}

int FuncParser::compileComparison()
{
    const int type = compileSum();
    if (token.kind < Token::equal || token.kind > Token::lessEqual)
        return type;

    const int operation = token.kind;
    next();
    const int right = compileSum();
    emit ({ operation });
    return type == typeText && right == typeText ? typeNumber : joinNumbers (type, right);
}

int FuncParser::compileSum()
{
    if (token.kind == Token::add)
        next();
    int type = typeNumber;
    if (token.kind == Token::subtract && peekKind() != Token::number)            // the minus of a number belongs to the number
    {
        next();
        emit (Instruction::withConstant (opPushConstant, 0));
        type = joinNumbers (typeNumber, compileProduct());
        emit ({ opSubtract });
    }
    else
        type = compileProduct();

    while (token.kind == Token::add || token.kind == Token::subtract)
    {
        const int operation = token.kind;
        next();
        const int right = compileProduct();
        emit ({ operation });
        if (type != typeText || right != typeText)       // texts are joined, or cut out of one another
            type = joinNumbers (type, right);
    }
    return type;
}

int FuncParser::compileProduct()
{
    int type = compilePrimary();
    while (token.kind == Token::multiply || token.kind == Token::divide)
    {
        const int operation = token.kind;
        next();
        type = joinNumbers (type, compilePrimary());
        emit ({ operation });
    }
    return type;
}

int FuncParser::compilePrimary()
{
    const Nesting nesting (depth);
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
            emit ({ opPushText, static_cast<uint32_t> (getTextIndex (current.word)) });
            return typeText;

        case Token::open:
        {
            next();
            const int type = compileExpression();
            expect (Token::close, bracketMissing);
            return type;
        }

        case Token::name:  return compileName();
        case Token::quote: return compileReference();
        case Token::dot:   fail (peekKind() == Token::number ? badNumber : syntaxError);
        default:           fail (syntaxError);
    }
}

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
            emit (Instruction::withVariable (opLoadParameter, word.index, false, false));
            return typeNumber;

        case Word::variable:
            return compileVariable (getVariable (name));

        case Word::keyword:
            if (word.word == Keyword::otherSecurity)
                return compileOtherSecurity (std::stoi (name.substr (4)));       // the number of DATA2 to DATA10
            fail (syntaxError);

        case Word::attribute:
        default:
            fail (syntaxError);
    }
}

int FuncParser::compileVariable (int index)
{
    const CVariableTable variable = variables[static_cast<size_t> (index)];
    if (! variable.defined)
        fail (undefinedName);
    next();

    const bool subscript = token.kind == Token::openIndex;
    if (variable.isArray && ! subscript)
        fail (syntaxError);
    if (subscript && ! variable.isArray && variable.valueType != typeSeries)
        fail (notAnArray);
    if (subscript)
        compileIndex();
    emitVariable (opLoadVariable, index, subscript);
    return subscript && variable.valueType != typeText ? typeNumber : variable.valueType;
}

void FuncParser::compileIndex()
{
    expect (Token::openIndex, syntaxError);
    if (compileExpression() != typeNumber)
        fail (syntaxError);
    expect (Token::closeIndex, syntaxError);
}

int FuncParser::compileCall (int id)
{
    noteUsage (id);
    next();
    const auto expected = getArgumentTypes (id);
    std::vector<int> types;
    if (! expected.empty())
    {
        expect (Token::open, wrongArgumentCount);
        for (const auto mask : expected)
        {
            if (! types.empty())
                expect (Token::comma, wrongArgumentCount);
            if (mask == argumentVariable)
            {
                compileArgumentVariable (id);
                types.push_back (typeNumber);
                continue;
            }
            types.push_back (compileExpression());
            if ((types.back() & mask) == 0)
                fail (wrongType);
        }
        expect (Token::close, bracketMissing);
    }

    const int type = getResultType (id, types);
    if (type == typeMismatch)
        fail (wrongType);
    emit ({ id });
    return type;
}

// The function gets the variable itself, by its number.
void FuncParser::compileArgumentVariable (int functionId)
{
    if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
        fail (variableExpected);
    const int index = getVariable (token.word);
    const auto& variable = variables[static_cast<size_t> (index)];
    if (! variable.defined)
        fail (undefinedName);
    if (functionId != getFunctionId ("SETLBOUND") && ! variable.isArray && variable.valueType != typeSeries)
        fail (wrongType);
    variableOperands.push_back (static_cast<size_t> (emit ({ opPushConstant, static_cast<uint32_t> (index) })));
    next();
}

void FuncParser::noteUsage (int id)
{
    struct Use { std::vector<int> functions; CFormula::UsageFlag flag; };
    static const Use uses[] {
        { getFunctionIds ("VOL AMOUNT BUYVOL SELLVOL"), CFormula::usesVolume },
        { getFunctionIds ("BUYVOL SELLVOL ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL"), CFormula::usesTicks },
        { getFunctionIds ("ADVANCE DECLINE"), CFormula::usesBreadth },
    };
    for (const auto& [functions, flag] : uses)
        if (std::ranges::find (functions, id) != functions.end())
            usage |= flag;
}

int FuncParser::compileOtherSecurity (int number)
{
    next();
    expect (Token::dot, syntaxError);
    const int field = token.kind == Token::name ? findField (token.word) : -1;
    if (field < 0 || field == capitalField)
        fail (syntaxError);
    next();
    emit ({ opOtherSecurity, static_cast<uint32_t> ((number - 2) | field << 8) });
    usage |= CFormula::usesOtherSecurity;
    return typeSeries;
}

// "FORMULA.OUTPUT#PERIOD", "SECURITY$FIELD" or "LIBRARY@FUNCTION", with arguments behind the closing quote.
int FuncParser::compileReference()
{
    Reference reference { .record = { scanner.readReferenceName(), {} } };
    auto& name = reference.record.name;
    next();
    if (const auto keyword = findKeyword (toUpperAscii (name));
        token.kind == Token::dot && (keyword == Keyword::explorer || keyword == Keyword::system))
    {
        reference.kind = keyword == Keyword::explorer ? reference_kinds::selection : reference_kinds::trading;
        name = scanner.readReferenceName();
        next();
    }
    if (name.empty() || name.size() > 1000)
        fail (syntaxError);

    if (token.kind == Token::dollar)
        readQuoteField (reference);
    else if (token.kind == Token::at)
        readExtension (reference);
    else
        readFormulaOutput (reference);
    expect (Token::quote, quoteMissing);

    const int arguments = compileReferenceArguments (reference.formula.get());
    const auto index = formula.references.size();
    if (index > 255 || arguments > 255)
        fail (tooManyVariables);
    formula.references.push_back (reference.record);
    emit ({ opReference, static_cast<uint32_t> (index) | reference.code << 8 | static_cast<uint32_t> (arguments) << 16 | reference.kind << 24 });
    return typeSeries;
}

void FuncParser::readQuoteField (Reference& reference)
{
    next();
    const int field = token.kind == Token::name ? findField (token.word) : -1;
    if (field < 0)
        fail (dataMissing);
    reference.code = static_cast<uint32_t> (field);
    reference.kind = reference_kinds::quoteField;
    next();
}

void FuncParser::readExtension (Reference& reference)
{
    reference.record.output = scanner.readReferenceName();
    if (reference.record.output.empty())
        fail (functionNameMissing);
    reference.kind = reference_kinds::extension;
    next();
}

void FuncParser::readFormulaOutput (Reference& reference)
{
    if (token.kind != Token::dot && token.kind != Token::hash && token.kind != Token::doubleHash && token.kind != Token::quote)
        fail (syntaxError);
    reference.formula = findReferenced (reference.record.name);
    reference.record.name = reference.formula->getName();
    if (token.kind == Token::dot)
    {
        next();
        if (token.kind != Token::name)
            fail (syntaxError);
        reference.record.output = token.word;
        next();
    }
    if (token.kind == Token::hash || token.kind == Token::doubleHash)
    {
        if (token.kind == Token::doubleHash)
            reference.kind |= reference_kinds::shifted;
        next();
        const int period = token.kind == Token::name ? findPeriodCode (token.word) : -1;
        if (period < 0)
            fail (unknownPeriod);
        reference.code = static_cast<uint32_t> (period);
        next();
    }
}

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

int FuncParser::compileReferenceArguments (const CFormula* referenced)
{
    if (token.kind != Token::open)
        return 0;
    next();
    int count = 0;
    while (token.kind != Token::close)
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
