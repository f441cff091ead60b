// Turns the text of a formula into instructions, in one pass. The first error counts.
#pragma once

#include "formula/Formula.h"
#include "formula/FormulaErrors.h"
#include "formula/Scanner.h"
#include "formula/Words.h"

class CFormulaMgr;
struct FormulaFunction;

// A name of the text: a variable or an output.
struct CVariableTable
{
    std::string name {};                              // empty for an output without one
    bool isDefined = false;                           // it has got a value further above
    bool isOutput = false;
    bool isArray = false;
    int valueType = typeNumber;
    OutputAttributes attributes { .name = {}, .colour = -1 };         // -1: the text names no colour
    void define (int type) { isDefined = true; valueType = type; isArray = false; }
    void defineArray (int type) { define (type); isArray = true; }
    bool hasElements() const { return isArray || valueType == typeSeries; }
    int getElementType() const { return isArray ? valueType : typeNumber; }
};

class FuncParser
{
public:
    // store: where references are looked up; null: the program's.
    explicit FuncParser (CFormula& formula, const CFormulaMgr* store = nullptr);

    FormulaError compile();

private:
    struct Stop {};                                   // thrown at the first error, caught in compile
    struct Meaning                                    // what a name stands for
    {
        enum Kind { function, keyword, attribute, parameter, variableOrUnknown };
        Kind kind;
        int functionId = 0;
        Keyword keywordId = Keyword::none;
        size_t parameterIndex = 0;
        bool is (Keyword other) const { return kind == keyword && keywordId == other; }
        bool isDeclaration() const { return is (Keyword::input) || is (Keyword::refLine) || is (Keyword::variable); }
        bool canBeginValue() const { return kind != keyword || keywordId == Keyword::otherSecurity; }
    };
    struct Reference                                  // what stands between double quotes
    {
        ReferenceRecord record;
        uint32_t kind = 0;                            // reference_kinds
        uint32_t fieldOrPeriod = 0;                   // the field of a security, or the period that a formula runs over
        std::shared_ptr<CFormula> formula {};
        bool isToFormula() const { return formula != nullptr; }
        void setFormula (std::shared_ptr<CFormula> found) { formula = std::move (found); record.name = formula->getName(); }
    };

    [[noreturn]] void throwError (formula_errors::Code code) { throwErrorAt (token, code); }
    [[noreturn]] void throwErrorAt (const Token& place, formula_errors::Code code);
    void readNextToken();
    int readOperator();
    void skipExpected (int kind, formula_errors::Code code);
    int peekKind() const { return Scanner (scanner).next().kind; }   // of the token after the current one
    bool isKeyword (Keyword keyword) { return token.kind == Token::name && getMeaning (token.word).is (keyword); }
    bool isAtAttribute() { return token.kind == Token::name && getMeaning (token.word).kind == Meaning::attribute; }
    Meaning getMeaning (const std::string& word);
    void checkIsAllowed (const FormulaFunction& function);
    size_t findOrAddVariable (const std::string& name), findDefinedVariable (const std::string& name);

    // Instructions
    int emit (Instruction instruction);
    size_t emitVariable (int opcode, size_t variable, bool firstFlag = false, bool secondFlag = false);
    void emitElementLoad (size_t variable) { emitVariable (opLoadVariable, variable, true); }
    void emitStore (size_t index, bool isOutput = false, bool isElement = false) { emitVariable (opStoreVariable, index, ! isOutput, isElement); }
    void emitArrayFill (size_t variable) { emitVariable (opFillArray, variable, true); }
    void emitMark (int opcode) { emit ({ opcode }); }                // marks structure the stored program: when it runs, they do nothing
    int getPosition() const { return static_cast<int> (formula.instructions.size()); }
    void makeJumpLeadHere (int jump) { formula.instructions[static_cast<size_t> (jump)].operand = static_cast<uint32_t> (getPosition()); }
    uint32_t findOrAddText (const std::string& text);

    // Expressions give the type of their value
    int getComputedType (int leftType, int rightType);
    using CompileValue = int();
    CompileValue compileExpression, compileAnd, compileComparison, compileSum, compileProductWithSign, compileMinusAndProduct, compileProduct,
                 compilePrimary, compileText, compileNegativeNumber, compileBrackets, compileName, compileVariable, compileOtherSecurity,
                 compileReference;
    int compileCall (int functionId), compileArgumentVariable (int functionId);
    std::vector<int> compileArguments (int functionId);
    int compileArgument (int functionId, int allowedTypes), compileElement (size_t index);
    uint32_t getFieldOrThrow (formula_errors::Code errorIfUnknown);
    void emitReference (const Reference& reference, uint32_t argumentCount);
    Reference readReference();
    using ReadPart = void (Reference& reference);
    ReadPart readReferencedName, readQuoteField, readExtension, readFormulaOutput, readOutputName, readPeriod;
    std::string readNameAndNextToken() { const auto name = scanner.readReferenceName(); readNextToken(); return name; }
    bool isAtPeriod() const { return token.kind == Token::hash || token.kind == Token::doubleHash; }
    std::shared_ptr<CFormula> findReferenced (const std::string& name);
    int compileReferenceArguments (const Reference& reference);
    void compileConstant (int opcode), compileElementNumber(), noteNeededData (int functionId);

    // Statements
    using Compile = void();
    Compile compileStatement, compileInput, compileParameter, compileRefLines, compileDeclarations, compileDeclaration, compileArrayLength,
            compileBlock, compileFor, compileWhile, beginLoop, compileNumberBeforeDo, emitExitIfFalse, compileBreak, compileAssignment,
            compileAnonymousOutput, skipEqualSign, completeFormula, placeVariablesBehindParameters;
    void compileKeywordStatement (Keyword keyword);
    template <typename CompileItem> void compileList (CompileItem compileItem);
    void readLimits (FormulaParam& parameter), checkNewParameter (const Meaning& meaning);
    float readNextNumberOr (float usualNumber), readSignedNumber();
    FormulaParam& findOrAddParameter();
    void setHorizontalLines (const std::vector<float>& values), compileArray (size_t index);
    void compileForCondition (size_t counter, bool countsDown), compileStatementAndStep (size_t counter, bool countsDown);
    void emitJumpOutOfLoop (int opcode), endLoopWithJumpTo (int positionOfCondition);
    void compileExit() { readNextToken(); emit ({ opExit }); }
    void setType (CVariableTable& variable, int type), setTypeByElement (CVariableTable& variable, int elementType);
    void makeOutput (CVariableTable& variable), compileAttributes (OutputAttributes& attributes);
    bool isAssignment (const Meaning& firstWord) const, isAssignmentToElement() const;
    size_t compileFirstCount(), readVariableToSetOrFail (formula_errors::Code errorIfNoVariable = formula_errors::syntaxError);
    void addOutput (const CVariableTable& variable), addIntermediate (const CVariableTable& variable);

    CFormula& formula;
    const CFormulaMgr* formulaStore;
    const std::string source;
    Scanner scanner;
    Token token, previousToken;
    FormulaError error;
    std::vector<CVariableTable> variables;
    std::vector<int> instructionsWithVariables;       // their positions. Until the text ends, these instructions count the variables from 0
    std::vector<std::vector<int>> jumpsOutOfLoops;    // for each open loop, the innermost last
    int nestingDepth = 0;
    uint16_t neededData = 0;                          // CFormula::UsageFlag
};
