/** Asks a list for the row at which its reader left it. `detail` has the row's id. The list may have to load or render it first. */
export const ROW_WANTED_EVENT = 'row-wanted'
