import { InputRule } from '@milkdown/kit/prose/inputrules'
import { keymap } from '@milkdown/kit/prose/keymap'
import { liftListItem, sinkListItem } from '@milkdown/kit/prose/schema-list'
import { Plugin, TextSelection, type Command } from '@milkdown/kit/prose/state'
import { isInTable } from '@milkdown/kit/prose/tables'
import { $inputRule, $prose } from '@milkdown/kit/utils'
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

/** A marker typed at the start of an item, out of habit, is the one that it already has. */
export const typedMarker = $prose(
  () =>
    new Plugin({
      props: {
        handleTextInput({ dispatch, state }, _from, to, text) {
          const { $from, empty } = state.selection
          const item = $from.depth > 2 ? $from.node(-1) : undefined
          if (text !== ' ' || !empty || item?.type.name !== 'list_item' || $from.index(-1) > 0) return false
          const isOrdered = $from.node(-2).type.name === 'ordered_list'
          const before = $from.parent.textBetween(0, $from.parentOffset, undefined, ' ')
          if (!(isOrdered ? /^\d+[.)]$/ : /^[-*+]$/).test(before)) return false
          dispatch(state.tr.delete($from.start(), to))
          return true
        },
      },
    }),
)

/** Typing three dashes inserts a horizontal line, and the text continues below it. */
export const typedDivider = $inputRule(
  () =>
    new InputRule(/^(?:---|___\s|\*\*\*\s)$/, ({ doc, schema: { nodes }, tr }, _match, from, to) => {
      const $from = doc.resolve(from)
      const index = $from.index(-1)
      if ($from.parent.type !== nodes.paragraph || !$from.node(-1).canReplaceWith(index, index + 1, nodes.hr)) return null
      const start = $from.before()
      // The text after the caret moves to the new line.
      const rest = $from.parent.copy($from.parent.content.cut(doc.resolve(to).parentOffset))
      tr.replaceWith(start, $from.after(), [nodes.hr.create(), rest])
      return tr.setSelection(TextSelection.create(tr.doc, start + 2))
    }),
)
