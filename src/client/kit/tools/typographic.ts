/** Returns a text of the main process with curly apostrophes, as windows show it. */
export const typographic = (words: string): string => words.replace(/(?<=\p{L})'(?=\p{L})/gu, '’')
