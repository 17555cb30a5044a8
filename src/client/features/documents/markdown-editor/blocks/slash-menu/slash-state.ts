import { PluginKey, TextSelection, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { slashItems, type SlashItem } from './slash-items.ts'

/** The menu of a line that starts with a slash. It exists while the caret stays at the end of that line. */
export type SlashState = {
  /** Where the line's text starts. */
  from: number
  /** The search text after the slash. */
  query: string
  items: readonly SlashItem[]
  active: number
  isOpen: boolean
  /** Set when the menu was opened in an empty line, without a slash. It closes as soon as the person writes there. */
  isAsked: boolean
}

export const SLASH_KEY = new PluginKey<SlashState | undefined>('slash-menu')

type Order = { open?: true; close?: true; active?: number }
export const ordered = (tr: Transaction, order: Order): Transaction => tr.setMeta(SLASH_KEY, order)

export function nextSlashState(tr: Transaction, before: SlashState | undefined, { selection }: EditorState): SlashState | undefined {
  const order = (tr.getMeta(SLASH_KEY) ?? {}) as Order
  if (!tr.docChanged && !tr.selectionSet && !tr.getMeta(SLASH_KEY)) return before
  const line = lineOf(selection)
  if (!line) return undefined
  const isSame = before !== undefined && tr.mapping.map(before.from, -1) === line.from
  const isAsked = order.open ?? (isSame && before.isAsked && !line.text)
  if (!isAsked && !line.text.startsWith('/')) return undefined
  // A pasted path, or a line that the caret moves to, doesn't open the menu.
  const isTyped = tr.docChanged && tr.getMeta('addToHistory') !== false && line.text === '/'
  if (!isAsked && !isSame && !isTyped) return undefined

  const query = line.text.slice(1)
  const isOpen = !order.close && (!isSame || order.open || before.isOpen)
  if (isSame && query === before.query) return { ...before, from: line.from, active: order.active ?? before.active, isAsked, isOpen }
  return { from: line.from, query, items: slashItems(query), active: 0, isAsked, isOpen }
}

/** The text of the caret's line, if the line contains only text, the caret is at its end, and another block can replace it. */
function lineOf(selection: EditorState['selection']): { from: number; text: string } | undefined {
  const { $from, empty } = selection
  const { parent } = $from
  if (!(selection instanceof TextSelection) || !empty || parent.type.name !== 'paragraph') return undefined
  if ($from.parentOffset !== parent.content.size || parent.childCount > 1 || parent.firstChild?.isText === false) return undefined
  return $from.node(-1).type.name.startsWith('table') ? undefined : { from: $from.start(), text: parent.textContent }
}
