// The stack machine that runs a compiled formula. Series are computed whole, never bar by bar.
#pragma once

#include "constants/Labels.h"
#include "formula/FormulaRunner.h"
#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <map>
#include <span>
#include <unordered_map>

// What a run and the runs of the formulas it refers to share. The limits keep user formulas from holding up the program.
struct RunContext
{
    std::vector<const CFormula*> runningFormulas;     // outermost first
    int instructionsLeft = 2000000;
    double workLeft = 1e9;                            // values that may still be computed
    double memoryLeft = 2e9;                          // bytes that series, texts and arrays may still take
    std::optional<double> loopDeadline {};            // when loops must have ended, in seconds of this thread. Set by the first loop
    std::map<std::pair<std::string, int>, std::shared_ptr<const std::vector<v1::HisQuote>>> bars;      // by code and period
};

struct FormulaFunction;
struct Calculation;                                   // see EvaluatorBlocks.cpp
enum class DrawingPart : char;                        // see EvaluatorDrawings.cpp

// A number, a text or a series. Series are shared until somebody writes to them.
struct Value
{
    using Series = std::shared_ptr<CDataArray>;

    Value() = default;                                // an invalid series
    Value (double numberToUse) : type (typeNumber), number (numberToUse) {}
    Value (Series seriesToUse) : series (std::move (seriesToUse)) {}
    Value (std::string textToUse) : type (typeText), text (std::move (textToUse)) {}
    static Value makePercentage (double number) { Value value (number); value.type = typePercent; return value; }
    static Value makeInvalidSeries() { return {}; }

    bool isNumber() const { return type == typeNumber; }
    bool isText() const { return type == typeText; }
    bool isSeries() const { return type == typeSeries; }
    bool isValidSeries() const { return isSeries() && series != nullptr && series->firstValid >= 0; }
    bool isInvalidSeries() const { return isSeries() && ! isValidSeries(); }
    double getLastNumber() const { return isSeries() && series != nullptr ? series->getLast() : number; }

    int type = typeSeries;
    double number = 0;
    Series series;
    std::string text;
    std::shared_ptr<const Calculation> calculation;   // of a series that nobody has needed yet. On the stack only, but variables have shifted series
};

class Evaluator
{
public:
    Evaluator (CFormulaRunner::Listener* dataSource, const CFormulaMgr* store);

    using Bars = std::vector<v1::HisQuote>;
    void setSecurity (const std::string& code, int period), setBars (Bars newBars);
    int run (const CFormula& formulaToRun, RunContext newContext = {}) { return runWith (formulaToRun, newContext, {}); }

    int getResultCode() const { return resultCode; }
    int getBarCount() const { return barCount; }
    const CResults& getResults() const { return results; }

private:
    using Series = Value::Series;
    using Arguments = std::span<Value>;
    using Function = Value (Evaluator::*) (int id, Arguments arguments);

    struct Variable
    {
        Value value;
        bool isArray = false;
        std::vector<double> numbers;                  // of an array
        std::vector<std::string> texts;
        int drawing = -1;                             // number of the drawing it holds

        bool holdsTexts() const { return value.isText(); }           // of an array: its value tells the type of the elements
        bool holdsDrawing() const { return drawing >= 0; }
        void makeTexts (size_t count) { isArray = true; value = std::string(); texts.assign (count, {}); numbers.clear(); }
        void makeNumbers (size_t count) { isArray = true; value = 0.0; numbers.assign (count, 0); texts.clear(); }
        Value getElement (size_t index) const { return holdsTexts() ? Value (texts[index]) : Value (numbers[index]); }
        void setElement (size_t index, const Value& element) { if (holdsTexts()) texts[index] = element.text; else numbers[index] = element.number; }
        void setAllElements (const Value& newValue) { std::ranges::fill (texts, newValue.text); std::ranges::fill (numbers, newValue.number); }
        size_t countBytes() const { return texts.size() * sizeof (std::string) + numbers.size() * sizeof (double); }
        static bool canHold (const Value& newValue) { return newValue.type != typePercent; }
        void setValue (Value newValue) { if (isArray) setAllElements (newValue); else if (canHold (newValue)) value = std::move (newValue); }
    };
    struct Failure { int code; };                     // ends the run, caught in run

