#include "formula/Evaluator.h"

#include "formula/FormulaErrors.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Text.h"

#include <algorithm>
#include <ctime>

using namespace formula_errors;

namespace {

constexpr size_t maxStack = 1023;
constexpr double textCost = 20;                       // bytes charged for each byte of a text: texts are copied all the time
constexpr double longestLoop = 0.6;                   // seconds

double getThreadTime()
{
    timespec time {};
    clock_gettime (CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double> (time.tv_sec) + static_cast<double> (time.tv_nsec) * 1e-9;
}

}

Evaluator::Evaluator (CFormulaRunner::Listener* listenerToUse, const CFormulaMgr* storeToUse)
    : listener (listenerToUse)
    , store (storeToUse != nullptr ? storeToUse : CFormulaMgr::getInstance())
{
}

void Evaluator::setBars (Bars newBars)
{
    bars = std::make_shared<const Bars> (std::move (newBars));
    barCount = static_cast<int> (bars->size());
    columns.clear();
}

void Evaluator::setSecurity (const std::string& newCode, int newPeriod)
{
    code = newCode;
    period = newPeriod;
    security = {};
    extra = {};
    setBars ({});
    if (listener == nullptr)
        return;
    security = listener->getSecurityInfo (code);
    setBars (listener->getBarSeries (code, period));
    extra = listener->getExtraSeries (code);
}

int Evaluator::run (const CFormula& formulaToRun, RunContext newContext)
{
    return runWith (formulaToRun, newContext, {});
}

// The first failure ends the run; there are no results then.
int Evaluator::runWith (const CFormula& formulaToRun, RunContext& contextToUse, std::span<const double> arguments)
{
    formula = &formulaToRun;
    context = &contextToUse;
    context->chain.push_back (formula);
    resultCode = 0;
    results.clear();
    try
    {
        if (formula->instructions.empty())
            throw Failure { runFailed };
        if ((formula->usageFlags & CFormula::dayOnly) != 0 && period != dayBars)
            throw Failure { dayBarsOnly };
        reset (arguments);
        findRepeatedCalls();
        execute();
        knownCalls.clear();                           // so that results needn't be copied
        collectResults();
    }
    catch (const Failure& failure)
    {
        resultCode = failure.code;
    }
    catch (const std::exception&)                     // no memory
    {
        resultCode = runFailed;
    }
    if (resultCode != 0)
        results.clear();
    stack.clear();
    knownCalls.clear();
    aligned.clear();
    context->chain.pop_back();
    context = nullptr;
    formula = nullptr;
    return resultCode;
}

void Evaluator::reset (std::span<const double> arguments)
{
    parameterCount = formula->params.size();
    variablesInUse = parameterCount;
    variables.resize (parameterCount + formula->variableSlots.size());
    for (auto& variable : variables)
    {
        variable.value = {};
        variable.isArray = false;
        variable.drawing = -1;
    }
    for (size_t i = 0; i < parameterCount; ++i)
        variables[i].value = i < arguments.size() ? arguments[i] : toWrittenNumber (formula->params[i].getValue());
    stack.clear();
    aligned.clear();
    drawings.clear();
    position = 0;
}

void Evaluator::execute()
{
    const auto& program = formula->instructions;
    while (position < program.size() && program[position].opcode != opExit)
    {
        if (--context->instructionsLeft < 0)
            throw Failure { runFailed };
        executeOne (program[position++]);
    }
}

void Evaluator::executeOne (const Instruction& instruction)
{
    switch (instruction.opcode)
    {
        case opAdd: case opSubtract: case opMultiply: case opDivide: case opEqual: case opNotEqual: case opGreater:
        case opGreaterEqual: case opLess: case opLessEqual: case opAnd: case opOr:
        {
            Value right = popPending(), left = popPending();
            if (auto later = postponeOperator (instruction.opcode, left, right))
                return push (std::move (*later));
            settle (left);
            settle (right);
            push (applyOperator (instruction.opcode, left, right));
            return;
        }
        case opPushConstant:                             // or the index of a variable, which stays as it is
            push (toWrittenNumber (instruction.constant()));
            return;
        case opPushPercent:
            push (toWrittenNumber (instruction.constant()));
            stack.back().type = typePercent;
            return;
        case opLoadParameter:
            push (getVariable (instruction.index(), false).value);
            return;
        case opPushText:
        {
            const auto index = static_cast<size_t> (instruction.index());
            push (index < formula->texts.size() ? formula->texts[index] : std::string());
            return;
        }
        case opLoadVariable:  return loadVariable (instruction);
        case opStoreVariable: return storeVariable (instruction);
        case opReference:     return loadReference (instruction);
        case opDeclareArray:  return declareArray (instruction);
        case opFillArray:     return fillArray (instruction);
        case opOtherSecurity: return push ({});

        case opJumpIfNot:
            if (! (popNumber() > 0))
                position = static_cast<size_t> (instruction.operand);
            return;
        case opJump:
            if (static_cast<size_t> (instruction.operand) < position)
                chargeLoop();
            position = static_cast<size_t> (instruction.operand);
            return;

        case opIncrement:
        case opDecrement:
            getVariable (instruction.index(), false).value.number += instruction.opcode == opIncrement ? 1 : -1;
            return;

        default:
            if ((instruction.opcode >= 784 && instruction.opcode <= 832) || instruction.opcode == 65281)    // marks of blocks and loops
                return;
            callFunction (instruction.opcode);
    }
}

void Evaluator::push (Value value)
{
    if (stack.size() >= maxStack)
        throw Failure { stackFull };
    chargeMemory (textCost * static_cast<double> (value.text.size()));
    stack.push_back (std::move (value));
}

void Evaluator::chargeMemory (double bytes)
{
    context->memoryLeft -= bytes;
    if (context->memoryLeft < 0)
        throw Failure { runFailed };
}

void Evaluator::chargeWork (double values)
{
    context->workLeft -= values;
    if (context->workLeft < 0)
        throw Failure { runFailed };
}

// What a turn costs differs by a million times: the clock decides. That of the thread, so that a busy machine changes nothing.
void Evaluator::chargeLoop()
{
    const double now = getThreadTime();
    if (context->loopEnd == 0)
        context->loopEnd = now + longestLoop;
    if (now > context->loopEnd)
        throw Failure { runFailed };
}

Value Evaluator::pop()
{
    auto value = popPending();
    settle (value);
    return value;
}

Value Evaluator::popPending()
{
    if (stack.empty())
        throw Failure { runFailed };
    Value value = std::move (stack.back());
    stack.pop_back();
    return value;
}

double Evaluator::popNumber()
{
    const Value value = pop();
    return value.isNumber() ? value.number : 0;
}

Evaluator::Variable& Evaluator::getVariable (int number, bool create)
{
    const auto index = static_cast<size_t> (number);
    if (index >= variables.size())
    {
        if (! create)
            throw Failure { runFailed };
        variables.resize (index + 1);
    }
    if (create)
        variablesInUse = std::max (variablesInUse, index + 1);
    return variables[index];
}

// Indices of the language count from 1.
int Evaluator::toIndex (double number)
{
    return number > 0.5 && number < 1e9 ? static_cast<int> (number + 0.5) - 1 : -1;
}

size_t Evaluator::checkElement (const Variable& array, int index)
{
    if (index < 0 || static_cast<size_t> (index) >= (array.value.isText() ? array.texts.size() : array.numbers.size()))
        throw Failure { outOfRange };
    return static_cast<size_t> (index);
}

void Evaluator::loadVariable (const Instruction& instruction)
{
    auto& variable = getVariable (instruction.index(), false);
    if (! instruction.indexFlag() && ! variable.isArray)
        return push (variable.value);

    settle (variable.value);
    const int index = toIndex (popNumber());
    if (variable.isArray)
    {
        const auto element = checkElement (variable, index);
        if (variable.value.isText())
            return push (variable.texts[element]);
        return push (variable.numbers[element]);
    }
    if (! variable.value.isSeries())
        return push (0.0);
    if (! variable.value.isValidSeries() || index < variable.value.series->firstValid || index >= variable.value.series->size)
        throw Failure { outOfRange };
    push (variable.value.series->values[static_cast<size_t> (index)]);
}

void Evaluator::storeVariable (const Instruction& instruction)
{
    auto& variable = getVariable (instruction.index(), true);
    if (instruction.elementFlag())
        return storeElement (variable);

    Value value = popPending();
    if (! isView (value))
        settle (value);
    const bool isDrawing = position >= 2 && getDrawCode (formula->instructions[position - 2].opcode) != 0;     // made just before this instruction
    if (isDrawing)
        variable.drawing = static_cast<int> (drawings.size()) - 1;
    else if (variable.isArray)
    {
        std::fill (variable.numbers.begin(), variable.numbers.end(), value.number);
        std::fill (variable.texts.begin(), variable.texts.end(), value.text);
    }
    else if (value.type != typePercent)
        variable.value = std::move (value);
}

void Evaluator::storeElement (Variable& variable)
{
    const Value value = pop();
    const int index = toIndex (popNumber());
    if (variable.isArray)
    {
        const auto element = checkElement (variable, index);
        if (variable.value.isText())
            variable.texts[element] = value.text;
        else
            variable.numbers[element] = value.number;
        return;
    }

    // Elements of a series are set in rising order: the first decides where it begins.
    settle (variable.value);
    if (! variable.value.isValidSeries())
    {
        variable.value = makeConstant (0);
        variable.value.series->firstValid = -1;
    }
    auto& series = variable.value.series;
    if (index < std::max (series->firstValid, 0) || index >= barCount)
        throw Failure { outOfRange };
    series = getWritable (series);
    series->values[static_cast<size_t> (index)] = value.number;
    if (series->firstValid < 0)
        series->firstValid = index;
}

void Evaluator::declareArray (const Instruction& instruction)
{
    const int length = toIndex (popNumber()) + 1;
    const bool holdsTexts = instruction.elementFlag();
    if (length < 1 || length > maxArrayLength)
        throw Failure { runFailed };
    chargeMemory (length * static_cast<double> (holdsTexts ? sizeof (std::string) : sizeof (double)));
    auto& variable = getVariable (instruction.index(), true);
    variable.isArray = true;
    variable.numbers.assign (holdsTexts ? 0 : static_cast<size_t> (length), 0.0);
    variable.texts.assign (holdsTexts ? static_cast<size_t> (length) : 0, std::string());
    variable.value = holdsTexts ? Value (std::string()) : Value (0.0);
}

void Evaluator::fillArray (const Instruction& instruction)
{
    const Value value = pop();
    auto& variable = getVariable (instruction.index(), true);
    if (! variable.isArray)
        throw Failure { runFailed };
    chargeMemory (static_cast<double> (value.text.size() * variable.texts.size()));
    std::fill (variable.numbers.begin(), variable.numbers.end(), value.number);
    std::fill (variable.texts.begin(), variable.texts.end(), value.text);
}

Evaluator::Series Evaluator::makeSeries()
{
    // The first that is free: it was used a moment ago and is still in the cache.
    for (const auto& free : pool)
        if (free.use_count() == 1)
        {
            // The last holder may have been another thread: lock() synchronises with it, use_count() doesn't.
            auto series = std::weak_ptr (free).lock();
            series->setSize (barCount, -1);
            return series;
        }
    chargeMemory (barCount * static_cast<double> (sizeof (double)));
    pool.push_back (std::make_shared<CDataArray>());
    pool.back()->setSize (barCount, -1);
    return pool.back();
}

Evaluator::Series Evaluator::makeConstant (double number)
{
    auto series = makeSeries();
    std::fill_n (series->values.begin(), barCount, number);
    series->firstValid = barCount > 0 ? 0 : -1;
    return series;
}

Evaluator::Series Evaluator::getWritable (const Series& series)
{
    if (! isShared (series))
        return series;
    auto copy = makeSeries();
    std::copy_n (series->values.begin(), barCount, copy->values.begin());
    copy->firstValid = series->firstValid;
    return copy;
}

void Evaluator::toSeries (Value& value)
{
    if (value.isNumber())
        value = makeConstant (value.number);
}
