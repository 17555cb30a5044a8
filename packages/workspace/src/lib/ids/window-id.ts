/** Stands where a chat id is expected for a window, which is no chat: no chat's id can be spelled like this. */
export const WINDOW_ID = '_window'
