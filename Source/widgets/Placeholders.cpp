#include "widgets/Placeholders.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int emptyPicture = 75, nothingFoundPicture = 76, spinnerPicture = 73, questionPicture = 107;

// Takes a picture from the present skin. If the skin has no such picture, the former one stays.
void replaceIfFound (juce::Image& picture, int pictureId)
{
    if (const auto found = findPicture (pictureId); found.isValid())
        picture = found;
}
}

const juce::String& getFailureText() { static const auto text = "数据获取失败，请稍后重试"_s; return text; }

// Writes the notice "Loading has failed, please try again later" into an area. A transparent colour stands for the skin's text colour.
void drawFailure (juce::Graphics& g, juce::Rectangle<int> area, juce::Colour colour)
{
    g.setColour (colour.isTransparent() ? getSkinColour (skin::list::text) : colour);
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, getFailureText(), area, juce::Justification::centred);
}

emptyData_Component::emptyData_Component() : emptyData_Component (emptyPicture) {}

emptyData_Component::emptyData_Component (int newPictureId)
    : text ("没有您所需要的数据"_s), pictureId (newPictureId), picture (findPicture (newPictureId)), font (makeYaHeiFont (18.0f))
{
    setInterceptsMouseClicks (false, false);
}

void emptyData_Component::lookAndFeelChanged() { replaceIfFound (picture, pictureId); }

// The text stands below the picture, which is left out where there isn't enough room.
void emptyData_Component::paint (juce::Graphics& g)
{
    constexpr int fromCentreToText = 60;
    const auto centre = getLocalBounds().getCentre();
    if (picture.isValid() && picture.getHeight() < getHeight())
        g.drawImageAt (picture, centre.x - picture.getWidth() / 2, centre.y - picture.getHeight() / 2);
    g.setColour (juce::Colour (0xff999999));
    g.setFont (font);
    const float textLeft = std::floor ((float) centre.x - getExactTextWidth (font, text) * 0.5f);
    drawText (g, text, { textLeft, (float) (centre.y + fromCentreToText) });
}

emptyData_ComponentEx::emptyData_ComponentEx (int kind) : emptyData_Component (kind == nothingFound ? nothingFoundPicture : emptyPicture) {}

Loading_Component::Loading_Component() : text ("努力加载中..."_s), spinner (findPicture (spinnerPicture)), font (makeYaHeiFont (18.0f))
{
    setInterceptsMouseClicks (false, false);
}

void Loading_Component::lookAndFeelChanged() { replaceIfFound (spinner, spinnerPicture); }

// Shows the spinner, and turns it a little ten times a second.
void Loading_Component::startLoading()
{
    if (isTimerRunning())
        return;
    setVisible (true);
    startTimer (100);
}

void Loading_Component::stopLoading() { stopTimer(); setVisible (false); }

// While a panel waits for its data, it shows a spinner. This is called ten times a second, and turns the spinner
// by a tenth of a full turn.
void Loading_Component::timerCallback()
{
    // The angle is counted in half turns.
    constexpr float fullTurn = 2.0f, step = fullTurn / 10;
    halfTurns += step;

    // After a full turn, begin again at 0. As the sum of the steps isn't exact, it may lie a little below a full turn.
    const bool isTurnComplete = halfTurns > fullTurn - step / 2;
    if (isTurnComplete)
        halfTurns = 0;
    repaint();
}

// Draws an image that is turned around its own centre.
static void drawTurned (juce::Graphics& g, const juce::Image& image, juce::Rectangle<float> area, float angle)
{
    const auto moved = juce::AffineTransform::translation (area.getPosition());
    g.drawImageTransformed (image, moved.rotated (angle, area.getCentreX(), area.getCentreY()));
}

// While a panel waits for its data, this paints a turning picture (the spinner) and a text such as "Loading...".
// The text stands to the right of the spinner or below it.
void Loading_Component::paint (juce::Graphics& g)
{
    // This is where the upper left corner of the spinner lies.
    const auto centre = getLocalBounds().getCentre().toFloat();
    const auto spinnerArea = spinner.getBounds().toFloat().withPosition (centre.x - 50, centre.y);
    const float angle = halfTurns * juce::MathConstants<float>::pi;
    drawTurned (g, spinner, spinnerArea, angle);
    g.setColour (findColour (skin::selection::text));
    g.setFont (font);

    // drawText() needs the place where the text begins: the left end of the line on which the letters stand.
    if (textBelowSpinner)
    {
        // The middle of the text lies roughly below the middle of the spinner.
        const float middleOfText = centre.x - 20, halfTextWidth = (float) getTextWidth (font, text) / 2;
        drawText (g, text, { std::floor (middleOfText - halfTextWidth), centre.y + 70 });
    }
    else
        drawText (g, text, spinnerArea.getTopRight().translated (15, 30));
}

TipComponent::TipComponent (const juce::String& newText) : text (newText), font (makeYaHeiFont (18.0f)) { setOpaque (true); }

// Shows the text beside the target for a moment, in a small window that takes no clicks.
void TipComponent::showTip (juce::Component* newTarget, const juce::String& newText)
{
    constexpr int height = 25, textMargin = 3, duration = 1500, followingInterval = 25;          // the last two in milliseconds
    if (newTarget == nullptr || newText.isEmpty())
        return;
    target = newTarget;
    text = newText;
    remainingTime = duration;

    addToDesktop (juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresMouseClicks);
    setAlwaysOnTop (true);
    setSize (getTextWidth (font, text) + 2 * textMargin, height);
    followTarget();
    setVisible (true);
    repaint();
    startTimer (followingInterval);
}

// Below the target, over whose lower left corner the tip lies a little.
void TipComponent::followTarget() { setTopLeftPosition (target->getScreenBounds().getBottomLeft().translated (5, -8)); }

