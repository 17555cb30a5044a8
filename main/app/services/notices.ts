/*
 * Collects what the notices need to know about this launch, the machine and the workspace in one
 * object. Some values, such as the sandbox preference and the left-behind count, are read once
 * while the object is built. Others, such as the channel, the focus and the workspace folder, are
 * functions that look again at every call.
 */
import path from 'node:path'
import { osConventionsFor } from '../../../src/shared/os-conventions.ts'
import type { NoticesServices } from '../../notices/services.ts'
import { readLeftBehind } from '../../upgrades/left-behind.ts'
import { RELEASES_URL } from '../launch/build.ts'
import { websiteBaseUrl } from '../launch/platform-api.ts'
import { readWorkspaceIdentity } from '../workspaces/identity.ts'
import { getFailedMove, getOpenedWithoutRecords } from '../workspaces/opening/open-workspace.ts'
import { getChannel, getMachinePreferences } from '../workspaces/preferences.ts'
import { getResolvedWorkspace, workspaceMachineDir } from '../workspaces/run.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'

/** Whether the browser runs without its sandbox. An AppImage starts it that way where the kernel doesn't allow the sandbox. */
const isBrowserSandboxOff = process.env.APPIMAGE !== undefined && process.argv.includes('--no-sandbox')

/**
 * Passes on the number of items instead of the list. The result is a snapshot: items that are left
 * behind later count only once servicesForNotices runs again.
 */
function leftBehindHere() {
  const { at, left } = readLeftBehind(workspaceMachineDir())
  return { at, count: left.length }
}

export const servicesForNotices = (): NoticesServices => ({
  allowsProgramsWithoutSandbox: getMachinePreferences().get('runProgramsWithoutSandbox'),
  channel: getChannel,
  isBrowserSandboxOff,
  // Asks hasAppWindows first, so that without app windows the answer is simply false.
  isWindowFocused: () => hasAppWindows() && getAppWindows().focused() !== undefined,
  downloadUrl: websiteBaseUrl() && `${websiteBaseUrl()}/download`,
  hasReleaseNotes: RELEASES_URL !== '',
  openFolder() {
    const { path: folder } = getResolvedWorkspace()
    // The identity is read from the same folder that is returned, so the path and the id belong
    // together.
    return { path: folder, recordsId: readWorkspaceIdentity(folder).id }
  },
  startedOver: getOpenedWithoutRecords,
  leftBehind: leftBehindHere(),
  moveNotMade: getFailedMove,
  trashName: osConventionsFor(process.platform).trash,
  workspaceId: path.basename(workspaceMachineDir()),
})
