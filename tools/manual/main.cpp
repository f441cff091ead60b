// write_manual FOLDER: writes the parts of the manual that the program's own tables hold: the codes that open pages, and the functions of formulas.
#include <fstream>
#include <iostream>
#include <map>

#include "constants/FunctionKeys.h"
#include "formula/FunctionTable.h"

namespace
{
// What readers search for when they mean these functions.
const std::map<std::string_view, std::string_view> otherNames {
    { "MA", "均线" }, { "EMA", "均线 指数平均" }, { "HHV", "新高" }, { "LLV", "新低" },
    { "REF", "昨天 前一天" }, { "CROSS", "金叉 死叉 突破" } };

std::string replaced (std::string text, std::string_view from, std::string_view to)
{
    for (size_t place = 0; (place = text.find (from, place)) != std::string::npos; place += to.size())
        text.replace (place, from.size(), to);
    return text;
}

std::string escaped (std::string_view text) { return replaced (replaced (std::string (text), "&", "&amp;"), "<", "&lt;"); }

std::string codeTable()
{
    std::string page = "<h2>代码直达</h2>\n<p>输入代码再按 <kbd>Enter</kbd>，直接打开页面：</p>\n<ul class=\"codes\">\n";
    for (const auto& key : FunctionKeys)
        page += "<li><kbd>" + key.code.toStdString() + "</kbd>" + key.name.toStdString() + "\n";
    return page + "</ul>\n";
}

std::string functionList()
{
    std::map<int, std::string> categories;
    for (const auto& function : getFormulaFunctions())
    {
        if (function.category == FormulaFunction::hiddenCategory)
            continue;
        auto help = escaped (function.help);
        if (const auto bare = "\r\n用法:\r\n" + escaped (function.name); help.ends_with (bare))           // says nothing that the title doesn't
            help.resize (help.size() - bare.size());
        help = replaced (help, "\r\n用法:\r\n", "</p><p class=\"usage\">");
        help = replaced (replaced (help, "\r\n例如:\r\n", "</p><p class=\"usage\"><b>例</b>"), "\r\n", "<br>");
        const auto alias = function.alias.empty() ? "" : "，可写作 " + escaped (function.alias);
        const auto other = otherNames.find (function.name);
        const auto also = other != otherNames.end() ? " data-also=\"" + std::string (other->second) + "\"" : "";
        categories[function.category] += "<h3" + also + ">" + escaped (function.name)
                                         + "<span>" + escaped (function.chineseName) + alias + "</span></h3><p>" + help + "</p>\n";
    }
    std::string page;
    for (const auto& [category, functions] : categories)
        page += "<h2>" + std::string (getFunctionCategoryName (category)) + "</h2>\n" + functions;
    return page;
}
}

int main (int argc, char** argv)
{
    const std::string folder = argc == 2 ? argv[1] : "";
    std::ofstream codes (folder + "/codes.html", std::ios::binary), functions (folder + "/function_list.html", std::ios::binary);
    codes << codeTable() << std::flush;
    functions << functionList() << std::flush;
    if (codes && functions)
        return 0;
    std::cerr << "usage: write_manual FOLDER (it must exist)\n";
    return 1;
}
