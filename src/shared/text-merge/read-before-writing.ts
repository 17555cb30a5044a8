/** A save while somebody else was writing: what the file held before and after it. */
export type Save = { had: string; has: string }

/**
 * The text from which a writer has come while others saved: the last save that they had read, or else what the first one replaced. They had read a
 * save if their text has all that it brought and nothing that it took away. Formatters write lines anew, but keep their words.
 */
export function baseOfWriter(text: string, saves: readonly [Save, ...Save[]]): string {
  const read = saves.findLast(({ had, has }) => [linesOf, wordsOf].some((partsOf) => isIn(partsOf(text), partsOf(had), partsOf(has))))
  return read ? read.has : saves[0].had
}

type Parts = ReadonlySet<string>

function isIn(text: Parts, had: Parts, has: Parts): boolean {
  const [gone, come] = [had.difference(has), has.difference(had)]
  // A save without anything new tells nothing.
  return gone.size + come.size > 0 && come.isSubsetOf(text) && gone.isDisjointFrom(text)
}

/** Without blank lines, which stand in any text. */
const linesOf = (text: string): Parts =>
  new Set(
    text
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean),
  )
const wordsOf = (text: string): Parts => new Set(text.match(/[\p{L}\p{M}\p{N}]+/gu))
