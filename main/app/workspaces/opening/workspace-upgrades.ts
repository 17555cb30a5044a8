/*
 * Joins the settings upgrades with the steps for moved folders into one object. Rewriting paths
 * first notes the moves, then updates the stored paths and, through a callback, the kept state.
 */
import { noteMovedBefore } from '../../../base/files/moves.ts'
import { logger } from '../../../base/logger.ts'
import { moveTheRest } from '../../../upgrades/move-the-rest.ts'
import { rewriteStoredPaths } from '../../../upgrades/stored-paths.ts'
import { keptFilesIn, keptState } from '../../kept-state/kept-state.ts'
import { rewriteAddressesIn } from '../../kept-state/rewrite-addresses.ts'
import { settingsUpgrades } from './settings-upgrades.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/** All upgrades that this build has for opening a workspace. Loaded only if something has to be moved. */
export const workspaceUpgrades = {
  ...settingsUpgrades,
  moveTheRest,
  rewriteStoredPaths: (given) => {
    noteMovedBefore(given.moves)
    return rewriteStoredPaths({
      ...given,
      // The kept state is released before its files are listed and rewritten. The results for all
      // files form one flat list.
      rewriteKeptState(where) {
        keptState.releaseKeptState()
        return keptFilesIn(given.machineDir).flatMap((file) => rewriteAddressesIn(file, where, logger))
      },
    })
  },
} satisfies Partial<WorkspaceUpgrades>
