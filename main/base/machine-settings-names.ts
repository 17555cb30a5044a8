/** The names of the files in the app's user-data folder that belong to the computer, not to a workspace. */
export const MACHINE_PREFERENCES_NAME = 'machine-preferences'
export const MACHINE_STATE_NAME = 'machine-state'
