import { PluginKey, TextSelection, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { slashItems, type SlashItem } from './slash-items.ts'

/** The menu of a line that begins with a slash. It lasts as long as the caret stays at that line's end. */
export type SlashState = {
  /** Where the line's text begins. */
  from: number
  /** What the person looks for: the text behind the slash. */
  query: string
  /** What is offered for it. */
  items: readonly SlashItem[]
  active: number
  isOpen: boolean
  /** It was asked for in an empty line, where no slash stands. */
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
  const isAsked = order.open ?? (isSame && before.isAsked && !line.text.startsWith('/'))
  if (!isAsked && !line.text.startsWith('/')) return undefined
  // A path that is pasted, or a line that the caret comes to, is no search.
  const isTyped = tr.docChanged && tr.getMeta('addToHistory') !== false && line.text === '/'
  if (!isAsked && !isSame && !isTyped) return undefined

  const query = isAsked ? line.text : line.text.slice(1)
  const isOpen = !order.close && (!isSame || order.open || before.isOpen)
  if (isSame && query === before.query) return { ...before, from: line.from, active: order.active ?? before.active, isAsked, isOpen }
  return { from: line.from, query, items: slashItems(query), active: 0, isAsked, isOpen }
}

/** The text of a line that holds nothing but text up to the caret, where another block can take its place. */
function lineOf(selection: EditorState['selection']): { from: number; text: string } | undefined {
  const { $from, empty } = selection
  const { parent } = $from
  if (!(selection instanceof TextSelection) || !empty || parent.type.name !== 'paragraph') return undefined
  if ($from.parentOffset !== parent.content.size || parent.childCount > 1 || parent.firstChild?.isText === false) return undefined
  return $from.node(-1).type.name.startsWith('table') ? undefined : { from: $from.start(), text: parent.textContent }
}
