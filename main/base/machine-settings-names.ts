/** The files at the top of the app's user-data folder that hold what belongs to the computer, whichever workspace is open. */
export const MACHINE_PREFERENCES_NAME = 'machine-preferences'
export const MACHINE_STATE_NAME = 'machine-state'
