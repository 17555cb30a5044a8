const PLAIN: readonly [RegExp, string][] = [
  [/[\u2018-\u201B]/g, "'"],
  [/[\u201C-\u201F]/g, '"'],
  [/[\u2010-\u2015\u2212]/g, '-'],
  [/[\u00A0\u2002-\u200A\u202F\u205F\u3000]/g, ' '],
]
const toPlain = (text: string) => PLAIN.reduce((plain, [kind, one]) => plain.replaceAll(kind, one), text.normalize('NFKC'))

/** One form for what looks the same: composed, with plain quotes, dashes and blanks, and no white space at the end of lines. */
export const plainText = (text: string): string =>
  toPlain(text)
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')

type Traceable = {
  text: string
  /** Which stretch of the given text a character of the plain one came from. */
  sourceOf: (at: number) => { start: number; end: number }
}

/** What is composed and decomposed together: a character with its marks, or the letters of a Korean syllable. */
const UNITS = /[\u1100-\u11FF\uA960-\uA97C\uD7B0-\uD7FB]+\p{M}*|\P{M}\p{M}*|\p{M}+/gsu

/** The same, character by character, so that a match in it can be found in the given text. */
export function traceablePlainText(given: string): Traceable {
  const characters: string[] = []
  const starts: number[] = []
  const ends: number[] = []
  const dropTrailingSpace = () => {
    while (/^[^\S\n]$/.test(characters.at(-1) ?? '')) for (const list of [characters, starts, ends]) list.pop()
  }
  for (const { 0: unit, index } of given.matchAll(UNITS)) {
    if (unit === '\n') dropTrailingSpace()
    const plain = unit.length === 1 && unit < '\u0080' ? unit : toPlain(unit)
    for (const character of plain.split('')) {
      characters.push(character)
      starts.push(index)
      ends.push(index + unit.length)
    }
  }
  dropTrailingSpace()
  return { text: characters.join(''), sourceOf: (at) => ({ start: starts[at] ?? 0, end: ends[at] ?? 0 }) }
}
