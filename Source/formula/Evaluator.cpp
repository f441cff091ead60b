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

// Formulas are small programs that compute with the prices of a security, such as a stock. This chooses the security,
// and fetches all that they may ask about it. Without a data source, there is nothing to fetch.
void Evaluator::setSecurity (const std::string& newCode, int newPeriod)
{
    code = newCode;
    period = newPeriod;
    security = dataSource != nullptr ? dataSource->getSecurityInfo (code) : SecurityRecord();

    // Each bar has the prices of one period, such as a day.
    setBars (dataSource != nullptr ? dataSource->getBarSeries (code, period) : Bars());

    // How the price compares with the company's earnings.
    extra = dataSource != nullptr ? dataSource->getExtraSeries (code) : ExtraSeries();
}

// A formula is a small program that computes with prices. This runs one, with these arguments for its first parameters.
// Returns 0 for success, or the code of the error that ended the run.
int Evaluator::runWith (const CFormula& formulaToRun, RunContext& contextToUse, std::span<const double> arguments)
{
    // A formula can run others. They share the context, which limits the time and memory that they take together.
    beginRun (formulaToRun, contextToUse);
    results.clear();
    resultCode = computeResults (arguments);

    // After an error, some results may be there already.
    if (resultCode != 0)
        results.clear();
    endRun();
    return resultCode;
}

