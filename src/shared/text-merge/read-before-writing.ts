/** A save while somebody else was writing: what the file held before and after it. */
export type Save = { had: string; has: string }

/**
 * The text from which a writer has come while others saved: the last save of which their text has all new lines, and none that it took out, since
 * they had read that, or else what the first one replaced.
 */
export function baseOfWriter(text: string, saves: readonly [Save, ...Save[]]): string {
  const lines = linesOf(text)
  const read = saves.findLast(({ had, has }) => {
    const [before, after] = [linesOf(had), linesOf(has)]
    const [gone, come] = [before.difference(after), after.difference(before)]
    // A save without new words tells nothing.
    return gone.size + come.size > 0 && come.isSubsetOf(lines) && gone.isDisjointFrom(lines)
  })
  return read ? read.has : saves[0].had
}

/** Without blank lines, which stand in any text. */
const linesOf = (text: string): ReadonlySet<string> =>
  new Set(
    text
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean),
  )
