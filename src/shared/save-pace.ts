// How soon the text that a person types into a file is saved.

export const SAVE_DEBOUNCE_MS = 400
export const SAVE_MAX_WAIT_MS = 1500
/** The delay before another try if another program was faster. Its changes have been merged by then. */
export const SAVE_AGAIN_MS = 100
