/** Used in place of a chat's id for a window without a chat. No real chat can have this id. */
export const WINDOW_ID = '_window'
