// The functions of the formula language. A new one has its row in FunctionTable.cpp, its types in Signatures.cpp, and what it computes in kernels/.
// If it gives a number for a number, or is a member of Evaluator because it needs more than a kernel gets, EvaluatorCalls.cpp lists it, too.
#pragma once

#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

struct FormulaFunction
{
    static constexpr int documentationOnly = 65535;   // words of the language that can't be called
    static constexpr int hiddenCategory = 4;          // 插入函数 and the manual leave these out
    static constexpr int lineStyleCategory = 21;      // words that describe an output: STICK ... LINEDASHDOT have ids of their own
    int id;                                           // formula files hold it: it never changes, and no opcode of Instruction.h has the same number
    std::string_view name;
    std::string_view alias;
    std::string_view chineseName;
    std::string_view help;                            // lines end with CR LF
    int argumentCount;
    int category;                                     // 1 to 22, see getFunctionCategoryName
};

std::span<const FormulaFunction> getFormulaFunctions();
const FormulaFunction* findFunction (std::string_view name);          // by name, Chinese name or alias, in any case
const FormulaFunction* findFunction (int id);
int getFunctionId (std::string_view name);                            // the function must exist: not for names that a user has typed
std::vector<int> getFunctionIds (std::string_view names);             // separated by spaces
std::string_view getFunctionCategoryName (int category);

// Makes an index by function id from a table by function name. A row may have several names, separated by spaces.
template <typename Value> std::unordered_map<int, Value> indexByFunction (std::initializer_list<std::pair<std::string_view, Value>> rows)
{
    std::unordered_map<int, Value> index;
    for (const auto& [names, value] : rows)
        for (const int id : getFunctionIds (names))
            index[id] = value;
    return index;
}

// The code by which a drawing knows the function that made it, such as 1 for DRAWICON. Functions that draw nothing have the code 0.
constexpr int getDrawCode (int id)
{
    constexpr int idOfDrawIcon = 331, idOfDrawTextEx = 336, codeOfDrawIcon = 1;
    constexpr int idOfDrawNumber = 53121, idOfDrawBand = 53138, codeOfDrawNumber = 12;
    if (id >= idOfDrawIcon && id <= idOfDrawTextEx)
        return codeOfDrawIcon + (id - idOfDrawIcon);
    if (id >= idOfDrawNumber && id <= idOfDrawBand)
        return codeOfDrawNumber + (id - idOfDrawNumber);
    return 0;
}
