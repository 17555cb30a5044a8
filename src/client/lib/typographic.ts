/** Words from the main process as a window shows them: with curly apostrophes. */
export const typographic = (words: string): string => words.replace(/(?<=\p{L})'(?=\p{L})/gu, '’')
