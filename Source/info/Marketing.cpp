#include "info/Marketing.h"

#include "QZ_Common/MessageThread.h"
#include "constants/Product.h"
#include "info/Carousel.h"
#include "widgets/Dialogs.h"

namespace
{
class MarketingPopup final : public juce::Component
{
public:
    // Prepares the member dialogWithAdverts. The dialog opens when its adverts have been loaded, and is destroyed after the user has closed it.
    MarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink) : mainWindow (&owner)
    {
        dialogWithAdverts->adverts.onLink = std::move (onLink);
        dialogWithAdverts->adverts.onAdvertsLoaded = [this] { showDialog(); };
        dialogWithAdverts->dialog.onClose = [this] { destroyLater (std::move (dialogWithAdverts)); };
    }

private:
    // Shows the dialog over the main window, once. It is made visible first and then added to the window, so that it doesn't take the keyboard.
    void showDialog()
    {
        if (wasShown || mainWindow == nullptr)
            return;
        wasShown = true;
        auto& dialog = dialogWithAdverts->dialog;
        dialog.showNonModal();                           // makes it visible
        const juce::Point nearMiddle (mainWindow->getWidth() / 3, static_cast<int> (mainWindow->getHeight() / 2.3));
        dialog.setTopLeftPosition (nearMiddle);
        mainWindow->addChildComponent (dialog);
    }

    struct Dialog final : CQZCommonDialog
    {
        // The dialog never takes the keyboard, so it is never the active window. The toolkit disables the buttons of inactive windows.
        explicit Dialog (juce::Component& adverts) : CQZCommonDialog (ProductDisplayName, &adverts, { .addToDesktop = false })
        {
            setWantsKeyboardFocus (false);
            setMouseClickGrabsKeyboardFocus (false);
            getCloseButton()->setEnabled (true);
        }
        void activeWindowStatusChanged() override {}
    };

    struct DialogWithAdverts
    {
        CSellComponent adverts;
        Dialog dialog { adverts };
    };
    const juce::Component::SafePointer<juce::Component> mainWindow;
    std::unique_ptr<DialogWithAdverts> dialogWithAdverts = std::make_unique<DialogWithAdverts>();
    bool wasShown = false;
};
}

std::shared_ptr<juce::Component> showMarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink)
{
    return std::make_shared<MarketingPopup> (owner, std::move (onLink));
}
