import { ChangeSet, Text } from '@codemirror/state'
import type { UnsavedEdits } from '../../../../common/files/live/unsaved-edits.ts'
import { applyTextEdits } from '../../../../../shared/text-edits.ts'
import { partsOfKeptName } from '../../../../../shared/unsaved-edits.ts'
import { fileText, textForm } from '../../../../../shared/text-merge/text-form.ts'
import { changesBetween } from '../../../../../shared/text-merge/line-diff.ts'
import { rebase } from '../../../../../shared/text-merge/rebase.ts'
import { changeSize } from '../../../../../shared/text-merge/written-text.ts'

/** Turns the edits that an earlier editor left unsaved into changes of the current document. Undefined if the file already has them. */
export function changesLeft(left: UnsavedEdits, doc: Text, disk: { text: string; version: string }): ChangeSet | undefined {
  const edits = ChangeSet.fromJSON(left.edits)
  const base = left.base ?? (left.baseVersion === disk.version ? disk.text : undefined)
  if (base === undefined) return nearItsPlace(edits, doc)
  const before = documentOf(base)
  const [now, then] = [doc, before].map(String)
  const since = changesBetween(then, now, '\n')
  // The last save may have reached the file after all. Comparing sizes isn't enough: an unrelated text can share a few letters with them.
  const isThere =
    wordsOf(edits).every((words) => now.includes(words)) &&
    changeSize(changesBetween(edits.apply(before).toString(), now, '\n')) <= changeSize(since)
  return isThere ? undefined : rebase(since, edits).unsaved
}

/**
 * The full text that the file would have had. If the original text is unknown, just the words typed into a text, and undefined for other
 * kinds of edits.
 */
export function wholeText({ base, content, edits, hostPath }: UnsavedEdits): string | undefined {
  if (partsOfKeptName(hostPath).kind) {
    if (typeof content !== 'object') return content
    return base === undefined ? undefined : applyTextEdits(base, content)
  }
  const changes = ChangeSet.fromJSON(edits)
  if (base === undefined) return wordsOf(changes).join('\n')
  const { bom, lineBreak } = textForm(base)
  const doc = changes.apply(documentOf(base))
  return fileText({ bom, lineBreak, body: doc.sliceString(0, doc.length, lineBreak) })
}

function documentOf(text: string): Text {
  const { body, lineBreak } = textForm(text)
  return Text.of(body.split(lineBreak))
}

/** Inserts the words on lines of their own, for the person to place, because the text around them is no longer known. */
function nearItsPlace(edits: ChangeSet, doc: Text): ChangeSet | undefined {
  const words = wordsOf(edits)
  let place = doc.length
  edits.iterChangedRanges((from) => (place = Math.min(place, from)))
  return words.length
    ? ChangeSet.of({ from: doc.lineAt(place).to, insert: Text.of(['', ...words.join('\n').split('\n')]) }, doc.length)
    : undefined
}

function wordsOf(changes: ChangeSet): string[] {
  const words: string[] = []
  changes.iterChanges((_from, _to, _newFrom, _newTo, inserted) => words.push(inserted.toString()))
  return words.filter((text) => text.trim())
}

const EXCERPT_CHARS = 60

/** The beginning of the text that the changes insert. */
export function excerptOf(changes: ChangeSet): string {
  const words = (wordsOf(changes).at(0) ?? '').trim().replace(/\s+/g, ' ')
  return words.length > EXCERPT_CHARS ? `${words.slice(0, EXCERPT_CHARS).toWellFormed().trimEnd()}…` : words
}
