// The drawings of a security, shared by all charts that show it, and the style that each tool begins with.
#pragma once

#include <memory>

#include "K_Chart/drawing/LineData.h"
#include "QZ_Common/CallbackList.h"

class DrawnLines
{
public:
    explicit DrawnLines (const juce::File& source);

    static std::shared_ptr<DrawnLines> of (const juce::String& code);            // one for all charts

    const std::vector<std::shared_ptr<Line_Data>>& getAll() const { return lines; }
    void add (std::shared_ptr<Line_Data> line);
    void remove (const std::function<bool (const Line_Data&)>& unwanted);
    void saveAndShow();                                  // after a change; all charts of the security show it

    CallbackList<> changed;

private:
    void save();

    const juce::File file;
    std::vector<std::shared_ptr<Line_Data>> lines;       // in the order in which they were drawn
    bool hasReportedFailure = false;
};

class LineOptionMgr
{
public:
    ~LineOptionMgr() { clearSingletonInstance(); }

    std::optional<LineOption> getOption (int tool) const;
    void setOption (int tool, const LineOption& option);                         // kept for the user

    JUCE_DECLARE_SINGLETON (LineOptionMgr, true)

private:
    LineOptionMgr();
    void load();
    void save() const;

    std::vector<std::pair<int, LineOption>> options;
    CallbackHandle userChanged;
};
