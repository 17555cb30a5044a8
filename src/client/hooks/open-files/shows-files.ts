/** Whether the window has a screen for files. Until then they open in the computer's own programs. */
export const SHOWS_FILES: boolean = false
