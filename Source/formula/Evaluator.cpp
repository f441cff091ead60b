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

// Seconds for which this thread has computed. While it waits for the processor, they stand still.
double getThreadTime()
{
    timespec time {};
    clock_gettime (CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double> (time.tv_sec) + static_cast<double> (time.tv_nsec) * 1e-9;
}

// Programs mark where blocks, loops and declarations begin and end. Marks do nothing when the program runs.
bool isMark (int opcode)
{
    constexpr int firstMark = 784, lastMark = 832, markOfFormerPrograms = 65281;
    return (opcode >= firstMark && opcode <= lastMark) || opcode == markOfFormerPrograms;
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
    barFields.clear();
}

// Fetches the bars of a security and all else that formulas may ask about it.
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

// Runs a formula over the bars that were set, with these arguments for its first parameters. The first failure ends the run, without results.
int Evaluator::runWith (const CFormula& formulaToRun, RunContext& contextToUse, std::span<const double> arguments)
{
    formula = &formulaToRun;
    context = &contextToUse;
    context->runningFormulas.push_back (formula);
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
        knownCalls.clear();                           // else series that it still holds would have to be copied for the results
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
    context->runningFormulas.pop_back();
    context = nullptr;
    formula = nullptr;
    return resultCode;
}

// Before a run: parameters get their values, all other variables have none.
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
        variables[i].value = i < arguments.size() ? arguments[i] : recoverTypedNumber (formula->params[i].getValue());
    stack.clear();
    aligned.clear();
    drawings.clear();
    nextPosition = 0;
}

void Evaluator::execute()
{
    const auto& program = formula->instructions;
    while (nextPosition < program.size() && program[nextPosition].opcode != opExit)
    {
        --context->instructionsLeft;
        if (context->instructionsLeft < 0)
            throw Failure { runFailed };
        const auto& instruction = program[nextPosition];
        ++nextPosition;                               // a jump changes this again
        executeOne (instruction);
    }
}

// Carries out one instruction. It takes values from the stack, and leaves its result there.
void Evaluator::executeOne (const Instruction& instruction)
{
    switch (instruction.opcode)
    {
        case opAdd: case opSubtract: case opMultiply: case opDivide: case opEqual: case opNotEqual: case opGreater:
        case opGreaterEqual: case opLess: case opLessEqual: case opAnd: case opOr:
            return executeOperator (instruction.opcode);

        case opPushConstant:
            push (recoverTypedNumber (instruction.constant()));
            return;
        case opPushPercent:
            push (recoverTypedNumber (instruction.constant()));
            stack.back().type = typePercent;
            return;
        case opLoadParameter:
            push (getVariable (instruction.index()).value);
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
        case opOtherSecurity: return push ({});          // DATA2.CLOSE has no value here

        case opJumpIfNot:
            if (! (popNumber() > 0))
                nextPosition = static_cast<size_t> (instruction.operand);
            return;
        case opJump:
            if (static_cast<size_t> (instruction.operand) < nextPosition)            // back to the beginning of a loop
                limitLoopTime();
            nextPosition = static_cast<size_t> (instruction.operand);
            return;

        case opIncrement:
        case opDecrement:
            getVariable (instruction.index()).value.number += instruction.opcode == opIncrement ? 1 : -1;
            return;

        default:
            if (! isMark (instruction.opcode))
                callFunction (instruction.opcode);       // functions have numbers of their own
    }
}

// Takes both sides of an operator from the stack and puts the result there. On long series it's put off: several are faster together.
void Evaluator::executeOperator (int opcode)
{
    Value right = popEvenIfPending(), left = popEvenIfPending();
    if (auto pendingResult = postponeOperator (opcode, left, right))
        return push (std::move (*pendingResult));
    computeIfPending (left);
    computeIfPending (right);
    push (applyOperator (opcode, left, right));
}

void Evaluator::push (Value value)
{
    if (stack.size() >= maxStack)
        throw Failure { stackFull };
    countTowardsMemoryLimit (textCost * static_cast<double> (value.text.size()));
    stack.push_back (std::move (value));
}

