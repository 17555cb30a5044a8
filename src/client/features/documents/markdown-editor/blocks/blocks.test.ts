/*
 * Checks the block commands on an editor without a browser, by comparing Markdown before and
 * after. `write` parses a text and turns its "^" marks into a caret or selection, `target` or
 * `selectedBlocks` finds the blocks there, a command changes them, and `written` gives the
 * Markdown back. The tests share one view, so a test that uses it has to call `write` first.
 * Targets hold positions in the current document and are therefore looked up again after each
 * change.
 */
import type { EditorView } from '@milkdown/kit/prose/view'
import { TextSelection } from '@milkdown/kit/prose/state'
import { expect, test } from 'vitest'
import { headlessEditor } from '../sync/headless-editor.fixture.ts'
import type { BlockKind } from './block-kinds.ts'
import { calloutOf } from './callouts.ts'
import { duplicate, moveBlocks, moveTo, remove, targetAround, selectedBlocks, turnAllInto, turnInto } from './change-block.ts'

const headless = await headlessEditor()
const { editor, view } = headless
// Only a real page has a focus.
const page = Object.assign(view, { focus() {} }) as unknown as EditorView

/** Shows a text with the caret at "^". With two of them, selects the text between. */
function write(markdown: string) {
  headless.show(editor.parse(markdown))
  // Each round removes one mark. Without marks, the selection stays as `show` left it.
  for (const _ of markdown.match(/\^/g) ?? []) {
    let at = -1
    view.state.doc.descendants((node, pos) => {
      if (at < 0 && node.text?.includes('^')) at = pos + node.text.indexOf('^')
    })
    const { anchor } = view.state.selection
    // True only in the second of two rounds: one mark is left in the document, while the source
    // had two. The anchor is then the caret from the first round. It lies before the second mark,
    // so deleting that mark doesn't shift it.
    const isSecond = view.state.doc.textContent.split('^').length === 2 && markdown.split('^').length === 3
    const tr = view.state.tr.delete(at, at + 1)
    view.dispatch(tr.setSelection(isSecond ? TextSelection.create(tr.doc, anchor, at) : TextSelection.create(tr.doc, at)))
  }
}
const written = () => editor.serialize(view.state.doc.children).trim()
const target = () => {
  const found = targetAround(view.state.doc, view.state.selection.head)
  if (!found) throw new Error('No block is there.')
  return found
}

test.each(['- # a', '- > a', '- ```\n  a\n  ```', '- | a |\n  | --- |\n  | b |'])(
  'there is no empty line above what a list item begins with: %s',
  (text) => {
    write(text)
    // Goes from the document to the list to its first item, whose only child must be the heading,
    // quote, code or table itself.
    expect(view.state.doc.firstChild?.firstChild?.childCount).toBe(1)
  },
)

// An item that becomes something other than a list leaves its list, which is split around it: "b"
// of a, b, c ends up between two lists. Another kind of list instead converts the whole innermost
// list, but not the lists nested in it.
test.each<[text: string, kind: BlockKind, becomes: string]>([
  ['```\none^\ntwo\n\n```', 'h2', '## one\n\n## two\n\n##'],
  ['a^  \nb\nc', 'h2', '## a b c'],
  ['a^  \nb', 'code', '```\na\nb\n```'],
  ['**bold** ^words', 'code', '```\nbold words\n```'],
  ['^Here: ![a "map"](my%20map.png "Where") <b>now</b>', 'code', '```\nHere: ![a "map"](my%20map.png "Where") <b>now</b>\n```'],
  ['- a\n- b^\n- c', 'text', '- a\n\nb\n\n- c'],
  ['1. a^\n2. b', 'h1', '# a\n\n1. b'],
  ['- a\n- b^\n  - deep\n- **c**', 'ordered', '1. a\n2. b\n   - deep\n3. **c**'],
  ['- a\n  - deep^\n- b', 'ordered', '- a\n  1. deep\n- b'],
  ['- a^\n- b', 'task', '- [ ] a\n- [ ] b'],
  ['- [x] a^\n- b', 'task', '- [x] a\n- [ ] b'],
  ['- [x] a^\n- b', 'bullet', '- a\n- b'],
  ['> a^\n>\n> b', 'bullet', '- a\n- b'],
  ['> [!WARNING]\n> Hot^', 'text', 'Hot'],
  ['a ^', 'quote', '> a'],
])('%j converted to %s', (text, kind, becomes) => {
  write(text)
  turnInto(page, target(), kind)
  expect(written()).toBe(becomes)
})

