/*
 * Gives the updater its view of the app: which build runs, whether the app may quit, what would be
 * lost, and how the windows stand. Quitting goes through the Quitting object that the caller
 * passes in, while install requests and automatic restarts are kept by the functions of
 * automatic-restart.ts. The windows are handed over as small objects that can only tell whether
 * they are open and set their opacity.
 */
import path from 'node:path'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { UpdatesServices } from '../../desktop-services/updates/services.ts'
import { whatWouldBeLost } from '../../base/at-stake.ts'
import { getDesktop } from '../desktop.ts'
import { APP_FLAVOR, APP_VERSION } from '../launch/build.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import type { Quitting } from '../quit/quitting.ts'
import type { AppWindows } from '../windows/app-windows.ts'
import { getChannel } from '../workspaces/preferences.ts'
import {
  automaticAttempts,
  forgetInstallRequest,
  forgetRelaunch,
  recordAutomaticInstall,
  recordInstallRequest,
} from '../start/automatic-restart.ts'
import { getMachineState } from '../start/machine-state.ts'
import { RESOURCES } from '../start/workspace-config.ts'

type AppParts = { quitting: Quitting; restartAfterwards: () => void; windows: Pick<AppWindows, 'focused' | 'list'> }

/** What the updater needs from the rest of the app. */
export const servicesForUpdates = ({ quitting, restartAfterwards, windows }: AppParts): UpdatesServices => ({
  runningVersion: APP_VERSION,
  flavor: APP_FLAVOR.kind,
  resourcesDir: RESOURCES,
  userDataDir: getUserDataDir(),
  ownFile: path.resolve(process.argv[1]),
  channel: getChannel,
  mayQuit: () => quitting.mayQuit({ restarts: true }),
  withdrawQuit: () => quitting.withdraw(),
  leave({ restart = false } = {}) {
    // The restart has to be arranged before leaving begins, because leave(0) ends this process.
    // Without the option, the app just quits.
    if (restart) restartAfterwards()
    void quitting.leave(0)
  },
  // The const fading stands further down. That works because this function runs only after the
  // whole module has loaded.
  windows: () => windows.list().map(fading),
  noteChecked: () => getMachineState().set('lastUpdateCheck', Date.now()),
  // Calling this without a version clears the recorded request.
  noteRequest: (version) => (version === undefined ? forgetInstallRequest() : recordInstallRequest(version)),
  automaticRestarts: {
    attempts: (to) => automaticAttempts(to),
    lastAt: () => getMachineState().get('automaticRestart')?.lastAt,
    record: (install) => recordAutomaticInstall(install),
    forget: () => forgetRelaunch(),
  },
  atStake: () => whatWouldBeLost({ kind: 'app' }),
  async windowStates() {
    // A window that can't tell its state counts as minimized, so one failing window neither
    // rejects the whole answer nor makes the app look visible.
    const stateOf = (window: AppWindow) => window.state().catch(() => 'minimized' as const)
    // The focused window is looked up after all states have arrived, because array items are
    // evaluated in order. For the states 'fullscreen' and 'minimized', the result has fullScreen
    // and shown true and open 2.
    const [states, focused] = [await Promise.all(windows.list().map(stateOf)), windows.focused()]
    return {
      // Some desktops leave the focus on a minimized window.
      focused: focused !== undefined && (await stateOf(focused)) !== 'minimized',
      fullScreen: states.includes('fullscreen'),
      shown: states.some((state) => state !== 'minimized'),
      open: states.length,
    }
  },
  // If the system doesn't say, assume that the person is there.
  awayMs: async () =>
    ((await getDesktop()
      .capabilities.system?.idleSeconds()
      .catch(() => undefined)) ?? 0) * 1000,
})

/** Browsers can't fade a window, so fade its page. */
const fading = (window: AppWindow) => ({
  isOpen: () => window.isOpen(),
  // Doesn't wait for the page, and ignores a script that fails, since the fade is only for looks.
  setOpacity: (opacity: number) => void window.run(`document.documentElement.style.opacity = ${opacity}; 0`).catch(() => {}),
})
