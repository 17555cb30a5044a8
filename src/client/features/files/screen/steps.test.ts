/*
 * Exercises the step functions as plain values, without a router or a screen. The first tests read
 * steps from addresses and complete those that arrive without a layout, then a table runs intents
 * through `nextStep`. The later ones chain `sentStep`, `routedStep`, `leftStep` and `springEnded`
 * as a tab would, to check what stays on screen and which history entries are written.
 */
import { expect, test } from 'vitest'
import {
  filesStepIn,
  isSameStep,
  leftStep,
  nextStep,
  routedStep,
  sentStep,
  settleArrival,
  shownStepOf,
  springEnded,
  sprungStep,
  type FilesIntent,
  type FilesStep,
} from './steps.ts'

const home: FilesStep = { root: '~', path: 'Docs/', view: 'list' }
const columns: FilesStep = { ...home, view: 'columns' }

// The last value in a row holds only what is added to the defaults "~" and "". "constructor" is
// there because a plain lookup in an object would find it on the prototype, so the reader has to
// check own keys.
test.each([
  ['a name of digits', { root: '~', path: '', select: 2024 }, { select: '2024' }],
  ['a name that spells a value', { select: null }, { select: 'null' }],
  ['what is no name', { select: ['a'], query: 3, source: 'yes', view: 'tiles', root: 7 }, {}],
  ['a layout that only every object has', { view: 'constructor' }, {}],
])('an address with %s can be read', (_, search, read) => {
  expect(filesStepIn(search)).toEqual({ root: '~', path: '', ...read })
})

// The selection is a listing path, so it has "/" between names even where the folder's own path
// uses backslashes. A file outside the tree leaves nothing selected, but the tree still becomes
// the root.
test.each([
  ['/home/ann/Docs', '/home/ann/Docs/plans/a.md', 'plans/a.md'],
  ['C:\\Users\\ann', 'C:\\Users\\ann\\plans\\a.md', 'plans/a.md'],
  ['/home/ann/Docs', '/tmp/a.md', undefined],
])('a file that opens next to %s is selected there', (tree, file, select) => {
  // The callback answers "icons" only for the tree, which proves that the layout is looked up for
  // the new root and not for "~". The old path "x/" must give way to "".
  const settled = settleArrival({ root: '~', path: 'x/', file, tree }, (root) => (root === tree ? 'icons' : 'table'))
  expect(settled).toEqual({ root: tree, path: '', file, tree, view: 'icons', ...(select && { select }) })
  // A step that has a layout comes back as the same object, so settling twice changes nothing.
  expect(settleArrival(settled, () => 'list')).toBe(settled)
})

test.each<[string, FilesStep, FilesIntent & { type: Exclude<FilesIntent['type'], 'endSpring'> }, string, Partial<FilesStep>]>([
  [
    'walking keeps the open file',
    { ...home, file: '/a', query: 'x', select: 's' },
    { type: 'walk', path: 'D/' },
    'push',
    { path: 'D/', file: '/a' },
  ],
  [
    'the source of the open file',
    { ...home, file: '/a', select: 's' },
    { type: 'showSource', file: '/a', isShown: true },
    'push',
    { file: '/a', select: 's', source: true },
  ],
  [
    'the way back from it',
    { ...home, file: '/a', source: true },
    { type: 'showSource', file: '/a', isShown: false },
    'push',
    { file: '/a' },
  ],
  [
    'the source of a file that was left',
    { ...home, file: '/b' },
    { type: 'showSource', file: '/a', isShown: true },
    'none',
    { file: '/b' },
  ],
  [
    'walking in columns opens the selected folder',
    columns,
    { type: 'walk', path: 'x/', select: 'D/E/' },
    'push',
    { path: 'D/E/', select: 'D/E/' },
  ],
  ['a row in a list', home, { type: 'select', path: 'Docs/sub/' }, 'replace', { select: 'Docs/sub/' }],
  ['a folder in columns', columns, { type: 'select', path: 'Docs/sub/' }, 'push', { path: 'Docs/sub/', select: 'Docs/sub/' }],
  ['several in columns', columns, { type: 'select', path: 'Docs/sub/', several: true }, 'replace', { select: 'Docs/sub/' }],
  ['no row', { ...columns, select: 'Docs/' }, { type: 'select', path: null }, 'replace', {}],
  ['the same row', { ...home, select: 'a' }, { type: 'select', path: 'a' }, 'none', { select: 'a' }],
  ['a new name', { ...home, select: 'Docs/a' }, { type: 'rename', from: 'Docs/a', to: 'Docs/b' }, 'replace', { select: 'Docs/b' }],
  [
    'a new name for a folder above',
    { ...columns, path: 'Docs/sub/', select: 'Docs/sub/a' },
    { type: 'rename', from: 'Docs/', to: 'Texts/' },
    'replace',
    { path: 'Texts/sub/', select: 'Texts/sub/a' },
  ],
  [
    'out of columns, on a folder',
    { ...columns, select: 'Docs/', query: 'q' },
    { type: 'setLayout', view: 'list' },
    'replace',
    { view: 'list' },
  ],
  [
    'into columns, on a folder',
    { ...home, select: 'Docs/s/' },
    { type: 'setLayout', view: 'columns' },
    'replace',
    { view: 'columns', path: 'Docs/s/', select: 'Docs/s/' },
  ],
  [
    'an open file',
    { ...home, source: true },
    { type: 'openFile', file: '/f', select: 'Docs/f', tree: '/t' },
    'push',
    { file: '/f', select: 'Docs/f', tree: '/t' },
  ],
  [
    'the file on screen, opened from another folder',
    { ...home, file: '/f', tree: '/t' },
    { type: 'openFile', file: '/f', select: 'Docs/f', tree: '/u' },
    'replace',
    { file: '/f', select: 'Docs/f', tree: '/u' },
  ],
  ['a closed file', { ...home, select: 'f', file: '/f', tree: '/t', version: '/v' }, { type: 'closeFile' }, 'push', { select: 'f' }],
  [
    'a folder that is gone, and what may be left of a file',
    { ...home, select: 'f', file: '/up/x/f' },
    { type: 'leaveGone', root: '/up' },
    'replace',
    { root: '/up', path: '', file: '/up/x/f' },
  ],
])('%s', (_, step, intent, write, changed) => {
  const { root, path, view } = step
  // Only root, path and layout carry over from the starting step, so a row must name any other
  // field that should remain. "a closed file" lists just `select`, which makes the row fail if
  // `file`, `tree` or `version` survives.
  expect(nextStep(step, intent)).toEqual({ step: { root, path, view, ...changed }, write })
})

