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

// For how many seconds this thread has computed. The time for which it waits for a processor doesn't count.
double getThreadTime()
{
    timespec time {};
    clock_gettime (CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double> (time.tv_sec) + static_cast<double> (time.tv_nsec) * 1e-9;
}

// Whether an instruction only marks where a block, a loop or a declaration begins or ends.
bool hasNoEffect (int opcode)
{
    constexpr int firstMark = 784, lastMark = 832, markOfFormerPrograms = 65281;
    return (opcode >= firstMark && opcode <= lastMark) || opcode == markOfFormerPrograms;
}

// The number that an instruction contains, such as the 5 of MA (CLOSE, 5).
double getConstant (const Instruction& instruction) { return getNumberAsTyped (instruction.constant()); }

// Rounds a number that counts elements. Gives 0 if it's too small or too large for that.
int roundCount (double number) { return number > 0.5 && number < 1e9 ? static_cast<int> (number + 0.5) : 0; }

}

Evaluator::Evaluator (CFormulaRunner::Listener* sourceToUse, const CFormulaMgr* storeToUse)
    : dataSource (sourceToUse)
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
    security = dataSource != nullptr ? dataSource->getSecurityInfo (code) : SecurityRecord();
    setBars (dataSource != nullptr ? dataSource->getBarSeries (code, period) : Bars());
    extra = dataSource != nullptr ? dataSource->getExtraSeries (code) : ExtraSeries();
}

// Runs a formula, with these arguments for its first parameters. Gives 0 for success, or the code of the error that ended the run.
int Evaluator::runWith (const CFormula& formulaToRun, RunContext& contextToUse, std::span<const double> arguments)
{
    beginRun (formulaToRun, contextToUse);
    results.clear();
    resultCode = computeResults (arguments);
    if (resultCode != 0)
        results.clear();
    endRun();
    return resultCode;
}

// Carries out the formula's instructions, and collects what its outputs hold then. Gives 0 for success, or the code of the error that ended it.
int Evaluator::computeResults (std::span<const double> arguments)
{
    try
    {
        if (formula->instructions.empty())
            throw Failure { runFailed };
        if ((formula->usageFlags & CFormula::dayOnly) != 0 && period != dayBars)
            throw Failure { dayBarsOnly };
        resetVariables (arguments);
        findRepeatedCalls();
        execute();
        collectResults();
        return 0;
    }
    catch (const Failure& failure)
    {
        return failure.code;
    }
    catch (const std::exception&)                     // memory has run out
    {
        return runFailed;
    }
}

// Empties all variables. The first ones are the formula's parameters: they get the arguments, or else the numbers that the user has set.
void Evaluator::resetVariables (std::span<const double> arguments)
{
    parameterCount = formula->params.size();
    variables.assign (parameterCount + formula->variableSlots.size(), {});
    for (size_t i = 0; i < parameterCount; ++i)
        variables[i].value = i < arguments.size() ? arguments[i] : getNumberAsTyped (formula->params[i].getValue());
    usedVariableCount = parameterCount;                  // the other variables have no value yet
    drawings.clear();
}

// Runs a user's formula: carries out its instructions one after the other, up to the last one or an EXIT.
void Evaluator::execute()
{
    const auto& instructions = formula->instructions;
    nextPosition = 0;
    while (nextPosition < instructions.size() && instructions[nextPosition].opcode != opExit)
    {
        // A formula can contain an endless loop. So the run fails after too many instructions.
        --context->instructionsLeft;
        if (context->instructionsLeft < 0)
            throw Failure { runFailed };

        // Go on before the instruction is carried out, as a jump then sets nextPosition to another place.
        const auto& instruction = instructions[nextPosition++];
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
        case opPushConstant:  return push (getConstant (instruction));
        case opPushPercent:   return push (Value::makePercentage (getConstant (instruction)));
        case opPushText:      return push (getText (static_cast<size_t> (instruction.index())));
        case opLoadParameter: return push (getVariable (instruction.index()).value);
        case opLoadVariable:  return loadVariable (instruction);
        case opStoreVariable: return storeVariable (instruction);
        case opReference:     return loadReference (instruction);
        case opOtherSecurity: return loadOtherSecurity();
        case opDeclareArray:  return declareArray (instruction);
        case opFillArray:     return fillArray (instruction);
        case opIncrement:     ++getVariable (instruction.index()).value.number; return;
        case opDecrement:     --getVariable (instruction.index()).value.number; return;
        case opJump:          return jumpTo (instruction.operand);
        case opJumpIfNot:     return jumpIfFalse (instruction);
        default:
            if (! hasNoEffect (instruction.opcode))
                callFunction (instruction.opcode);
    }
}

