import { machinePreferencesIn, workspacePreferencesIn } from '../../base/preferences.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { workspaceMachineDir } from './run.ts'

/**
 * Returns the preferences in the current machine folder. What the person chooses on a first launch stays with the workspace that is then
 * created.
 */
export const getWorkspacePreferences = () => workspacePreferencesIn(workspaceMachineDir())
export const getMachinePreferences = () => machinePreferencesIn(getUserDataDir())

/** Returns the updater's release channel. Undefined means the default one. */
export const getChannel = (): string | undefined => getMachinePreferences().get('releaseChannel')
