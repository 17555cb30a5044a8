/** The text with a line break at its end. */
export const withLineEnd = (text: string): string => (text.endsWith('\n') ? text : `${text}\n`)