// Runs a formula, a short program that computes the lines of a chart, for instance. Gives 0 for success, or the code of
// the error that ended the run.
int Evaluator::computeResults (std::span<const double> arguments)
{
    try
    {
        // If the formula's text has an error, there are no instructions.
        if (formula->instructions.empty())
            throw Failure { runFailed };

        // Some formulas are only meant for charts in which each bar stands for a day.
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
    catch (const std::exception&)
    {
        // Memory has run out.
        return runFailed;
    }
}

// Prepares the variables of a formula for a new run. The first ones are its parameters, which are numbers that the user
// can set. If another formula starts the run, it can pass its own numbers for them as `arguments`.
void Evaluator::resetVariables (std::span<const double> arguments)
{
    parameterCount = formula->params.size();

    // variableSlots has an entry for each variable that isn't a parameter.
    variables.assign (parameterCount + formula->variableSlots.size(), {});

    // The user's numbers are stored as floats, such as 0.100000001. getNumberAsTyped() gives back the exact 0.1.
    for (size_t i = 0; i < parameterCount; ++i)
        variables[i].value = i < arguments.size() ? arguments[i] : getNumberAsTyped (formula->params[i].getValue());

    // Only the parameters have a value yet.
    usedVariableCount = parameterCount;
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

// A formula is a small program that computes with prices. It was compiled into instructions, and this carries out one
// of them. Most take values from the top of a stack, and leave their result there.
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
            // Some opcodes only mark where a block or a loop begins or ends. Each other one is the id of a function.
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

// Applies an operator of a formula, such as +, to the two top values of the stack, and puts the result in their place.
void Evaluator::executeOperator (int opcode)
{
    Value right = popUncomputed();
    Value left = popUncomputed();

    // A series has a value for each bar of a chart. A long one is only prepared here, and computed when somebody needs
    // it, as several operators are faster together.
    if (auto laterResult = applyOperatorLazily (opcode, left, right))
        return push (std::move (*laterResult));

    // The result is computed now. For this, both sides must be computed, too.
    finishComputing (left);
    finishComputing (right);
    push (applyOperator (opcode, left, right));
}

// A formula is a small program that computes with prices. When it runs, its values are on a stack. This adds one, or
// ends the run if the stack is full.
void Evaluator::push (Value value)
{
    if (stack.size() >= maxStack)
        throw Failure { stackFull };

    // A run may take only so much memory. Texts count much towards this limit, as formulas copy them again and again.
    constexpr double bytesPerCharacter = 20;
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

// Formulas are small programs that users write, so one may contain an endless loop. This is called each time a loop
// begins again, and ends the run when its loops have taken too long.
void Evaluator::limitLoopTime()
{
    constexpr double longestSeconds = 0.6;

    // Only the time counts in which this thread really computes, and not that for which it waits.
    const double now = getThreadTime();

    // The first loop sets the deadline, which counts for all loops of the run.
    if (! context->loopDeadline)
        context->loopDeadline = now + longestSeconds;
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

// A formula is a small program that computes with prices. When it runs, its values are on a stack. This takes the top
// one. If that is a series of numbers that nobody has needed yet, they stay uncomputed.
Value Evaluator::popUncomputed()
{
    // The instructions of a damaged formula may ask for more values than there are.
    if (stack.empty())
        throw Failure { runFailed };
    Value value = std::move (stack.back());
    stack.pop_back();
    return value;
}

// Takes the number of an element from the stack. The first element has the number 1 in formulas, and the index 0 here.
int Evaluator::popIndex() { return roundCount (popNumber()) - 1; }

// Returns a variable of the running formula, a small program with which the user computes lines for a chart.
Evaluator::Variable& Evaluator::getVariable (int number)
{
    const auto index = static_cast<size_t> (number);

    // A damaged formula may ask for a variable that doesn't exist. This ends its run.
    if (index >= variables.size())
        throw Failure { runFailed };
    return variables[index];
}

// Returns the variable to which the running formula is about to give a value. As formulas may end early,
// `usedVariableCount` tells up to which variable there are values. The chart shows no others.
Evaluator::Variable& Evaluator::getVariableToSet (int number)
{
    const auto index = static_cast<size_t> (number);

    // A damaged formula may use more variables than it declares.
    if (index >= variables.size())
        variables.resize (index + 1);
    usedVariableCount = std::max (usedVariableCount, index + 1);
    return variables[index];
}

// Gives the index of an element as it is. If a formula asks for an element that its array doesn't have, its run ends.
size_t Evaluator::checkIndexInArray (const Variable& array, int index)
{
    const size_t length = array.holdsTexts() ? array.texts.size() : array.numbers.size();
    if (index < 0 || static_cast<size_t> (index) >= length)
        throw Failure { outOfRange };
    return static_cast<size_t> (index);
}

// Puts the value of a formula's variable on the stack. With a subscript, as in X[3], this is only one element of X,
// which is an array, or a series with a value for each bar of a chart.
void Evaluator::loadVariable (const Instruction& instruction)
{
    auto& variable = getVariable (instruction.index());

    // popIndex() takes the subscript from the stack. Arrays always have one.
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

// Carries out an assignment in a user's formula, such as X := CLOSE. The new value lies on a stack, where the
// formula's earlier steps have left it.
void Evaluator::storeVariable (const Instruction& instruction)
{
    auto& variable = getVariableToSet (instruction.index());

    // There are three cases: X[3] := 5 changes only one element of X. After X := DRAWTEXT (...), X stands for the text
    // that was just drawn. Anything else is an ordinary value.
    if (instruction.elementFlag())
        storeElement (variable);
    else if (hasJustDrawn())
        variable.drawing = popDrawing();
    else
        variable.setValue (popForVariable());
}

// Takes the new value of a formula's variable from the stack. It may be a series, with one value for each day of a
// chart, that hasn't been computed yet. This is done now, because the formula may read the variable many times.
Value Evaluator::popForVariable()
{
    Value value = popUncomputed();

    // Some series only repeat another one, shifted by some days. Reading them from there is just as fast.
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

// Carries out an assignment to one element in a formula, such as X[3] := 5. X is an array or a series, which has one
// number for each step in time of a chart. The new value lies on top of the stack, and the element's number below it.
void Evaluator::storeElement (Variable& variable)
{
    const Value value = pop();
    const int index = popIndex();
    if (! variable.isArray)
        return setElementOfSeries (variable.value, index, value.number);

    // If the array has no such element, the run ends here with an error.
    const size_t checkedIndex = checkIndexInArray (variable, index);
    variable.setElement (checkedIndex, value);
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

// Makes an array that a user's formula declares, such as A[10]. The length lies on the stack, where the formula's
// earlier steps have left it. An impossible length ends the formula.
void Evaluator::declareArray (const Instruction& instruction)
{
    const int length = roundCount (popNumber());
    if (length < 1 || length > maxArrayLength)
        throw Failure { runFailed };

    // In this instruction, the flag means that the elements are texts.
    auto& array = getVariableToSet (instruction.index());
    if (instruction.elementFlag())
        array.makeTexts (static_cast<size_t> (length));
    else
        array.makeNumbers (static_cast<size_t> (length));
    countTowardsMemoryLimit (static_cast<double> (array.countBytes()));
}

// Gives all elements of a new array their first value, such as the 0 in A[10] = 0. This value lies on the stack, where
// the earlier steps of the user's formula have left it.
void Evaluator::fillArray (const Instruction& instruction)
{
    const Value value = pop();
    auto& array = getVariable (instruction.index());

    // Only a damaged formula names a variable that isn't an array. This ends its run.
    if (! array.isArray)
        throw Failure { runFailed };

    // Each element gets its own copy of a text.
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
    // the reads must be over before the writes begin. weak_ptr::lock() guarantees this, as it reads the count of owners
    // with "acquire" order. Copying the shared_ptr would only raise the count, without any order.
    return std::weak_ptr (*unusedSeries).lock();
}

Evaluator::Series Evaluator::makeConstant (double number, int firstBar)
{
    auto series = makeSeries();
    std::fill_n (series->values.begin(), barCount, number);
    setFirstBarWithValue (*series, firstBar);
    return series;
}

// A series has one value for each bar of a chart, such as a day, and several variables of a formula may share it. This
// returns a series that the caller may change: a copy if others hold it, too, so that theirs stays as it is.
Evaluator::Series Evaluator::copyIfShared (const Series& series)
{
    if (! isShared (series))
        return series;
    auto copy = makeSeries();
    std::copy_n (series->values.begin(), barCount, copy->values.begin());
    copy->firstValid = series->firstValid;
    return copy;
}