// The run ends when it has taken more memory than formulas may.
void Evaluator::countTowardsMemoryLimit (double bytes)
{
    context->memoryLeft -= bytes;
    if (context->memoryLeft < 0)
        throw Failure { runFailed };
}

// The run ends when it has computed more values than formulas may.
void Evaluator::countTowardsWorkLimit (double values)
{
    context->workLeft -= values;
    if (context->workLeft < 0)
        throw Failure { runFailed };
}

// Ends a run whose loops take too long. The clock decides, not the number of turns: one may take a million times longer than another.
void Evaluator::limitLoopTime()
{
    const double now = getThreadTime();
    if (! context->loopDeadline)
        context->loopDeadline = now + longestLoop;
    if (now > *context->loopDeadline)
        throw Failure { runFailed };
}

Value Evaluator::pop()
{
    auto value = popEvenIfPending();
    computeIfPending (value);
    return value;
}

// Takes the newest value from the stack. It may be a series whose computing was put off.
Value Evaluator::popEvenIfPending()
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

Evaluator::Variable& Evaluator::getVariable (int number)
{
    const auto index = static_cast<size_t> (number);
    if (index >= variables.size())                    // the program is damaged
        throw Failure { runFailed };
    return variables[index];
}

// The variable gets a value: from now on it's in use, and may be a result.
Evaluator::Variable& Evaluator::getVariableToSet (int number)
{
    const auto index = static_cast<size_t> (number);
    if (index >= variables.size())
        variables.resize (index + 1);
    variablesInUse = std::max (variablesInUse, index + 1);
    return variables[index];
}

// The first element has the number 1 in the language, and the index 0 here. -1: no element can have this number.
int Evaluator::toIndex (double number)
{
    return number > 0.5 && number < 1e9 ? static_cast<int> (number + 0.5) - 1 : -1;
}

size_t Evaluator::checkIndexInArray (const Variable& array, int index)
{
    const size_t length = array.holdsTexts() ? array.texts.size() : array.numbers.size();
    if (index < 0 || static_cast<size_t> (index) >= length)
        throw Failure { outOfRange };
    return static_cast<size_t> (index);
}

// Puts a variable on the stack, or only the element whose number lies there.
void Evaluator::loadVariable (const Instruction& instruction)
{
    auto& variable = getVariable (instruction.index());
    if (! instruction.hasSubscript() && ! variable.isArray)
        return push (variable.value);

    computeIfPending (variable.value);
    const int index = toIndex (popNumber());
    if (variable.isArray)
    {
        const size_t element = checkIndexInArray (variable, index);
        return variable.holdsTexts() ? push (variable.texts[element]) : push (variable.numbers[element]);
    }
    if (! variable.value.isSeries())
        return push (0.0);
    if (! variable.value.isValidSeries() || index < variable.value.series->firstValid || index >= variable.value.series->size)
        throw Failure { outOfRange };
    push (variable.value.series->values[static_cast<size_t> (index)]);
}

// Gives a variable the value on top of the stack.
void Evaluator::storeVariable (const Instruction& instruction)
{
    auto& variable = getVariableToSet (instruction.index());
    if (instruction.elementFlag())
        return storeElement (variable);

    // The variable may be read many times, so its value is computed now. Only a shifted series, as REF (CLOSE, 1), is read just as fast.
    Value value = popEvenIfPending();
    if (! isShiftedSeries (value))
        computeIfPending (value);

    const size_t storePosition = nextPosition - 1;
    const bool isDrawing = storePosition > 0 && getDrawCode (formula->instructions[storePosition - 1].opcode) != 0;      // called just before
    if (isDrawing)
        variable.drawing = static_cast<int> (drawings.size()) - 1;
    else if (variable.isArray)
    {
        std::fill (variable.numbers.begin(), variable.numbers.end(), value.number);
        std::fill (variable.texts.begin(), variable.texts.end(), value.text);
    }
    else if (value.type != typePercent)               // a percentage can't be kept
        variable.value = std::move (value);
}

