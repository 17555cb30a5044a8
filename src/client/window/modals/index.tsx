/*
 * Mounts the window's shared dialogs next to each other, once, so that code elsewhere can open one
 * by setting state instead of rendering it. The dialogs declared here are wrapped in `late`, which
 * gets a function that imports the module, so this file doesn't import them statically. Except for
 * Settings, they are rendered without props and have to find their own state.
 */
import { useAtom } from 'jotai'
import { settingsModalAtom } from '../../common/modals/settings-modal.ts'
import { late } from '../../kit/ui/late.tsx'
import { ProjectModals } from '../../features/chat/projects/late-projects.ts'

/**
 * The modules export their components by name, so each loader picks the component out of the
 * imported module. A static import of the same module here would undo the split.
 */
const ClearBrowsingDataModal = late(
  async () => (await import('./clear-browsing-data-modal/clear-browsing-data-modal.tsx')).ClearBrowsingDataModal,
)
const ChangedEndingDialog = late(
  async () => (await import('../../common/files/changed-ending/changed-ending-dialog.tsx')).ChangedEndingDialog,
)
const DeleteChatDialog = late(async () => (await import('../../features/chat/list/delete-chat/delete-chat-dialog.tsx')).DeleteChatDialog)
const DeleteForGoodDialog = late(
  async () => (await import('../../common/files/delete-for-good/delete-for-good-dialog.tsx')).DeleteForGoodDialog,
)
const ExtensionInstallModal = late(
  async () => (await import('../../features/browser/extensions/extension-install-modal.tsx')).ExtensionInstallModal,
)
const SettingsModal = late(async () => (await import('../../features/settings/modal/settings-modal.tsx')).SettingsModal)
/**
 * Takes no props: it reads the login atom itself, including the callback of whoever opened it.
 */
const LoginModal = late(async () => (await import('./login-modal/login-modal.tsx')).LoginModal)
const OpenManyDialog = late(async () => (await import('../../common/files/open-many/open-many-dialog.tsx')).OpenManyDialog)
const ReportDialog = late(async () => (await import('../../features/feedback/report-dialog.tsx')).ReportDialog)
const ShortcutGuideModal = late(async () => (await import('./shortcut-guide/shortcut-guide-modal.tsx')).ShortcutGuideModal)

/**
 * The dialogs that can be opened from anywhere in the window. Each reads its own part of `ostrelModalAtom` and renders nothing while
 * closed. Opening one replaces another.
 */
export const OstrelModals = () => (
  <>
    <Settings />
    <LoginModal />
    <ShortcutGuideModal />
    <ReportDialog />
    <ProjectModals />
    <DeleteChatDialog />
    <DeleteForGoodDialog />
    <ChangedEndingDialog />
    <OpenManyDialog />
    <ClearBrowsingDataModal />
    <ExtensionInstallModal />
  </>
)

/** A component of its own, so that opening Settings doesn't render the other dialogs. */
function Settings() {
  // The subscription lives here, so a change of target renders this component and not its
  // siblings. Setting null is what closes Settings.
  const [target, setTarget] = useAtom(settingsModalAtom)
  return <SettingsModal onClose={() => setTarget(null)} target={target} />
}
