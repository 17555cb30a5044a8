import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { followPlaces } from '../../base/files/moves.ts'
import { logger } from '../../base/logger.ts'
import { serveRendererExceptions } from '../../diagnostics/exceptions/capture.ts'
import { logWindowLine } from '../../diagnostics/logging/start-logging.ts'
import { serveBookmarks } from '../bookmarks/bookmarks.ts'
import { serveDrafts } from '../drafts/drafts.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { pathForOthers } from '../../file-versions/for-others.ts'
import { registerFileDragHandler } from '../../files/actions/drag-out.ts'
import { thisDisk } from '../../files/disk/disk.ts'
import { appViewRule } from '../app-view-rule.ts'
import { getDesktop } from '../desktop.ts'
import { IS_DEVELOPMENT } from '../launch/build.ts'
import { setupState } from '../setup/setup.ts'
import { upgradeProgress } from '../start/upgrade-progress.ts'
import { getMachinePreferences, getWorkspacePreferences } from '../workspaces/preferences.ts'
import { getWorkspaceRun, hasWorkspaceRun } from '../workspaces/run.ts'
import { createWindowBridge, type WindowBridge } from './window-bridge.ts'

/**
 * Creates the bridge with everything behind the windows' `api`. Call it once, before there is any window. Then attach it to each desktop
 * that starts, and pass its `stateFor` to windows as the boot value `windowState`.
 */
export function serveWindows({ appWindowIdOf }: { appWindowIdOf: (window: AppWindow) => string | undefined }): WindowBridge {
  const bridge = createWindowBridge({ appWindowIdOf, logger: logger.scope('windows') })
  // Open files must hear of a move before the stores do, which then give tabs new addresses.
  followPlaces((from, to) => bridge.tell('file-moved', { from, to }))
  keptState.serveKeptState(bridge)
  serveDrafts(bridge)
  serveBookmarks(bridge)
  // Provided up front, so that the first frame already has the right theme.
  bridge.provide('preferences', () => ({
    theme: getMachinePreferences().get('theme'),
    developerMode: getWorkspacePreferences().get('developerMode'),
  }))
  bridge.provide('setup', () => (hasWorkspaceRun() ? setupState() : undefined))
  bridge.provide('isWorkspaceOpen', () => hasWorkspaceRun() && getWorkspaceRun().kind === 'started')
  bridge.provide('isUpgrading', () => upgradeProgress() !== undefined)
  registerFileDragHandler(bridge, { disk: thisDisk, desktop: getDesktop, pathForOthers, viewRule: appViewRule })
  serveRendererExceptions((channel, handler) => bridge.hear(channel, handler))
  if (IS_DEVELOPMENT) bridge.hear('renderer-log', logWindowLine)
  return bridge
}
