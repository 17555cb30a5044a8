import { getSearchQuery, type SearchQuery } from '@codemirror/search'
import { EditorSelection, type EditorState, type SelectionRange } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

/** The result of a search in the whole file. */
export type CodeFind = {
  query: SearchQuery
  matches: number
  /** The number of the match that is selected, from 1, or 0 if none is. */
  active: number
  /** The offset of each match. */
  starts: readonly number[]
  readOnly: boolean
}

export function readCodeFind(state: EditorState): CodeFind {
  const query = getSearchQuery(state)
  const { from, to } = state.selection.main
  const starts: number[] = []
  let active = 0
  if (query.valid)
    for (const match of matchesOf(query, state)) {
      starts.push(match.from)
      if (match.from === from && match.to === to) active = starts.length
    }
  return { query, matches: starts.length, active, starts, readOnly: state.readOnly }
}

function* matchesOf(query: SearchQuery, state: EditorState, from?: number) {
  const cursor = query.getCursor(state, from)
  for (let next = cursor.next(); !next.done; next = cursor.next()) yield next.value
}

/** Keeps a few lines around the match visible. */
export const scrollToMatch = (match: SelectionRange) => EditorView.scrollIntoView(match, { y: 'nearest', yMargin: 80 })

/** Selects the first match at or after an offset, or else the first in the file. */
export function selectMatchFrom(view: EditorView, offset: number): void {
  const { state } = view
  const query = getSearchQuery(state)
  if (!query.valid) return
  const match = matchesOf(query, state, offset).next().value ?? matchesOf(query, state).next().value
  if (!match) return
  const selection = EditorSelection.range(match.from, match.to)
  view.dispatch({ effects: scrollToMatch(selection), selection: EditorSelection.create([selection]), userEvent: 'select.search' })
}