test('a drag that opens folders adds one entry, and only if it drops there', () => {
  // `sprungStep` has to run before `sentStep`: it remembers the step on screen, which would
  // otherwise already be the opened folder.
  const spring = (from: ReturnType<typeof shownStepOf>, path: string) =>
    sentStep(sprungStep(from), nextStep(from.step, { type: 'spring', path }).step)
  // The second folder doesn't replace the remembered step, so `sprungFrom` still has "Docs/" while
  // the tab shows "Docs/a/b/". "Docs/a/" therefore never gets an entry.
  const deep = spring(spring(shownStepOf(home), 'Docs/a/'), 'Docs/a/b/')
  const back = { step: home, write: 'replace' }
  expect(springEnded(deep, true).writes).toEqual([back, { step: { ...home, path: 'Docs/a/b/' }, write: 'push' }])
  expect(springEnded(deep, false).writes).toEqual([back])
  expect(springEnded(shownStepOf(home), true).writes).toEqual([])
})

const at = (path: string): FilesStep => ({ ...home, path })
test('the tab’s own steps stay on screen while the router catches up, one by one or all at once', () => {
  // Now "a/" is both the routed step and the shown one, with "b/" and "a/" still pending.
  const both = sentStep(sentStep(shownStepOf(at('a/')), at('b/')), at('a/'))
  // The router may repeat the old step, stop at "b/" or deliver both. A repeated "a/" returns
  // early and leaves the pending steps alone. "b/" matches the first pending step and removes it,
  // but the screen stays at "a/". None of this counts as an arrival.
  for (const rendered of [['a/'], ['a/', 'b/'], ['b/', 'a/']]) {
    const shown = rendered.map(at).reduce(routedStep, both)
    expect([shown.step.path, shown.arrivals]).toEqual(['a/', 0])
  }
})

// Without `leftStep`, "b/" would match a pending step and "a/" would stay on screen. In the second
// case, "a/" would equal the step routed last and be ignored, which is why `leftStep` clears
// `routed` as well.
test('going back shows its target, even if the router had skipped that step', () => {
  const thereAndBack = sentStep(sentStep(shownStepOf(at('a/')), at('b/')), at('a/'))
  expect(routedStep(leftStep(thereAndBack), at('b/'))).toMatchObject({ step: { path: 'b/' }, arrivals: 1 })
  // The router hadn't shown any of these steps yet.
  expect(routedStep(leftStep(sentStep(shownStepOf(at('a/')), at('b/'))), at('a/'))).toMatchObject({ step: { path: 'a/' }, arrivals: 1 })
})

test('going back from a file to its folder selects the file that was shown last', () => {
  const began = { ...home, select: 'Docs/a.png' }
  const shown = shownStepOf({ ...home, file: '/home/ann/Docs/b.png', select: 'Docs/b.png' })
  // Nothing is pending here, so `leftStep` changes nothing. Root and path agree and only the file
  // is gone, so "Docs/b.png" replaces the older selection.
  expect(routedStep(leftStep(shown), began).step).toEqual({ ...home, select: 'Docs/b.png' })
  // With another path, the person has arrived in a different folder, and its own selection
  // "Docs/a.png" stays.
  expect(routedStep(leftStep(shown), { ...began, path: '' }).step).toEqual({ ...began, path: '' })
})

test('a step is read back from its address as it was written', () => {
  const step: FilesStep = { ...home, select: '2024', query: 'true', file: '/a b+c', source: true }
  // The number 2024 stands for what the router makes of the name "2024". It has to become text
  // again, or the tab would take its own step for a change from outside.
  expect(isSameStep(filesStepIn({ ...step, select: 2024 }), step)).toBe(true)
})