// Keeps the tip beside its target, whose window may be dragged meanwhile. Closes it when its time is over or the target can't be seen any more.
void TipComponent::timerCallback()
{
    remainingTime -= getTimerInterval();
    if (remainingTime > 0 && target != nullptr && target->isShowing())
        return followTarget();
    stopTimer();
    setVisible (false);
    removeFromDesktop();
    target = nullptr;
}

void TipComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (juce::TooltipWindow::backgroundColourId));
    g.setColour (findColour (juce::TooltipWindow::outlineColourId));
    g.drawRect (getLocalBounds());
    g.setColour (findColour (juce::TooltipWindow::textColourId));
    g.setFont (font);
    drawText (g, text, getLocalBounds(), juce::Justification::centred, false);
}

constexpr float longestTipLine = 300.0f;
constexpr int tipLineHeight = 20, tipMargin = 6, tipRightMargin = 8;

TipComponentEx::TipComponentEx (const juce::String& text) : font (makeYaHeiFont (16.0f))
{
    setInterceptsMouseClicks (false, false);
    setAlwaysOnTop (true);
    setText (text);
}

// Breaks the text into lines, and makes the tip as large as these need.
void TipComponentEx::setText (const juce::String& text)
{
    lines = wrapText (font, text, longestTipLine);
    int textWidth = 0;
    for (auto& line : lines)
        textWidth = std::max (textWidth, getTextWidth (font, line));
    setSize (tipMargin + textWidth + tipRightMargin, tipMargin + lines.size() * tipLineHeight + tipMargin);
    repaint();
}

// Shows the tip below its anchor, but always within the window. A timer hides the tip when the anchor can't be seen any more.
void TipComponentEx::showTip (juce::Component& newAnchor, const juce::String& text)
{
    constexpr int gap = 4, checkInterval = 100;          // the latter in milliseconds
    anchor = &newAnchor;
    setText (text);

    auto* window = newAnchor.getTopLevelComponent();
    window->addChildComponent (this);
    const auto anchorArea = window->getLocalArea (&newAnchor, newAnchor.getLocalBounds());
    const auto belowAnchor = getBounds().withPosition (anchorArea.getX(), anchorArea.getBottom() + gap);
    setBounds (belowAnchor.constrainedWithin (window->getLocalBounds()));
    setVisible (true);
    startTimer (checkInterval);
}

void TipComponentEx::visibilityChanged()
{
    if (! isVisible())
        stopTimer();
}

// Hides the tip when what it explains has gone, as with a page that was closed.
void TipComponentEx::timerCallback()
{
    if (anchor == nullptr || ! anchor->isShowing())
        setVisible (false);
}

void TipComponentEx::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::tip::fill));
    g.setColour (juce::Colour (0xffcccccc));
    g.drawRect (getLocalBounds());
    g.setColour (juce::Colour (0xff333333));
    g.setFont (font);
    drawLines (g, lines, getLocalBounds().reduced (tipMargin), juce::Justification::centredLeft);
}

QuestionComponent::QuestionComponent (const juce::String& newTip) : juce::Button ({}), tipText (newTip), tip (newTip)
{
    tip.setColour (skin::tip::fill, juce::Colours::white);
    setWantsKeyboardFocus (false);                       // a press does nothing
}

void QuestionComponent::setTipText (const juce::String& newTip) { tipText = newTip; }

// Explains what the question mark stands beside, as long as the mouse is over the mark.
void QuestionComponent::mouseEnter (const juce::MouseEvent& event)
{
    juce::Button::mouseEnter (event);
    if (tipText.isNotEmpty())
        tip.showTip (*this, tipText);
}

void QuestionComponent::mouseExit (const juce::MouseEvent& event) { juce::Button::mouseExit (event); tip.setVisible (false); }

void QuestionComponent::paintButton (juce::Graphics& g, bool over, bool down)
{
    const auto pictures = findPictures (questionPicture);
    if (pictures.empty())
        return;
    const auto &normal = pictures[0], &active = pictures[1];
    g.drawImage (over || down ? active : normal, getLocalBounds().toFloat(),
                 juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
}

static const juce::String& getRiskNotice()
{
    static const auto notice = "温馨提示: 信息内容仅供参考，不构成操作决策依据。股市有风险，投资需谨慎。"_s;
    return notice;
}

CWarmPrompt::CWarmPrompt() : font (makeYaHeiFont (16.0f)), link ("查看老师资质"_s)
{
    link.setFont (makeYaHeiFont (16.0f, juce::Font::underlined));
    link.onClick = [this] { runCallback (onClick); };
    addAndMakeVisible (link);
    updateLinkColours();
}

void CWarmPrompt::updateLinkColours()
{
    link.setColour (skin::link::text, getSkinColour (skin::selection::text));
    link.setColour (skin::link::textHover, juce::Colour (0xff169dff));
}

void CWarmPrompt::paint (juce::Graphics& g)
{
    g.setColour (getSkinColour (skin::selection::text));
    g.setFont (font);
    drawText (g, getRiskNotice(), getLocalBounds(), juce::Justification::centred);
}

// In the middle of this bar stands a notice about the risk of buying shares. This places a link to the right of it.
// The link shows only if a click on it does something.
void CWarmPrompt::resized()
{
    link.setVisible (onClick != nullptr);
    const int widthBesideNotice = (getWidth() - getTextWidth (font, getRiskNotice())) / 2, endOfNotice = getWidth() - widthBesideNotice;
    constexpr int gap = 20, top = 13, height = 20, textMargins = 12;
    link.setBounds (endOfNotice + gap, top, getTextWidth (link.getFont(), link.getButtonText()) + textMargins, height);
}
