/** How long the line is that a reply is read by in lists. */
export const EXCERPT_LENGTH = 90