// `near` is a position between top-level blocks. In the first case "one" takes up 5 positions, so
// 5 is just before the list, and the item goes to 6, inside it. In the last case a paragraph
// follows position 0, so the item gets a list of its own.
test.each<[text: string, near: number, becomes: string]>([
  ['one\n\n1. a\n2. b^\n3. c', 5, 'one\n\n1. b\n2. a\n3. c'],
  ['1. a\n2. b^\n\nx\n\n- c', 0, '1. b\n2. a\n\nx\n\n- c'],
  ['x\n\n1. a\n2. b^', 0, '1. b\n\nx\n\n1. a'],
])('an item of %j that is dropped next to a list belongs to it', (text, near, becomes) => {
  write(text)
  moveTo(page, target(), near)
  expect(written()).toBe(becomes)
})

// A selection from a paragraph into a list takes the whole list, including "deep". The horizontal
// line separates two runs, which become two quotes.
test.each<[text: string, kind: BlockKind, becomes: string]>([
  ['a^a\n\n# b\n\n- c^c\n  - deep', 'bullet', '- aa\n- b\n- cc\n  - deep'],
  ['a^a\n\nbb\n\n***\n\nc^c', 'quote', '> aa\n>\n> bb\n\n---\n\n> cc'],
  ['- a\n- b^b\n- c^c\n- d', 'quote', '- a\n\n> bb\n>\n> cc\n\n- d'],
])('the selected blocks of %j converted to %s', (text, kind, becomes) => {
  write(text)
  turnAllInto(page, selectedBlocks(view.state), kind)
  expect(written()).toBe(becomes)
})

test('moved blocks keep the caret, copies get their own ids, and the last item removes its list', () => {
  write('a\n\nb^b\n\nc')
  expect(moveBlocks(page, [target()], 1)).toBe(true)
  // No block follows any more, so nothing is moved.
  expect(moveBlocks(page, [target()], 1)).toBe(false)
  view.dispatch(view.state.tr.insertText('!'))
  expect(written()).toBe('a\n\nc\n\nb!b')
  duplicate(page, target())
  // The caret is in the copy after `duplicate`. The first move takes the copy above the original,
  // the second above "c".
  moveBlocks(page, [target()], -1)
  moveBlocks(page, [target()], -1)
  expect(written()).toBe('a\n\nb!b\n\nc\n\nb!b')

  write('a\n\n- b^')
  remove(page, target())
  expect(written()).toBe('a')
  // Removing the list put the caret into "a". Once that is removed too, the document still
  // contains one block.
  remove(page, target())
  expect(view.state.doc.childCount).toBe(1)
})

test('a selection includes items of one list, and complete blocks beyond it', () => {
  const picked = () => selectedBlocks(view.state).map(({ node }) => node.textContent)
  write('- a\n- b^b\n- c^c\n- d')
  expect(picked()).toEqual(['bb', 'cc'])
  write('- a\n- b^b\n\nc\n\nd^d\n\ne')
  // The ends have different parents here, so the list counts as one block and its text is "a" and
  // "bb" joined.
  expect(picked()).toEqual(['abb', 'c', 'dd'])
})

// Case doesn't matter and text may follow on the same line, but the marker must be of a known kind
// and be the very first text of an opening paragraph.
test.each([
  ['> [!Tip] now', 'tip'],
  ['> [!WARNING]\n> Hot', 'warning'],
  ['> [!danger]\n> Hot', undefined],
  ['> **x** [!note]', undefined],
  ['> # [!note]', undefined],
])('the callout of %j is %s', (text, kind) => {
  expect(calloutOf(editor.parse(text).child(0), 0)?.kind).toBe(kind)
})
