import { Plugin, PluginKey, type EditorState, type Transaction } from '@milkdown/kit/prose/state'

/** The slash and the letters after it, up to the caret. */
export type SlashRange = { from: number; to: number; query: string; atStart: boolean }
export type SlashMenu = {
  /** Undefined while the menu is closed. */
  menu?: SlashRange
  index: number
  /** Whether the person has moved through the entries with the arrow keys. */
  isStepped?: boolean
  /** Whether to scroll the highlighted entry into view. */
  scroll: boolean
}
export type SlashMenuMeta =
  | { type: 'close' }
  | { type: 'hover'; index: number }
  | { type: 'step'; direction: 1 | -1; count: number; from?: number }

export const CLOSED: SlashMenu = { index: 0, scroll: false }
const CHIP = '\uFFFC'
const QUERY = /^[\p{L}\p{N}_:-]*$/u

export const slashMenuKey = new PluginKey<SlashMenu>('slash-menu')

export const slashMenuPlugin = new Plugin<SlashMenu>({
  key: slashMenuKey,
  state: { init: () => CLOSED, apply: (transaction, menu, _, state) => nextSlashMenu(menu, transaction, state) },
})

const isSlashMenuMeta = (meta: unknown): meta is SlashMenuMeta => typeof meta === 'object' && meta !== null && 'type' in meta

export function nextSlashMenu(previous: SlashMenu, transaction: Transaction, state: EditorState): SlashMenu {
  const meta: unknown = transaction.getMeta(slashMenuKey)
  if (!isSlashMenuMeta(meta)) {
    // The editor also redraws its own decorations, without any change by the person.
    if (!transaction.docChanged && !transaction.selectionSet) return previous
    const menu = slashRangeAt(state)
    return menu ? { menu, index: 0, scroll: true } : CLOSED
  }
  if (meta.type === 'close') return CLOSED
  if (!previous.menu) return previous
  if (meta.type === 'hover') return { ...previous, index: meta.index, scroll: false }
  const { count, direction, from = direction > 0 ? -1 : count } = meta
  if (count === 0) return previous
  return { ...previous, index: (from + direction + count) % count, isStepped: true, scroll: true }
}

export function slashRangeAt({ doc, selection }: EditorState): SlashRange | undefined {
  const { $head, empty, head } = selection
  if (!empty) return undefined
  const line = $head.parent.textBetween(0, $head.parentOffset, undefined, CHIP)
  const slash = line.lastIndexOf('/')
  const query = line.slice(slash + 1)
  if (slash < 0 || !QUERY.test(query) || /\S/.test(line[slash - 1] ?? ' ')) return undefined
  const from = head - query.length - 1
  return { from, to: head, query, atStart: doc.textBetween(0, from, '\n', CHIP).trim() === '' }
}