    // Running
    int runWith (const CFormula& formula, RunContext& context, std::span<const double> arguments);
    void beginRun (const CFormula& next, RunContext& shared) { formula = &next; context = &shared; context->runningFormulas.push_back (formula); }
    void endRun() { clearTemporaryValues(); context->runningFormulas.pop_back(); context = nullptr; formula = nullptr; }
    int computeResults (std::span<const double> arguments);
    void resetVariables (std::span<const double> arguments);
    void clearTemporaryValues() { stack.clear(); knownCalls.clear(); aligned.clear(); }  // else results copy the series that these share
    void execute(), executeOperator (int opcode), callFunction (int id), jumpTo (size_t position), limitLoopTime();
    using Execute = void (const Instruction& instruction);
    Execute executeOne, loadVariable, storeVariable, declareArray, fillArray, loadReference;
    void loadOtherSecurity() { push (Value::makeInvalidSeries()); }  // DATA2.CLOSE never has a value
    void jumpIfFalse (const Instruction& instruction) { if (! popCondition()) nextPosition = instruction.operand; }
    void push (Value value);
    std::string getText (size_t index) const { return index < formula->texts.size() ? formula->texts[index] : std::string(); }
    Value pop(), popUncomputed(), popForVariable();
    int popDrawing() { popUncomputed(); return static_cast<int> (drawings.size()) - 1; }           // number of the one that was just made
    bool popCondition() { return popNumber() > 0; }
    int popIndex();
    double popNumber() { const Value value = pop(); return value.isNumber() ? value.number : 0; }
    Variable &getVariable (int number), &getVariableToSet (int number);
    Variable& getArgumentVariable (const Value& argument);           // of a function that takes the variable itself
    static Value getElementOfArray (const Variable& array, int index) { return array.getElement (checkIndexInArray (array, index)); }
    double getElementOfSeries (Value& value, int bar);
    static void checkBarInSeries (const Value& value, int bar);
    bool hasJustDrawn() const;
    void storeElement (Variable& variable), setElementOfSeries (Value& value, int bar, double number);
    static size_t checkIndexInArray (const Variable& array, int index);

    // Series
    static constexpr int noValidBar = -1;             // the first bar of a series without values
    Series makeSeries();                              // not valid yet
    Series findUnusedSeries() const, makeConstant (double number, int firstBar = 0);
    void setFirstBarWithValue (CDataArray& series, int bar) const { series.setSize (barCount, bar); }      // no such bar: no values
    Series copyIfShared (const Series& series);
    bool isShared (const Series& series) const { return series.use_count() > 2; }         // the pool holds each series, too
    static bool isOnlyInPool (const Series& series) { return series.use_count() == 1; }
    void convertToSeries (Value& value) { if (value.isNumber()) value = makeConstant (value.number); }
    std::span<double> getValuesOfBars (const Series& series) const { return { series->values.data(), static_cast<size_t> (barCount) }; }

    // Operators
    Value applyOperator (int operation, Value& left, Value& right), applyToSeries (int operation, Value& left, Value& right);
    Series reuseOrMakeSeries (const Value& left, const Value& right);
    Value combineTexts (int operation, const Value& left, const Value& right) const, applyOrToSeries (Value& left, Value& right);
    void setStartAndAddZeros (Series& series, int newStart), makeOwnSeries (Value& value);

    // Several operators are computed together, when somebody needs the values
    bool hasManyBars() const;
    static bool isFastToRead (const Value& value);
    std::optional<Value> computeLater (Calculation calculation);
    std::optional<Value> applyOperatorLazily (int opcode, const Value& left, const Value& right);
    std::optional<Value> prepareIf (Arguments arguments), prepareRef (Arguments arguments);
    void finishComputing (Value& value), computeInBlocks (const Calculation& calculation, double* output);
    Series computeNow (const Calculation& calculation);

    // Calls that stand in the formula more than once are computed once
    struct KnownCall { int id; std::vector<Value> arguments; Value result; };
    void findRepeatedCalls(), rememberCall (KnownCall call);
    bool wasFormulaSearched() const { return searchedFormula == formula && repeatedCalls.size() == formula->instructions.size(); }
    bool formulaRepeatsThisCall() const { return repeatedCalls[nextPosition - 1]; }
    static bool canReuseResult (int function) { return findImplementation (function) == &Evaluator::computeOrReuseResult; }

