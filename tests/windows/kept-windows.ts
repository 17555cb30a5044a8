import { silentLogger } from '@tesselwick/shared/logger.ts'
import { createKeptState } from '../../main/app/kept-state/kept-state.ts'
import { createWindowBridge } from '../../main/app/window-bridge/window-bridge.ts'
import { createTestWindows, settled } from './open-window.ts'

/**
 * One run of the app as far as its windows' kept state goes: real files in `dir`, and windows that share them. Call it again after
 * `quit` for the next launch.
 */
export function launchWindows(dir: string) {
  const windows = createTestWindows()
  const keptState = createKeptState({ dir: () => dir, logger: silentLogger })
  const bridge = createWindowBridge({ appWindowIdOf: windows.appWindowIdOf, logger: silentLogger })
  keptState.serveKeptState(bridge)
  bridge.attach(windows.desktop)
  return {
    keptState,
    open: async (id: string) => windows.open(bridge, id),
    async quit() {
      await settled()
      keptState.flushKeptState()
    },
  }
}
