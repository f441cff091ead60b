// Counts how deep the compiler is inside brackets and blocks, so that no text can exhaust the stack.
#pragma once

class Nesting
{
public:
    explicit Nesting (int& depthToUse) : depth (depthToUse) { ++depth; }
    ~Nesting() { --depth; }
    Nesting (const Nesting&) = delete;
    Nesting& operator= (const Nesting&) = delete;

    bool isTooDeep() const { return depth > 201; }    // 200 levels and the innermost value

private:
    int& depth;
};