    // Functions
    static const std::unordered_map<int, Function> implementations;
    static Function findImplementation (int id);
    using Implementation = Value (int id, Arguments arguments);
    Implementation computeOrReuseResult, computeForAllBars, draw, callBarData, callNothing, callZero, callEmptyText, callConstant, callBarNumber,
        callBarStatus, callIsLastBar, callPriceEarnings, callIndex, callWithOneValue, callWithTwoValues, callBound, callRandom, callSystemValue,
        callCostOrWinner, callValueWhen, callSetLowerBound, callIf, chooseForEachBar, callBetween, callColour, callTurning, findTurnsOfChosenPrices,
        callParabolic, callSort, callSortPosition, callOption, computeOptionForAllBars, callOtherIndicator, callSecurityText, callCompareTexts,
        callChangeText, callPartOfText, callTextLength, callNumberToText, callTextToNumber, callFindText, callFormulaNote;
    Value getResultOfCall (const FormulaFunction& function, Arguments arguments);
    std::optional<Value> callLazily (const FormulaFunction& function, Arguments arguments);
    static KernelCall makeKernelCall (Arguments arguments);
    static const KernelRow* findKernelFor (int id, Arguments arguments);
    Value runKernel (const KernelRow& kernel, const KernelCall& call), computeSeries (const KernelRow& kernel, KernelCall call);
    double getLongestWindow (const KernelRow& kernel, const KernelCall& call) const;
    static KernelInput toKernelInput (const Value& value);
    KernelInput getSideOfIf (const Value& side, const KernelInput& condition) const;
    bool prepareSeriesArguments (Shape shape, Arguments arguments);
    void countTowardsMemoryLimit (double bytes) { useUp (context->memoryLeft, bytes); }
    void countTowardsWorkLimit (double values) { useUp (context->workLeft, values); }
    static void useUp (double& allowance, double amount);
    Series getBarField (int id), makeBarField (int id);
    const double* getPrices (const char* function);
    struct Elements { std::span<double> values; int64_t firstNumber = 1; };      // of an array or series, counted from 1
    Elements getElementsToSort (Arguments arguments), getAllElements (Variable& variable);

    // Drawings
    void setSeriesOrNumber (FormulaDraw& drawing, DrawingPart part, Value& argument), copySeries (Value& argument, CDataArray& copy);

    // Other securities and formulas
    struct Reference
    {
        std::string formula, output, code;
        int period = 0;
        bool readsBarBefore = false;                  // "MA##WEEK": each week has the value of the week before
    };
    Value getQuote (const std::string& code, int field), getQuoteOrCapital (const std::string& code, int field);
    Reference makeReference (const Instruction& instruction) const;
    Value getFormulaOutput (const Reference& reference, std::span<const double> arguments);
    bool mayRead (const CFormula& other) const { return dataSource != nullptr && dataSource->mayRead (other.getName()); }
    std::shared_ptr<const CFormula> findReferencedFormula (const std::string& name) const;
    void prepareRun (Evaluator& otherRun, const std::string& otherCode, int otherPeriod);
    void runOtherFormula (Evaluator& otherRun, const CFormula& formula, std::span<const double> arguments);
    void moveSeriesTo (Evaluator& other) { other.barFields = std::move (barFields); other.seriesPool = std::move (seriesPool); }
    Value convertToOwnBars (const Series& output, const Evaluator& otherRun);
    using AlignedBars = std::vector<const v1::HisQuote*>;            // one of another security for each bar of this run
    const AlignedBars& alignBars (const std::string& otherCode);
    std::shared_ptr<const Bars> getBars (const std::string& code, int period);

    // Results
    void collectResults(), completeSignals(), addOutput (Variable& variable);
    std::span<Variable> getVariablesAfterParameters() { return std::span (variables).first (usedVariableCount).subspan (parameterCount); }
    FormulaResult makeResult (Variable& variable);
    Series makeLineData (Value value);
    static FormulaLine* findOutput (const CResults& resultsOfRun, std::string_view name);

    CFormulaRunner::Listener* dataSource;
    const CFormulaMgr* store;

    std::string code;
    int period = dayBars;
    int barCount = 0;
    std::shared_ptr<const Bars> bars = std::make_shared<Bars>();
    std::map<int, Series> barFields;                  // by function: OPEN, CLOSE, ... They are read once for all formulas over the bars
    SecurityRecord security;
    ExtraSeries extra;

    // The current run
    const CFormula* formula = nullptr;
    RunContext* context = nullptr;
    int resultCode = 0;
    size_t nextPosition = 0;                          // of the instruction after the current one
    std::vector<Value> stack;
    std::vector<Variable> variables;                  // parameters first
    size_t parameterCount = 0, usedVariableCount = 0;
    std::map<std::string, AlignedBars> aligned;       // bars of other securities
    std::vector<std::shared_ptr<FormulaDraw>> drawings;
    CResults results;

    std::vector<bool> repeatedCalls;                  // by position in the formula that was searched for them
    const CFormula* searchedFormula = nullptr;
    std::vector<KnownCall> knownCalls;

    std::vector<double> intermediateResults;          // of the steps that compute a series, for the bars of one block
    std::vector<Series> seriesPool;                   // all series that were made, to be used again
};
