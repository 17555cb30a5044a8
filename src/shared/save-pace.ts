// How soon what a person types into a file is saved.

export const SAVE_DEBOUNCE_MS = 400
export const SAVE_MAX_WAIT_MS = 1500
/** Another program may have been quicker: what it wrote is in the text by now. */
export const SAVE_AGAIN_MS = 100
