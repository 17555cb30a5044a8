import { silentLogger } from '@tesselwick/shared/logger.ts'
import { createKeptState } from '../../main/app/kept-state/kept-state.ts'
import { createWindowBridge } from '../../main/app/window-bridge/window-bridge.ts'
import { createTestWindows, settled } from './open-window.ts'

/**
 * One run of the app, only for the kept state of its windows: real files in `dir`, and windows that share them. After `quit`, call it again
 * for the next launch.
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
