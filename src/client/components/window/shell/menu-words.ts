const NAMES: ReadonlySet<string> = new Set(['Tesselwick'])

/**
 * A command's name as the menus in a window write it. Commands are named as systems do it in their menu bars, with a capital for each
 * word; everything else that a window says, its other menus too, reads as a sentence.
 */
export const inMenuWords = (name: string): string =>
  name.replaceAll(/(?<=\s)\p{Lu}\p{Ll}*/gu, (word) => (NAMES.has(word) ? word : word.toLowerCase()))