// Gives one element of a variable the value on top of the stack. Below that lies the number of the element.
void Evaluator::storeElement (Variable& variable)
{
    const Value value = pop();
    const int index = toIndex (popNumber());
    if (variable.isArray)
    {
        const size_t element = checkIndexInArray (variable, index);
        if (variable.holdsTexts())
            variable.texts[element] = value.text;
        else
            variable.numbers[element] = value.number;
        return;
    }

    // Elements of a series are set in rising order: the first decides where it begins.
    computeIfPending (variable.value);
    if (! variable.value.isValidSeries())
    {
        variable.value = makeConstant (0);
        variable.value.series->firstValid = -1;
    }
    auto& series = variable.value.series;
    const bool isBeforeBeginning = index < std::max (series->firstValid, 0);
    if (isBeforeBeginning || index >= barCount)
        throw Failure { outOfRange };
    series = getWritable (series);
    series->values[static_cast<size_t> (index)] = value.number;
    if (series->firstValid < 0)
        series->firstValid = index;
}

// Makes an array of the length on top of the stack.
void Evaluator::declareArray (const Instruction& instruction)
{
    const int length = toIndex (popNumber()) + 1;
    if (length < 1 || length > maxArrayLength)
        throw Failure { runFailed };

    const bool holdsTexts = instruction.elementFlag();
    countTowardsMemoryLimit (length * static_cast<double> (holdsTexts ? sizeof (std::string) : sizeof (double)));
    auto& variable = getVariableToSet (instruction.index());
    variable.isArray = true;
    variable.numbers.assign (holdsTexts ? 0 : static_cast<size_t> (length), 0.0);
    variable.texts.assign (holdsTexts ? static_cast<size_t> (length) : 0, std::string());
    variable.value = holdsTexts ? Value (std::string()) : Value (0.0);       // only tells what the elements are
}

// Gives all elements of a new array the value on top of the stack.
void Evaluator::fillArray (const Instruction& instruction)
{
    const Value value = pop();
    auto& variable = getVariableToSet (instruction.index());
    if (! variable.isArray)
        throw Failure { runFailed };
    countTowardsMemoryLimit (static_cast<double> (value.text.size() * variable.texts.size()));
    std::fill (variable.numbers.begin(), variable.numbers.end(), value.number);      // empty for an array of texts, as texts for one of numbers
    std::fill (variable.texts.begin(), variable.texts.end(), value.text);
}

// A series with room for a value of each bar. The first that nobody uses any more is taken again: it's still in the processor's cache.
Evaluator::Series Evaluator::makeSeries()
{
    for (const auto& pooled : seriesPool)
        if (pooled.use_count() == 1)                     // only the pool holds it
        {
            // Another thread may have read it until now. Unlike a copied pointer, lock() makes sure that this is over before we write.
            auto series = std::weak_ptr (pooled).lock();
            series->setSize (barCount, -1);
            return series;
        }
    countTowardsMemoryLimit (barCount * static_cast<double> (sizeof (double)));
    seriesPool.push_back (std::make_shared<CDataArray>());
    seriesPool.back()->setSize (barCount, -1);
    return seriesPool.back();
}

Evaluator::Series Evaluator::makeConstant (double number)
{
    auto series = makeSeries();
    std::fill_n (series->values.begin(), barCount, number);
    series->firstValid = barCount > 0 ? 0 : -1;
    return series;
}

// For whoever wants to change a series: itself if nobody else holds it, else a copy.
Evaluator::Series Evaluator::getWritable (const Series& series)
{
    if (! isShared (series))
        return series;
    auto copy = makeSeries();
    std::copy_n (series->values.begin(), barCount, copy->values.begin());
    copy->firstValid = series->firstValid;
    return copy;
}

void Evaluator::convertToSeries (Value& value)
{
    if (value.isNumber())
        value = makeConstant (value.number);
}
