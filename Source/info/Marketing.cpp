#include "info/Marketing.h"

#include "QZ_Common/MessageThread.h"
#include "constants/Product.h"
#include "info/Carousel.h"
#include "widgets/Dialogs.h"

namespace
{
// The handle: it only owns the window, which goes earlier when the user closes it.
class MarketingPopup final : public juce::Component
{
public:
    MarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink) : mainWindow (&owner)
    {
        window->carousel.onLink = std::move (onLink);
        window->carousel.onAdvertsShown = [this] { showDialog(); };
        window->dialog.onClose = [this] { destroyLater (std::move (window)); };
    }

private:
    // Shows the dialog over the main window, once. It is shown before it is added there: a child that becomes visible takes the keyboard.
    void showDialog()
    {
        if (wasShown || mainWindow == nullptr)
            return;
        wasShown = true;
        auto& dialog = window->dialog;
        dialog.showNonModal();
        dialog.setTopLeftPosition (mainWindow->getWidth() / 3, static_cast<int> (mainWindow->getHeight() / 2.3));
        mainWindow->addChildComponent (dialog);
    }

    struct Dialog final : CQZCommonDialog
    {
        // The dialog never takes the keyboard, so it is never the active window. The toolkit disables the buttons of inactive windows.
        explicit Dialog (juce::Component& carousel) : CQZCommonDialog (ProductDisplayName, &carousel, { .addToDesktop = false })
        {
            setWantsKeyboardFocus (false);
            setMouseClickGrabsKeyboardFocus (false);
            getCloseButton()->setEnabled (true);
        }
        void activeWindowStatusChanged() override {}
    };

    struct Window
    {
        CSellComponent carousel;
        Dialog dialog { carousel };
    };
    const juce::Component::SafePointer<juce::Component> mainWindow;
    std::unique_ptr<Window> window = std::make_unique<Window>();
    bool wasShown = false;
};
}

std::shared_ptr<juce::Component> showMarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink)
{
    return std::make_shared<MarketingPopup> (owner, std::move (onLink));
}
