import type { ChangeSet } from '@codemirror/state'
import { changesBetween, ONE_BREAK } from './line-diff.ts'
import { mergeLines } from './merge-lines.ts'
import { baseOfWriter } from './read-before-writing.ts'
import { inLineBreak, textForm, type FormedText } from './text-form.ts'

type Written = {
  /** The writer's changes to the text that the file had before. */
  changes: ChangeSet
  written: FormedText
}

/**
 * What a writer has changed who had read the text `from`. If there are unsaved edits to it, it keeps its line break, so that nothing of either text
 * is lost.
 */
export function changesOfWriter(from: FormedText, written: FormedText, { isEdited }: { isEdited: boolean }): Written {
  const { bom, lineBreak } = from
  if (written.lineBreak === lineBreak) return { written, changes: changesBetween(from.body, written.body, lineBreak) }
  if (!isEdited) {
    const [before, after] = [from, written].map((text) => text.body.replaceAll(text.lineBreak, ONE_BREAK))
    return { written, changes: changesBetween(before, after, ONE_BREAK) }
  }
  const body = inLineBreak(written.body, lineBreak)
  return { written: { bom, lineBreak, body }, changes: changesBetween(from.body, body, lineBreak) }
}

type Meeting = {
  /** What the file held before each of the person's saves that the writer may not have read. */
  before: readonly string[]
  /** What it held after the last one. */
  last: string
  /** What the person sees. */
  ours: string
  theirs: string
}

/**
 * The text of two writers of whom one may not have read what the other has saved. Undefined if they had read it all. If the two can't be merged, the
 * person's text stays. All its lines end with `\n`.
 */
export function mergeWithSaves({ before, last, ours, theirs }: Meeting): { text: string; isMerged: boolean } | undefined {
  const had = before.map(plain)
  const [first, ...more] = had.map((text, index) => ({ had: text, has: had[index + 1] ?? plain(last) }))
  if (!first) return undefined
  const [own, written] = [plain(ours), plain(theirs)]
  const base = baseOfWriter(written, [first, ...more])
  if (base === plain(last)) return undefined
  const text = mergeLines({ base, ours: own, theirs: written })
  return { text: text ?? own, isMerged: text !== undefined }
}

const plain = (text: string) => inLineBreak(textForm(text).body, '\n')

/** Returns how many characters the changes remove and insert. */
export function changeSize(changes: ChangeSet): number {
  let size = 0
  changes.iterChangedRanges((from, to, newFrom, newTo) => (size += to - from + newTo - newFrom), true)
  return size
}
