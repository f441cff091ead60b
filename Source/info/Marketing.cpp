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
    // Prepares a dialog with adverts, which opens over the main window when their pictures have been loaded.
    MarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink) : mainWindow (&owner)
    {
        dialogWithAdverts->adverts.onLink = std::move (onLink);
        dialogWithAdverts->adverts.onAdvertsLoaded = [this] { showDialog(); };

        // The dialog calls this itself when the user closes it, so it can't be destroyed at once.
        dialogWithAdverts->dialog.onClose = [this] { destroyLater (std::move (dialogWithAdverts)); };
    }

private:
    // Shows a dialog with advertisements over the main window. This function is called whenever these have changed, but
    // the dialog appears only once.
    void showDialog()
    {
        if (wasShown || mainWindow == nullptr)
            return;
        wasShown = true;

        // The dialog is made visible before it is added to the window, so that it doesn't take the keyboard.
        auto& dialog = dialogWithAdverts->dialog;
        dialog.showNonModal();
        const juce::Point upperLeftCorner (mainWindow->getWidth() / 3, static_cast<int> (mainWindow->getHeight() / 2.3));
        dialog.setTopLeftPosition (upperLeftCorner);
        mainWindow->addChildComponent (dialog);
    }

    struct Dialog final : CQZCommonDialog
    {
        // The dialog with adverts opens by itself. So it never takes the keyboard: the user may be typing elsewhere.
        explicit Dialog (juce::Component& adverts) : CQZCommonDialog (ProductDisplayName, &adverts, { .addToDesktop = false })
        {
            setWantsKeyboardFocus (false);
            setMouseClickGrabsKeyboardFocus (false);

            // The toolkit disables the buttons of a window that isn't active, as this one never is.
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
