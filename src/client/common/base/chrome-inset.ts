/** The height of the window's bar, which floating elements must avoid. */
export const CHROME_INSET = { top: 40 }
