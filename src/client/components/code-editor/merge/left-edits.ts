import { ChangeSet, Text } from '@codemirror/state'
import type { UnsavedEdits } from '../../../lib/live-files/unsaved-edits.ts'
import { textForm } from '../text-form.ts'
import { changesBetween } from './line-diff.ts'
import { rebase } from './rebase.ts'
import { sizeOf } from './written-text.ts'

/**
 * What an earlier editor of a file left unsaved, as changes to the document that shows the file now. Nothing when the file has it
 * after all, or when its place is no longer known.
 */
export function changesLeft(left: UnsavedEdits, doc: Text, disk: { text: string; version: string }): ChangeSet | undefined {
  const base = left.base ?? (left.baseVersion === disk.version ? disk.text : undefined)
  if (base === undefined) return undefined
  const { body, lineBreak } = textForm(base)
  const before = Text.of(body.split(lineBreak))
  const edits = ChangeSet.fromJSON(left.edits)
  if (edits.length !== before.length) return undefined
  const [now, then] = [doc, before].map(String)
  const since = changesBetween(then, now, '\n')
  // The save may have reached the file in the last moment.
  const isThere = sizeOf(changesBetween(edits.apply(before).toString(), now, '\n')) <= sizeOf(since)
  return isThere ? undefined : rebase(since, edits).unsaved
}

const EXCERPT_CHARS = 60

/** The first words that changes put in. */
export function excerptOf(changes: ChangeSet): string {
  let words = ''
  changes.iterChanges((_from, _to, _newFrom, _newTo, inserted) => (words ||= inserted.toString().trim().replace(/\s+/g, ' ')))
  return words.length > EXCERPT_CHARS ? `${words.slice(0, EXCERPT_CHARS).toWellFormed().trimEnd()}…` : words
}