// Goes on at another instruction. A jump back begins the next round of a loop.
void Evaluator::jumpTo (size_t position)
{
    if (position < nextPosition)
        limitLoopTime();
    nextPosition = position;
}

// Applies an operator such as + to the two top values of the stack, and puts the result there. Long series are computed later, when they are needed.
void Evaluator::executeOperator (int opcode)
{
    Value right = popUncomputed();
    Value left = popUncomputed();
    if (auto laterResult = applyOperatorLazily (opcode, left, right))
        return push (std::move (*laterResult));
    finishComputing (left);
    finishComputing (right);
    push (applyOperator (opcode, left, right));
}

// Puts a value on the stack. A text counts much towards the memory limit, as formulas copy it again and again.
void Evaluator::push (Value value)
{
    constexpr double bytesPerCharacter = 20;
    if (stack.size() >= maxStack)
        throw Failure { stackFull };
    countTowardsMemoryLimit (bytesPerCharacter * static_cast<double> (value.text.size()));
    stack.push_back (std::move (value));
}

// Ends the run if a formula has used up what it may, such as memory.
void Evaluator::useUp (double& allowance, double amount)
{
    allowance -= amount;
    if (allowance < 0)
        throw Failure { runFailed };
}

// Called each time a loop begins again. The run ends when its loops have taken more than 0.6 seconds of computing.
void Evaluator::limitLoopTime()
{
    constexpr double longestTime = 0.6;
    const double now = getThreadTime();
    if (! context->loopDeadline)
        context->loopDeadline = now + longestTime;
    if (now > *context->loopDeadline)
        throw Failure { runFailed };
}

// Takes the top value from the stack, and computes it if it's a lazy series.
Value Evaluator::pop()
{
    auto value = popUncomputed();
    finishComputing (value);
    return value;
}

// Takes the top value from the stack. A lazy series stays lazy.
Value Evaluator::popUncomputed()
{
    if (stack.empty())
        throw Failure { runFailed };
    Value value = std::move (stack.back());
    stack.pop_back();
    return value;
}

// Takes the number of an element from the stack. The first element has the number 1 in formulas, and the index 0 here.
int Evaluator::popIndex() { return roundCount (popNumber()) - 1; }

// The variable with this number. A damaged formula may ask for a variable that doesn't exist: then the run ends.
Evaluator::Variable& Evaluator::getVariable (int number)
{
    const auto index = static_cast<size_t> (number);
    if (index >= variables.size())
        throw Failure { runFailed };
    return variables[index];
}

// The variable with this number, which gets a value now. The variables up to the last one with a value count as used.
Evaluator::Variable& Evaluator::getVariableToSet (int number)
{
    const auto index = static_cast<size_t> (number);
    if (index >= variables.size())
        variables.resize (index + 1);
    usedVariableCount = std::max (usedVariableCount, index + 1);
    return variables[index];
}

// Gives the index as it is, but ends the run if the array has no such element.
size_t Evaluator::checkIndexInArray (const Variable& array, int index)
{
    const size_t length = array.holdsTexts() ? array.texts.size() : array.numbers.size();
    if (index < 0 || static_cast<size_t> (index) >= length)
        throw Failure { outOfRange };
    return static_cast<size_t> (index);
}

// Puts the value of a variable on the stack. Of an array, and of a series with a subscript such as PRICE[3], it's only one element.
void Evaluator::loadVariable (const Instruction& instruction)
{
    auto& variable = getVariable (instruction.index());
    if (variable.isArray)
        push (getElementOfArray (variable, popIndex()));
    else if (instruction.hasSubscript())
        push (getElementOfSeries (variable.value, popIndex()));
    else
        push (variable.value);
}

// Gives the value of a series for one bar, or 0 if the variable holds no series.
double Evaluator::getElementOfSeries (Value& value, int bar)
{
    finishComputing (value);
    if (! value.isSeries())
        return 0;
    checkBarInSeries (value, bar);
    return value.series->values[static_cast<size_t> (bar)];
}

// Ends the run if a series has no value for a bar.
void Evaluator::checkBarInSeries (const Value& value, int bar)
{
    if (! value.isValidSeries() || bar < value.series->firstValid || bar >= value.series->size)
        throw Failure { outOfRange };
}

