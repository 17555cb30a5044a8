import { StateEffect, StateField, type ChangeSet, type Text } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'

/** Enough for a screen. */
const FLASH_MAX_LINES = 500
/** At least as long as the highlight takes to fade. */
export const FLASH_MS = 2000

type Range = { from: number; to: number }
export const flashLines = StateEffect.define<readonly Range[]>()
export const clearLitLines = StateEffect.define()
const litLine = Decoration.line({ class: 'cm-lit-line' })

/** Highlights the lines that another writer just changed. */
export const litLines = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(lit, { changes, effects, newDoc }) {
    let next = lit.map(changes)
    for (const effect of effects) {
      if (effect.is(clearLitLines)) next = Decoration.none
      if (effect.is(flashLines)) next = Decoration.set(lineStarts(newDoc, effect.value).map((start) => litLine.range(start)))
    }
    return next
  },
  provide: (field) => EditorView.decorations.from(field),
})

function lineStarts(doc: Text, ranges: readonly Range[]): number[] {
  const starts = new Set<number>()
  for (const { from, to } of ranges) {
    const last = doc.lineAt(Math.min(to, doc.length)).number
    for (let number = doc.lineAt(Math.min(from, doc.length)).number; number <= last && starts.size < FLASH_MAX_LINES; number++)
      starts.add(doc.line(number).from)
  }
  return Array.from(starts).toSorted((one, other) => one - other)
}

/** The ranges of new text after the changes. */
export function changedRanges(changes: ChangeSet): Range[] {
  const ranges: Range[] = []
  changes.iterChangedRanges((_from, _to, from, to) => ranges.push({ from, to }))
  return ranges
}
