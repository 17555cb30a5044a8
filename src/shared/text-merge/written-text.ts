import type { ChangeSet } from '@codemirror/state'
import { inLineBreak, type FormedText } from './text-form.ts'
import { changesBetween, ONE_BREAK } from './line-diff.ts'

// What another writer did to a file, and which of its texts they had read.

/** The person's save of a text, with the edits that it had over the one before. */
export type OwnSave<Before extends FormedText> = { before: Before; edits: ChangeSet }

type Found<Disk extends FormedText> = {
  /** The text that the writer went on from. */
  from: Disk
  /** The person's edits since, from there to the document on screen. */
  edits: ChangeSet
  /** The writer's, from there to what they wrote. */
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
 * A program that reads a file, changes it and writes it takes back whatever was saved in between. Its text then is nearer to an earlier
 * one than to the last, and what the person typed since counts as unsaved again.
 */
export function findWritersBase<Disk extends FormedText>({ disk, pending, unread, written }: Writing<Disk>): Found<Disk> {
  let found = changesFrom(disk, pending, written)
  if (!unread.length || !takesAwayWords(found.changes, disk)) return found
  let edits = pending
  for (const save of unread.toReversed()) {
    edits = save.edits.compose(edits)
    const earlier = changesFrom(save.before, edits, written)
    if (keepsHalf(earlier.changes) && sizeOf(earlier.changes) < sizeOf(found.changes)) found = earlier
  }
  return found
}

/** With unsaved edits, the text goes on in the line break that the person types in: not a word of either is lost by it. */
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

/** How many characters they take away and put in. */
export function sizeOf(changes: ChangeSet): number {
  let size = 0
  changes.iterChangedRanges((from, to, newFrom, newTo) => (size += to - from + newTo - newFrom), true)
  return size
}

/** Who writes a text anew leaves nothing to tell by which one they had read, and means to replace the last. */
function keepsHalf(changes: ChangeSet): boolean {
  let gone = 0
  changes.iterChangedRanges((from, to) => (gone += to - from), true)
  return gone * 2 <= changes.length
}

/** Programs that tidy up the blanks of a text mean it. */
function takesAwayWords(changes: ChangeSet, { body, lineBreak }: FormedText): boolean {
  const text = lineBreak === '\n' ? body : body.replaceAll(lineBreak, '\n')
  let isFound = false
  changes.iterChangedRanges((from, to) => (isFound ||= /\S/.test(text.slice(from, to))), true)
  return isFound
}
