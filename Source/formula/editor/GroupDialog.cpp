#include "formula/editor/GroupDialog.h"

#include "widgets/Fonts.h"

CNewFormulaGroupComponent::CNewFormulaGroupComponent (GroupNameRequest newRequest) : request (std::move (newRequest))
{
    for (auto* child : std::initializer_list<juce::Component*> { &nameField, &ok, &cancel })
        addAndMakeVisible (child);
    addChildComponent (errorTip);
    setUpNameField (nameField);
    nameField.setTextToShowWhenEmpty ("请输入新组名称"_s, juce::Colour (formulaColours::faintText));
    nameField.showsHintWhileFocused = true;
    nameField.onTextChange = [this] { errorTip.showErrorUnder (nameField, isNameTooLong() ? "已超出字数限制，请调整！"_s : juce::String()); };
    nameField.onReturnKey = [this] { saveChanges(); };
    ok.onClick = [this] { saveChanges(); };
    cancel.onClick = [this] { discardChanges(); };
    setSize (358, 168);
}

// The user has entered the name of a new group of formulas, or a new name for a group. If the name will do, the group
// gets it, and the dialog closes. Otherwise the user is told why, and the dialog stays open.
void CNewFormulaGroupComponent::saveChanges()
{
    const auto name = getName();
    if (name.isEmpty())
        return errorTip.showErrorUnder (nameField, "请输入新组名称"_s);

    // While the user types, a tip appears as soon as the name is too long. So he needn't be told again.
    if (isNameTooLong())
        return;
    if (name == request.formerName)
        return endDialog (*this, dialogCancel);
    if (isReservedGroupName (name) || request.isTaken (name))
    {
        showTipDialog (TipKind::failure, { .heading = request.isForNewGroup() ? "新建失败"_s : "重命名失败"_s, .message = "存在同名指标！"_s });
        return;
    }

    // apply() creates or renames the group, which may close the dialog. Then `alive` becomes null.
    const SafePointer<juce::Component> alive (this);
    if (request.apply (name) && alive != nullptr)
        endDialog (*this, dialogOk);
}

void CNewFormulaGroupComponent::resized()
{
    nameField.setBounds ((getWidth() - 320) / 2, getHeight() / 2 - 30, 320, 30);
    errorTip.placeUnder (nameField);
    cancel.setTopLeftPosition (getWidth() - cancel.getWidth() - 10, getHeight() - cancel.getHeight() - 10);
    ok.setTopLeftPosition (cancel.getX() - ok.getWidth() - 10, cancel.getY());
}

void CNewFormulaGroupComponent::paint (juce::Graphics& g)
{
    FormulaPanel::paint (g);
    constexpr uint32_t black = 0xff000000;
    g.setFont (makeYaHeiFont (16.0f));
    const juce::Rectangle<int> titleArea (20, 20, getWidth() - 20, 20);
    if (request.isForNewGroup())
        drawPieces (g, { { "在["_s, black }, { request.category, formulaColours::orange }, { "]下新建公式组"_s, black } }, titleArea);
    else
        drawPieces (g, { { "将["_s, black }, { request.formerName, formulaColours::orange }, { "]重命名为"_s, black } }, titleArea);
    g.setColour (juce::Colour (formulaColours::faintText));
    drawText (g, "注：只允许输入汉字、字母且最多16个字符"_s, nameField.getX(), nameField.getBottom() + 10, 320, 20, juce::Justification::centredLeft);
}

// Lets the user name a new group of formulas, or rename one. Returns the name that the group has got, or an empty text
// if the user has cancelled.
juce::String askGroupName (const GroupNameRequest& request)
{
    CNewFormulaGroupComponent content (request);
    const auto title = request.isForNewGroup() ? "新建公式组"_s : "修改公式组"_s;
    CModifiableTipDlg dialog (title, content, juce::DocumentWindow::closeButton);
    return dialog.runModal() == dialogOk ? content.getName() : juce::String();
}
