import { machinePreferencesIn, workspacePreferencesIn } from '../../base/preferences.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { workspaceMachineDir } from './run.ts'

/** The store of the machine folder in use: a first launch's choices stay with the workspace that is placed there. */
export const getWorkspacePreferences = () => workspacePreferencesIn(workspaceMachineDir())
export const getMachinePreferences = () => machinePreferencesIn(getUserDataDir())

/** The release channel that the updater follows; none is the default. */
export const getChannel = (): string | undefined => getMachinePreferences().get('releaseChannel')
