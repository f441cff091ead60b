#include "formula/Compiler.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Nesting.h"
#include "formula/Signatures.h"
#include "formula/Text.h"

#include <algorithm>

namespace {

int joinTypes (int left, int right)
{
    return left == typeNumber && right == typeNumber ? typeNumber : typeSeries;
}

}

int FuncParser::compileExpression()
{
    int type = compileAnd();
    while (token.kind == Token::logicalOr || isKeyword (Keyword::logicalOr))
    {
        next();
        const int right = compileAnd();
        if (((type | right) & ~anyNumber) != 0)
            fail (15);
        emit ({ opOr });
        type = joinTypes (type, right);
    }
    return type;
}

int FuncParser::compileAnd()
{
    int type = compileComparison();
    while (token.kind == Token::logicalAnd || isKeyword (Keyword::logicalAnd))
    {
        next();
        const int right = compileComparison();
        if (((type | right) & ~anyNumber) != 0)
            fail (15);
        emit ({ opAnd });
        type = joinTypes (type, right);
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
    if (type == typeText && right == typeText)
        return typeNumber;
    if (((type | right) & ~anyNumber) != 0)
        fail (15);
    return joinTypes (type, right);
}

int FuncParser::compileSum()
{
    int type = 0;
    if (token.kind == Token::add)
        next();
    if (token.kind == Token::subtract && peekKind() != Token::number)
    {
        next();
        emit (Instruction::withConstant (opPushConstant, 0));
        type = compileProduct();
        if ((type & ~anyNumber) != 0)
            fail (15);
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
        if (type == typeText && right == typeText)
            continue;
        if (((type | right) & ~anyNumber) != 0)
            fail (15);
        type = joinTypes (type, right);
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
        const int right = compilePrimary();
        if (((type | right) & ~anyNumber) != 0)
            fail (15);
        emit ({ operation });
        type = joinTypes (type, right);
    }
    return type;
}

int FuncParser::compilePrimary()
{
    const Nesting nesting (depth);
    if (nesting.isTooDeep())
        fail (3);

    const Token current = token;
    switch (current.kind)
    {
        case Token::subtract:
            if (peekKind() != Token::number)
                fail (3);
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
            expect (Token::close, 6);
            return type;
        }

        case Token::name:  return compileName();
        case Token::quote: return compileReference();
        case Token::dot:   fail (peekKind() == Token::number ? 16 : 3);
        default:           fail (3);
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
                return compileOtherSecurity (std::stoi (name.substr (4)));
            fail (3);

        case Word::attribute:
        default:
            fail (3);
    }
}

int FuncParser::compileVariable (int index)
{
    const CVariableTable variable = variables[static_cast<size_t> (index)];
    if (! variable.defined)
        fail (22);
    next();

    const bool subscript = token.kind == Token::openIndex;
    if (variable.isArray && ! subscript)
        fail (3);
    if (subscript && ! variable.isArray && variable.valueType != typeSeries)
        fail (49);
    if (subscript)
        compileIndex();
    emitVariable (opLoadVariable, index, subscript);
    return subscript && variable.valueType != typeText ? typeNumber : variable.valueType;
}

void FuncParser::compileIndex()
{
    expect (Token::openIndex, 3);
    if (compileExpression() != typeNumber)
        fail (3);
    expect (Token::closeIndex, 3);
}

int FuncParser::compileCall (int id)
{
    noteUsage (id);
    next();
    const auto expected = getArgumentTypes (id);
    std::vector<int> types;
    if (! expected.empty())
    {
        expect (Token::open, 17);
        for (const auto mask : expected)
        {
            if (! types.empty())
                expect (Token::comma, 17);
            if (mask == argumentVariable)
            {
                compileArgumentVariable (id);
                types.push_back (typeNumber);
                continue;
            }
            types.push_back (compileExpression());
            if ((types.back() & mask) == 0)
                fail (15);
        }
        expect (Token::close, 6);
    }

    const int type = getResultType (id, types);
    if (type == 0)
        fail (15);
    emit ({ id });
    return type;
}

// The function gets the variable itself, by its number.
void FuncParser::compileArgumentVariable (int functionId)
{
    if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
        fail (50);
    const int index = getVariable (token.word);
    const auto& variable = variables[static_cast<size_t> (index)];
    if (! variable.defined)
        fail (22);
    if (functionId != getFunctionId ("SETLBOUND") && ! variable.isArray && variable.valueType != typeSeries)
        fail (15);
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
    expect (Token::dot, 3);
    const int field = token.kind == Token::name ? findField (token.word) : -1;
    if (field < 0 || field > 5)
        fail (3);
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
        fail (3);

    if (token.kind == Token::dollar)
        readQuoteField (reference);
    else if (token.kind == Token::at)
        readExtension (reference);
    else
        readFormulaOutput (reference);
    expect (Token::quote, 8);

    const int arguments = compileReferenceArguments (reference.formula.get());
    const auto index = formula.references.size();
    if (index > 255 || arguments > 255)
        fail (45);
    formula.references.push_back (reference.record);
    emit ({ opReference, static_cast<uint32_t> (index) | reference.code << 8 | static_cast<uint32_t> (arguments) << 16 | reference.kind << 24 });
    return typeSeries;
}

void FuncParser::readQuoteField (Reference& reference)
{
    next();
    const int field = token.kind == Token::name ? findField (token.word) : -1;
    if (field < 0)
        fail (39);
    reference.code = static_cast<uint32_t> (field);
    reference.kind = reference_kinds::quoteField;
    next();
}

void FuncParser::readExtension (Reference& reference)
{
    reference.record.output = scanner.readReferenceName();
    if (reference.record.output.empty())
        fail (35);
    reference.kind = reference_kinds::extension;
    next();
}

void FuncParser::readFormulaOutput (Reference& reference)
{
    if (token.kind != Token::dot && token.kind != Token::hash && token.kind != Token::doubleHash && token.kind != Token::quote)
        fail (3);
    reference.formula = findReferenced (reference.record.name);
    reference.record.name = reference.formula->getName();
    if (token.kind == Token::dot)
    {
        next();
        if (token.kind != Token::name)
            fail (3);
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
            fail (27);
        reference.code = static_cast<uint32_t> (period);
        next();
    }
}

std::shared_ptr<CFormula> FuncParser::findReferenced (const std::string& name)
{
    for (const auto& spelling : { name, toUpperAscii (name) })
    {
        if (spelling == formula.getName())
            fail (51);
        if (auto found = store != nullptr ? store->getFormula (spelling) : nullptr)
            return found;
    }
    fail (29);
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
            expect (Token::comma, 17);
        const int type = compileExpression();
        if (referenced != nullptr && type != typeNumber)
            fail (15);
        ++count;
    }
    if (referenced != nullptr && count != static_cast<int> (referenced->params.size()))
        fail (17);
    next();
    return count;
}
