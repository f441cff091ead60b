// Figures of the web pages as JSON, at /figures/<name>?<fields> on every simulated host. They are the exchange's own, so a
// ranking or an article agrees with the program's lists whatever the seed and the day.
#pragma once

#include "services/Service.h"

namespace service
{
std::string answerFigures (Library& library, const std::string& name, const runtime::Fields& fields);    // throws for an unknown name

// A table that pages show as it is: a row belongs to a security, or opens a link.
struct FigureTable
{
    enum class Kind { text, price, percent, money, number, share };              // percent and money are signed and coloured; share: of a whole, in percent
    struct Column { std::string title; Kind kind = Kind::text; };
    struct Row { std::string code, name, link; std::vector<json::Value> cells; };

    std::vector<Column> columns;
    std::vector<Row> rows;
    std::string note;

    json::Value toJson() const;
};

FigureTable makeRanking (Library& library, const std::string& kind);
json::Value makeCompany (Library& library, const std::string& code);
json::Value makeAnalysis (Library& library, const std::string& code);            // trend, support, volume; a score in five parts
json::Value makeLesson (Library& library, const std::string& userLevel);         // of the live room
json::Value makeSignal (Library& library, const std::string& indicator);         // how its picks of the latest month did
json::Value makeStrategies (Library& library, const std::string& kind);
}
