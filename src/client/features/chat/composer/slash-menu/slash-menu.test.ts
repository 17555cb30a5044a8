/*
 * Tests the slash menu's logic without a view: finding the slash word before the caret, stepping
 * and closing, matching entries, and deciding what Enter picks. Most cases start from a plain text
 * that `at` turns into an editor state.
 */
import { EditorState, Selection } from '@milkdown/kit/prose/state'
import { expect, test } from 'vitest'
import { promptDocFromText } from '../prompt-document/prompt-text.ts'
import { highlightedPlace, matchComposerActions, matchSkills, menuEntries, rangesOverPlainName } from './entries.ts'
import { CLOSED, nextSlashMenu, slashMenuKey, slashRangeAt, type SlashMenuMeta } from './slash-range.ts'

/**
 * The caret goes to the end, because slashRangeAt looks back from there.
 */
const at = (text: string) => {
  const doc = promptDocFromText(text)
  return EditorState.create({ doc, selection: Selection.atEnd(doc) })
}

// The last slash of the line counts, and only a blank or the line's start may precede it. So
// "/a/b" fails at its second slash, and "/a " fails because a space can't be part of the query.
// Blank lines before the slash still count as the start.
test.each([
  ['/', { query: '', atStart: true }],
  ['go /mine:a-b', { query: 'mine:a-b', atStart: false }],
  ['go\n/x', { query: 'x', atStart: false }],
  ['\n /x', { query: 'x', atStart: true }],
  ['a/b', undefined],
  ['/a/b', undefined],
  ['/a ', undefined],
  ['[/x](skill:x)/', undefined],
])('the slash command at the end of %j', (text, range) => {
  const found = slashRangeAt(at(text))
  expect(found && { query: found.query, atStart: found.atStart }).toEqual(range)
})

test('the selection wraps around, and the closed menu opens again with the next letter', () => {
  const state = at('/a')
  const told = (menu: typeof CLOSED, meta: SlashMenuMeta) => nextSlashMenu(menu, state.tr.setMeta(slashMenuKey, meta), state)
  const open = nextSlashMenu(CLOSED, state.tr.insertText('a'), state)
  // (0 - 1 + 3) % 3 is 2. Without `from`, a step down starts at -1 and lands on 0, and a step up
  // starts at 3 and lands on 2.
  expect(told(open, { type: 'step', direction: -1, count: 3, from: 0 }).index).toBe(2)
  expect(([1, -1] as const).map((direction) => told(open, { type: 'step', direction, count: 3 }).index)).toEqual([0, 2])
  expect(told(open, { type: 'step', direction: 1, count: 0 })).toBe(open)
  const closed = told(open, { type: 'close' })
  expect(nextSlashMenu(closed, state.tr.setMeta('other', 1), state)).toBe(closed)
  // The query is still "a", because the range is read from the given state, which lacks the "b".
  // The changed document alone reopens the menu.
  expect(nextSlashMenu(closed, state.tr.insertText('b'), state).menu?.query).toBe('a')
})

test('a match in the name of a skill’s source finds the skill, and marks nothing in its name', () => {
  const skill = { id: 'team:plan', name: 'plan', qualifiedName: 'team:plan', aliases: [], description: 'Plans a week' }
  // "team" matches [0, 4] of the qualified name. Less the prefix of 5, that ends before the plain
  // name begins, so it is dropped.
  expect(matchSkills([skill], 'team')).toEqual([{ skill, nameRanges: undefined, descriptionRanges: undefined }])
  expect(matchSkills([skill], 'plan')[0].nameRanges).toEqual([0, 4])
  expect(rangesOverPlainName([2, 7], 5)).toEqual([0, 2])
})

// A better match could move "File" to the front, so the original order has to be restored after
// the search.
test('the composer’s actions keep their order', () => {
  const actions = ['Add a file', 'File', 'Other'].map((label) => ({ label, icon: undefined as never, onSelect() {} }))
  expect(matchComposerActions(actions, 'file').map(({ action }) => action.label)).toEqual(['Add a file', 'File'])
})

// Only the second text gives nothing: its slash comes after words, and "tmp" matches just the
// description. An empty query has no ranges, so "now /" still offers the skill.
test('a path at the end of a message selects no skill that only describes such files', () => {
  const skill = { id: 'tidy', name: 'tidy', qualifiedName: 'tidy', aliases: [], description: 'Clears tmp folders' }
  const offered = (text: string) => menuEntries(slashRangeAt(at(text))!, { skills: [skill] }).length
  expect(['/tmp', 'save it in /tmp', 'now /tid', 'now /'].map(offered)).toEqual([1, 0, 1, 1])
})

// After other words, it takes two letters that begin the name, in either case. "l" is too short,
// and "et" is only inside "letters".
test.each([
  ['/', 0],
  ['rm -rf /', undefined],
  ['rm -rf /l', undefined],
  ['write /LE', 0],
  ['write /et', undefined],
])('Enter after %j picks an entry only if the person means one', (text, place) => {
  const skill = { id: 'letters', name: 'letters', qualifiedName: 'letters', aliases: [], description: '' }
  const menu = slashRangeAt(at(text))!
  const entries = menuEntries(menu, { skills: [skill] })
  expect(entries).toHaveLength(1)
  expect(highlightedPlace({ menu, index: 0, scroll: true }, entries)).toBe(place)
  // Once the person has used the arrow keys, the entry counts in every row.
  expect(highlightedPlace({ menu, index: 0, isStepped: true, scroll: true }, entries)).toBe(0)
})
