/** The band that the window's bar covers, for what floats. */
export const CHROME_INSET = { top: 40 }
