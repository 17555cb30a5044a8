import { keymap } from '@milkdown/kit/prose/keymap'
import { liftListItem, sinkListItem } from '@milkdown/kit/prose/schema-list'
import type { Command } from '@milkdown/kit/prose/state'
import { isInTable } from '@milkdown/kit/prose/tables'
import { $prose } from '@milkdown/kit/utils'
import { moveBlocks, selectedBlocks } from './change-block.ts'

const move =
  (step: -1 | 1): Command =>
  (state, _dispatch, view) => {
    const targets = selectedBlocks(state)
    return !!view && targets.length > 0 && moveBlocks(view, targets, step)
  }

/** Tab indents a list item. At the start of another line there is nothing to indent, and the keyboard stays in the text. */
const indent: Command = (state, dispatch) => {
  const { $from, empty } = state.selection
  if (isInTable(state)) return false
  return sinkListItem(state.schema.nodes.list_item)(state, dispatch) || !empty || $from.parentOffset === 0
}
const outdent: Command = (state, dispatch) => {
  if (isInTable(state)) return false
  liftListItem(state.schema.nodes.list_item)(state, dispatch)
  return true
}

/**
 * The selected blocks move with the shortcut that moves lines in code editors. Keys that align or underline text or type a sign in word
 * processors do nothing. The library would turn words into code, and the browser would underline them.
 */
export const blockKeys = $prose(() =>
  keymap({
    'Alt-ArrowUp': move(-1),
    'Alt-ArrowDown': move(1),
    Tab: indent,
    'Shift-Tab': outdent,
    'Mod-Alt-c': () => true,
    'Mod-e': () => true,
    'Mod-u': () => true,
  }),
)
