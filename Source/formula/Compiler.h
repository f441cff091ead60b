// Turns the text of a formula into its program, in one pass. The first error counts.
#pragma once

#include "formula/Formula.h"
#include "formula/FormulaErrors.h"
#include "formula/Scanner.h"
#include "formula/Words.h"

class CFormulaMgr;

// A name of the text: a variable or an output.
struct CVariableTable
{
    std::string name;                                 // empty for an output without one
    bool defined = false;
    bool isOutput = false;
    bool isArray = false;
    int valueType = typeNumber;
    OutputAttributes attributes;
};

// What an instruction does with a variable, beside what its opcode says.
struct VariableUse
{
    bool isSubscripted = false;                       // loads one element
    bool isElement = false;                           // stores one element
    bool isIntermediate = false;                      // stores a variable that is no output
};

class FuncParser
{
public:
    // store: where references are looked up; null: the program's.
    explicit FuncParser (CFormula& formula, const CFormulaMgr* store = nullptr);

    FormulaError compile();

private:
    struct Stop {};                                   // thrown at the first error, caught in compile
    struct Word                                       // what a name stands for
    {
        enum Kind { function, keyword, attribute, parameter, variable };
        Kind kind;
        int index = 0;                                // function id or number of the parameter
        Keyword word = Keyword::none;
        bool is (Keyword other) const { return kind == keyword && word == other; }
    };
    struct Reference                                  // what stands between double quotes
    {
        ReferenceRecord record;
        uint32_t kind = 0;                            // reference_kinds
        uint32_t fieldOrPeriod = 0;                   // the field of a security, or the period that a formula runs over
        std::shared_ptr<CFormula> formula {};
    };

    [[noreturn]] void fail (formula_errors::Code code) { failAt (token, code); }
    [[noreturn]] void failAt (const Token& place, formula_errors::Code code);
    void next();
    bool isKeyword (Keyword keyword) { return token.kind == Token::name && resolve (token.word).is (keyword); }
    Word resolve (const std::string& name);
    int findOrAddVariable (const std::string& name);
    void addVariable (const std::string& name);
    int peekKind() const { return Scanner (scanner).next().kind; }
    void expect (int kind, formula_errors::Code code);

    // Instructions
    int emit (Instruction instruction);
    void emitVariable (int opcode, int variable, VariableUse use = {});
    void emitMark (int opcode) { emit ({ opcode }); }                // marks structure the stored program: when it runs, they do nothing
    int getPosition() const { return static_cast<int> (formula.instructions.size()); }
    void makeJumpLeadHere (int jump);
    int findOrAddText (const std::string& literal);

    // Expressions give the type of their value
    int getComputedType (int leftType, int rightType);
    int compileExpression();
    int compileAnd();
    int compileComparison();
    int compileSum();
    int compileProduct();
    int compilePrimary();
    int compileName();
    int compileVariable (int variable);
    int compileCall (int functionId);
    int compileOtherSecurity (int securityNumber);
    int compileReference();
    void readReferencedName (Reference& reference);
    void readQuoteField (Reference& reference);
    void readExtension (Reference& reference);
    void readFormulaOutput (Reference& reference);
    void readPeriod (Reference& reference);
    std::shared_ptr<CFormula> findReferenced (const std::string& name);
    int compileReferenceArguments (const CFormula* referenced);
    void compileIndex();
    void compileArgumentVariable (int functionId);
    void noteNeededData (int functionId);

    // Statements
    void compileStatement();
    void compileInput();
    void compileParameter();
    void addParameter (const std::string& name);
    void compileRefLines();
    void compileDeclarations();
    void compileDeclaration();
    size_t compileArrayLength (int variable);
    void compileBlock();
    void compileFor();
    int compileFirstCount();
    void compileWhile();
    void emitLoopExit();
    void emitLoopEnd (int conditionPosition);
    void compileAssignment();
    void compileAnonymousOutput();
    void compileAttributes (int variable);
    bool isAssignment (const Word& firstWord) const;
    bool isElementStore() const;
    float readSignedNumber();
    void finish();

    CFormula& formula;
    const CFormulaMgr* store;
    const std::string source;
    Scanner scanner;
    Token token, formerToken;
    FormulaError error;
    std::vector<CVariableTable> variables;
    std::vector<size_t> instructionsWithVariables;    // positions; the variable's number doesn't count the parameters yet
    std::vector<std::vector<int>> jumpsOutOfLoops;    // for each open loop, the innermost last
    int nestingDepth = 0;
    uint16_t neededData = 0;                          // CFormula::UsageFlag
};
