/*
 * Connects the launch to the upgrades that bring settings into their present places. Each step
 * gets the workspace's identity as a small set of functions and is told whether this is the
 * default workspace inside the app's own data. The machine-folder step runs within
 * `settleFolders`, after the machine folder has been claimed and before the work folders are.
 */
import { moveKeptDraftsToFolders } from '../../../upgrades/drafts/kept-drafts.ts'
import { settleMachineData } from '../../../upgrades/machine-folder/settle-machine-data.ts'
import { migrateMachineSettings } from '../../../upgrades/settings/machine-settings.ts'
import { migrateWorkspaceSettings } from '../../../upgrades/settings/workspace-settings.ts'
import { isWithin } from '../folder-checks/path-key.ts'
import {
  hasWorkspaceIdentity,
  readWorkspaceIdentity,
  readWorkspaceIdentityToChange,
  SETTINGS_VERSION,
  writeWorkspaceIdentity,
} from '../identity.ts'
import type { ResolvedWorkspace } from './choice.ts'
import { settleFolders } from './settle-folders.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/**
 * Binds the identity functions to one folder. Nothing is read until a step calls them, so each
 * call sees what earlier steps have written.
 */
const identityOf = (folder: string) => ({
  exists: () => hasWorkspaceIdentity(folder),
  read: () => readWorkspaceIdentityToChange(folder),
  write: (change: Parameters<typeof writeWorkspaceIdentity>[1]) => writeWorkspaceIdentity(folder, change),
})
/** Only the workspace in the app's own data took over the settings of version 1. */
const isDefaultInAppData = (workspace: ResolvedWorkspace, userDataDir: string) =>
  workspace.isDefault && isWithin(workspace.path, userDataDir)

/** The upgrades that every launch needs before any of the workspace's stores is open. */
export const settingsUpgrades = {
  migrateMachineSettings,
  migrateWorkspaceSettings: ({ packaged, userDataDir, workspace }) =>
    migrateWorkspaceSettings({
      identity: identityOf(workspace.path),
      inAppData: isDefaultInAppData(workspace, userDataDir),
      moveKeptDrafts: moveKeptDraftsToFolders,
      packaged,
      userDataDir,
      workspacePath: workspace.path,
    }),
  settleMachineFolders(given) {
    const { isTakenOver, isTrusted, log, userDataDir, workspace } = given
    return settleFolders({
      ...given,
      beforeWorkFolders: (machineDir) =>
        settleMachineData({
          // Both conditions must hold: a default workspace outside the user-data folder gives
          // false even at the current settings version, and so does one inside it whose import
          // hasn't finished. `areSettingsDone` checks the version alone.
          hasRootSettings: () =>
            isDefaultInAppData(workspace, userDataDir) && readWorkspaceIdentity(workspace.path).settingsVersion >= SETTINGS_VERSION,
          areSettingsDone: () => readWorkspaceIdentity(workspace.path).settingsVersion >= SETTINGS_VERSION,
          identity: identityOf(workspace.path),
          isDefault: workspace.isDefault,
          isTakenOver,
          isTrusted,
          log,
          machineDir,
          userDataDir,
          workspacePath: workspace.path,
        }),
    })
  },
} satisfies Partial<WorkspaceUpgrades>
