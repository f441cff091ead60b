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
        uint32_t kind = 0, code = 0;                  // reference_kinds; the field or period
        std::shared_ptr<CFormula> formula {};
    };

    [[noreturn]] void fail (formula_errors::Code code);
    void next();
    bool isKeyword (Keyword keyword) { return token.kind == Token::name && resolve (token.word).is (keyword); }
    Word resolve (const std::string& name);
    int getVariable (const std::string& name);
    void addVariable (const std::string& name);
    int peekKind() const { return Scanner (scanner).next().kind; }
    void expect (int kind, formula_errors::Code code);

    // Instructions
    int emit (Instruction instruction);
    void emitVariable (int opcode, int variable, bool intermediate = false, bool element = false);
    int getPosition() const { return static_cast<int> (formula.instructions.size()); }
    void jumpHere (int instruction);
    int getTextIndex (const std::string& literal);

    // Expressions give the type of their value
    int joinNumbers (int left, int right);            // the type of what is computed from both; an error if one is no number or series
    int compileExpression();
    int compileAnd();
    int compileComparison();
    int compileSum();
    int compileProduct();
    int compilePrimary();
    int compileName();
    int compileVariable (int variable);
    int compileCall (int functionId);
    int compileOtherSecurity (int number);
    int compileReference();
    void readQuoteField (Reference& reference);
    void readExtension (Reference& reference);
    void readFormulaOutput (Reference& reference);
    std::shared_ptr<CFormula> findReferenced (const std::string& name);
    int compileReferenceArguments (const CFormula* referenced);
    void compileIndex();
    void compileArgumentVariable (int functionId);
    void noteUsage (int functionId);

    // Statements
    void compileStatement();
    void compileInput();
    void compileParameter();
    void compileRefLines();
    void compileDeclarations();
    void compileBlock();
    void compileFor();
    void compileWhile();
    void compileAssignment();
    void compileAnonymousOutput();
    void compileAttributes (int variable);
    bool isElementStore() const;
    float readSignedNumber();
    void finish();

    CFormula& formula;
    const CFormulaMgr* store;
    const std::string source;
    Scanner scanner;
    Token token, former;
    FormulaError error;
    std::vector<CVariableTable> variables;
    std::vector<size_t> variableOperands;             // instructions whose variable number doesn't count the parameters yet
    std::vector<std::vector<int>> breaks;             // jumps out of the open loops
    int depth = 0;
    uint16_t usage = 0;
};
