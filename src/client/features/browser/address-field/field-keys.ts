import type { FieldEvent } from './field-state.ts'
import type { OfferedRows, OmnibarRow } from './rows.tsx'

type FieldNow = OfferedRows & {
  highlight: number
  /** Whether the caret is right before the completion. */
  isAtEnd: boolean
  isPath: (words: string) => boolean
  query: string
  /** Whether the tab shows something, whose name the field returns to. */
  rests: boolean
  typed: string
}

/** What a key does in the field. Undefined leaves the key to the browser. */
type KeyStep =
  | FieldEvent
  | { type: 'run'; row: OmnibarRow }
  | { type: 'openPath'; words: string }
  /** Returns the focus to the screen. */
  | { type: 'leave' }
  | { type: 'nothing' }

export function keyStep(key: string, hasShift: boolean, now: FieldNow): KeyStep | undefined {
  const { completion, highlight, query, rests, rows, typed } = now
  const isPicked = highlight > 0
  const row = rows.at(highlight)
  switch (key) {
    case 'ArrowDown':
      return { type: 'highlight', index: Math.max(0, Math.min(highlight + 1, rows.length - 1)) }
    case 'ArrowUp':
      return { type: 'highlight', index: Math.max(0, highlight - 1) }
    case 'ArrowRight':
    case 'End':
      if (!completion || isPicked) return undefined
      return { type: 'take', query: typed + completion }
    case 'Backspace':
    case 'Delete':
      // The completion goes first, as if it were selected.
      return completion && now.isAtEnd ? { type: 'revert' } : undefined
    case 'Enter':
      if (typed.trim()) {
        if (row) return { type: 'run', row }
        return now.isPath(typed) ? { type: 'openPath', words: typed } : { type: 'nothing' }
      }
      if (now.isPath(query)) return { type: 'openPath', words: query }
      return rests ? { type: 'leave' } : { type: 'nothing' }
    case 'Escape':
      if (isPicked || completion) return { type: 'revert' }
      return rests ? { type: 'leave' } : { type: 'clear' }
    case 'Tab':
      if (hasShift || row?.fill === undefined || row.fill === query) return undefined
      return { type: 'take', query: row.fill }
    default:
      return undefined
  }
}
