import type { ChangeSet } from '@codemirror/state'
import { inLineBreak, type FormedText } from './text-form.ts'
import { changesBetween, ONE_BREAK } from './line-diff.ts'

// Finds out what another writer changed in a file, and which version of it they had read.

/** A save by the person: the text before it, and the edits that it added. */
export type OwnSave<Before extends FormedText> = { before: Before; edits: ChangeSet }

type Found<Disk extends FormedText> = {
  /** The version that the writer had read. */
  from: Disk
  /** The person's edits from that version to the document on screen. */
  edits: ChangeSet
  /** The writer's changes from that version to their text. */
  changes: ChangeSet
  written: FormedText
}

type Writing<Disk extends FormedText> = {
  written: FormedText
  disk: Disk
  /** The person's unsaved edits. */
  pending: ChangeSet
  /** The saves that the writer may not have read, the latest last. */
  unread: readonly OwnSave<Disk>[]
}

/**
 * A program that reads a file, changes it and writes it back undoes all saves in between. Its text is then more similar to an earlier
 * version than to the last one. In that case, what the person typed since then counts as unsaved again.
 */
export function findWritersBase<Disk extends FormedText>({ disk, pending, unread, written }: Writing<Disk>): Found<Disk> {
  let found = changesFrom(disk, pending, written)
  if (!unread.length || !takesAwayWords(found.changes, disk)) return found
  let edits = pending
  for (const save of unread.toReversed()) {
    edits = save.edits.compose(edits)
    const earlier = changesFrom(save.before, edits, written)
    if (keepsHalf(earlier.changes) && changeSize(earlier.changes) < changeSize(found.changes)) found = earlier
  }
  return found
}

/** If there are unsaved edits, the text keeps the person's line break, so that nothing of either text is lost. */
function changesFrom<Disk extends FormedText>(from: Disk, edits: ChangeSet, written: FormedText): Found<Disk> {
  const { bom, lineBreak } = from
  if (written.lineBreak === lineBreak) return { from, edits, written, changes: changesBetween(from.body, written.body, lineBreak) }
  if (edits.empty) {
    const [before, after] = [from, written].map((text) => text.body.replaceAll(text.lineBreak, ONE_BREAK))
    return { from, edits, written, changes: changesBetween(before, after, ONE_BREAK) }
  }
  const body = inLineBreak(written.body, lineBreak)
  return { from, edits, written: { bom, lineBreak, body }, changes: changesBetween(from.body, body, lineBreak) }
}

/** Returns how many characters the changes remove and insert. */
export function changeSize(changes: ChangeSet): number {
  let size = 0
  changes.iterChangedRanges((from, to, newFrom, newTo) => (size += to - from + newTo - newFrom), true)
  return size
}

/** If a program rewrites the whole text, nobody can tell which version it had read. It is then meant to replace the last one. */
function keepsHalf(changes: ChangeSet): boolean {
  let gone = 0
  changes.iterChangedRanges((from, to) => (gone += to - from), true)
  return gone * 2 <= changes.length
}

/** Changes that only remove white space are intended: the program has tidied up the text. */
function takesAwayWords(changes: ChangeSet, { body, lineBreak }: FormedText): boolean {
  const text = lineBreak === '\n' ? body : body.replaceAll(lineBreak, '\n')
  let isFound = false
  changes.iterChangedRanges((from, to) => (isFound ||= /\S/.test(text.slice(from, to))), true)
  return isFound
}
