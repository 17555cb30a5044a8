/** Asks a list for the row, by its id in `detail`, at which its reader left it: it may have to be read, or drawn, first. */
export const ROW_WANTED_EVENT = 'row-wanted'
