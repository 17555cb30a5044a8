/*
 * Prepares and runs the upgrade of the resolved workspace. Programs left by killed runs are ended
 * first, because the upgrade checks files and then moves them. The upgrade sequence then gets
 * folders, flags and callbacks, through which it reports progress, notes moves, settles a lack of
 * room and throws things away. The progress display is started just before the sequence and
 * stopped however it ends.
 */
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { withholdChats } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { connectionsFromStore } from '../../apps/stores/apps-config.ts'
import { appConnectionsIn } from '../../apps/stores/apps-stores.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { keepLeftBehind } from '../../upgrades/left-behind.ts'
import { endProgramsOfKilledRuns } from '../../shell/processes/left/end-left-programs.ts'
import { APP_VERSION } from '../launch/build.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { readWorkspaceIdentity, workspaceLayoutMarks } from '../workspaces/identity.ts'
import { hasOldLayout } from '../workspaces/opening/move.ts'
import { getResolvedWorkspace, workspaceInAppData } from '../workspaces/run.ts'
import { showUpgradeProgress } from './upgrade-progress.ts'

/** Upgrades what earlier versions left in the workspace, before any of it is opened. Never rejects. */
export async function upgradeOpenedWorkspace(deviceId: DeviceId): Promise<void> {
  const {
    id,
    isFirstTimeHere = false,
    isTakenOver = false,
    isTrusted = false,
    machineDir,
    path: rootDir,
    workFoldersDir,
  } = getResolvedWorkspace()
  // Loaded on demand and at the same time, since none of the three needs another to load first.
  const [{ createNotedMoves }, { upgradeWorkspace }, { workspaceUpgrades }] = await Promise.all([
    import('../../upgrades/noted-moves.ts'),
    import('../../upgrades/sequence.ts'),
    import('../workspaces/opening/workspace-upgrades.ts'),
  ])
  // A program left over from a killed run could change files between the check and their move.
  await endProgramsOfKilledRuns(getUserDataDir()).catch(captureFor('upgrades'))
  // The store is looked up once. The getter passed below returns this same object however often it
  // is called.
  const connections = appConnectionsIn(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.keys))
  // Without converted chat records there is work, so a timer starts here and `tell` is a function.
  // Otherwise `tell` is undefined and no progress is reported.
  const shown = showUpgradeProgress(!readWorkspaceIdentity(rootDir).chatRecordsConverted)
  try {
    await upgradeWorkspace({
      ...createNotedMoves(machineDir, (moves) => workspaceUpgrades.rewriteStoredPaths({ machineDir, moves: [...moves], rootDir })),
      activityDir: path.join(getUserDataDir(), 'activity'),
      appVersion: APP_VERSION,
      connections: connectionsFromStore(() => connections),
      deviceId,
      filesDir: path.join(rootDir, 'Files'),
      inAppData: workspaceInAppData() || hasOldLayout(id, getUserDataDir()),
      isFirstTimeHere,
      isTrusted,
      // The call inside reaches the imported function, not this method, because a method's name
      // isn't in scope in its own body.
      keepLeftBehind(left) {
        keepLeftBehind({ by: 'upgrade', left, machineDir })
        publisher.publish('notices.updated', null)
      },
      log: logger.scope('upgrades'),
      machineDir,
      marks: workspaceLayoutMarks(rootDir),
      now: Date.now,
      onProgress: shown.tell,
      rootDir,
      settleRoom: async (needed) => (await import('./room-for-upgrade.ts')).settleRoom(needed),
      takesRights: isTrusted && !isTakenOver,
      async trash(place) {
        const { systemAlone } = await import('../workspaces/opening/copying-sign.ts')
        unwrap(await systemAlone().trash([place]))
      },
      withholdChats,
      workFoldersDir,
    })
  } finally {
    // Clears the timer, so that an upgrade that ends or fails within a second doesn't show
    // progress afterwards. Progress that is already shown stays until `endUpgradeProgress`.
    shown.stop()
  }
}