// Gives a variable the value on top of the stack, or the drawing that was just made.
void Evaluator::storeVariable (const Instruction& instruction)
{
    auto& variable = getVariableToSet (instruction.index());
    if (instruction.elementFlag())
        storeElement (variable);
    else if (hasJustDrawn())
        variable.drawing = popDrawing();
    else
        variable.setValue (popForVariable());
}

// Takes the new value of a variable from the stack. A value that would be slow to read is computed now.
Value Evaluator::popForVariable()
{
    Value value = popUncomputed();
    if (! isFastToRead (value))
        finishComputing (value);
    return value;
}

// Whether the instruction before the current one has called a drawing function.
bool Evaluator::hasJustDrawn() const
{
    const size_t currentPosition = nextPosition - 1;
    return currentPosition > 0 && getDrawCode (formula->instructions[currentPosition - 1].opcode) != 0;
}

// Sets an element of an array, or the value of a series for one bar. The new value lies on top of the stack, and the element's number below it.
void Evaluator::storeElement (Variable& variable)
{
    const Value value = pop();
    const int index = popIndex();
    if (! variable.isArray)
        return setElementOfSeries (variable.value, index, value.number);
    variable.setElement (checkIndexInArray (variable, index), value);
}

// Sets one number of a series in a formula. A series has a number for each bar, which is one step in time of a chart,
// such as a day. The first bars may have none.
void Evaluator::setElementOfSeries (Value& value, int bar, double number)
{
    // The series may have been left to be computed when it's needed, which is now.
    finishComputing (value);

    // A variable without a series gets one, with zeros from this bar on.
    if (! value.isValidSeries())
        value = makeConstant (0, bar);

    // If the series has no number for this bar, the run ends here with an error.
    checkBarInSeries (value, bar);

    // Others that hold the same series must not see the change.
    value.series = copyIfShared (value.series);
    value.series->values[static_cast<size_t> (bar)] = number;
}

// Makes an array of numbers or texts. Its length lies on the stack.
void Evaluator::declareArray (const Instruction& instruction)
{
    const int length = roundCount (popNumber());
    if (length < 1 || length > maxArrayLength)
        throw Failure { runFailed };
    auto& array = getVariableToSet (instruction.index());
    if (instruction.elementFlag())
        array.makeTexts (static_cast<size_t> (length));
    else
        array.makeNumbers (static_cast<size_t> (length));
    countTowardsMemoryLimit (static_cast<double> (array.countBytes()));
}

// Gives all elements of a new array the value on top of the stack.
void Evaluator::fillArray (const Instruction& instruction)
{
    const Value value = pop();
    auto& array = getVariable (instruction.index());
    if (! array.isArray)
        throw Failure { runFailed };
    if (array.holdsTexts())
        countTowardsMemoryLimit (static_cast<double> (value.text.size() * array.texts.size()));
    array.setAllElements (value);
}

// Gives a series with room for all bars, but without values yet.
Evaluator::Series Evaluator::makeSeries()
{
    auto series = findUnusedSeries();
    if (series == nullptr)
    {
        countTowardsMemoryLimit (barCount * static_cast<double> (sizeof (double)));
        series = seriesPool.emplace_back (std::make_shared<CDataArray>());
    }
    series->setSize (barCount, noValidBar);
    return series;
}

// Finds a series, a list of numbers for a chart, that nobody needs any more, so that its memory can be used again.
// seriesPool holds all series that were made. Gives null if all of them are still in use.
Evaluator::Series Evaluator::findUnusedSeries() const
{
    const auto unusedSeries = std::ranges::find_if (seriesPool, isOnlyInPool);
    if (unusedSeries == seriesPool.end())
        return nullptr;

    // Another thread may have read the series until a moment ago, and the caller will write to it. For the processor,
    // the reads must be over before the writes begin. weak_ptr::lock() ensures this, as it reads the count of owners
    // with "acquire" order. The C++ standard doesn't demand such an order for copying a shared_ptr.
    return std::weak_ptr (*unusedSeries).lock();
}

Evaluator::Series Evaluator::makeConstant (double number, int firstBar)
{
    auto series = makeSeries();
    std::fill_n (series->values.begin(), barCount, number);
    setFirstBarWithValue (*series, firstBar);
    return series;
}

// The series for whoever wants to change it: a copy, if others hold the series, too.
Evaluator::Series Evaluator::copyIfShared (const Series& series)
{
    if (! isShared (series))
        return series;
    auto copy = makeSeries();
    std::copy_n (series->values.begin(), barCount, copy->values.begin());
    copy->firstValid = series->firstValid;
    return copy;
}
