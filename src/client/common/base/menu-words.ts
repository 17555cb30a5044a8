const NAMES: ReadonlySet<string> = new Set(['Tesselwick'])

/**
 * A command's name as written in a window's menus. Commands have title case, as in the system's menu bars, while all other text in a window
 * is in sentence case.
 */
export const toSentenceCase = (name: string): string =>
  name.replaceAll(/(?<=\s)\p{Lu}\p{Ll}*/gu, (word) => (NAMES.has(word) ? word : word.toLowerCase()))
