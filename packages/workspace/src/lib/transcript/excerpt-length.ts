/** The length of the one line that lists show of a reply. */
export const EXCERPT_LENGTH = 90
