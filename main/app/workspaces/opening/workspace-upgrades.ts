import { logger } from '../../../base/logger.ts'
import { moveTheRest } from '../../../upgrades/move-the-rest.ts'
import { rewriteStoredPaths } from '../../../upgrades/stored-paths.ts'
import { keptFilesIn, keptState } from '../../kept-state/kept-state.ts'
import { rewriteAddressesIn } from '../../kept-state/rewrite-addresses.ts'
import { settingsUpgrades } from './settings-upgrades.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/** What this build brings to the opening of workspaces. A launch loads it when there is something to move. */
export const workspaceUpgrades = {
  ...settingsUpgrades,
  moveTheRest,
  rewriteStoredPaths: (given) =>
    rewriteStoredPaths({
      ...given,
      rewriteKeptState(where) {
        keptState.releaseKeptState()
        return keptFilesIn(given.machineDir).flatMap((file) => rewriteAddressesIn(file, where, logger))
      },
    }),
} satisfies Partial<WorkspaceUpgrades>
