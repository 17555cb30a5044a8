/*
 * Checks the text a model reads after a page change, from folding a snapshot's closed selects,
 * through cutting deltas and full snapshots to size, to the final message about the page. Small
 * builders make snapshot and delta output, so each case differs from a valid one in a single
 * respect. The long inputs are sized to overflow the character budgets of the parser, and the
 * expected omission counts are worked out from the lines that were kept.
 */
import { expect, test } from 'vitest'
import { pageAfterText } from '../../../src/shared/browser/page-after.ts'
import { parseFollowUpSnapshot } from './follow-up-snapshot.ts'
import { foldSnapshotText } from './snapshot-tree.ts'

/**
 * Names contain a comma and escaped quotes, so folding has to decode them rather than split on
 * punctuation. Refs start at e10 to stay clear of e1 to e3, which `select` uses.
 */
const options = (count: number, attributes = '') =>
  Array.from({ length: count }, (_, index) => `  - option "Size ${index}, \\"wide\\"" [${attributes}ref=e${index + 10}]`)
const select = (state: string, lines: string[]) =>
  ['- button "Save \\"all\\"" [ref=e1]', `- combobox "Size" [${state}ref=e2]: Size 1`, ...lines, '- link "More" [ref=e3]'].join('\n')

// Folding drops the options' refs, so the model must be able to choose by name alone. Each text in
// `left` breaks one condition for that and has to come back unchanged: an open or unknown state,
// no options, a repeated or missing name, a repeated ref, an option nested too deep, another role,
// or a value that runs over two lines.
test('a closed select takes one line if its options can be distinguished', () => {
  expect(foldSnapshotText(select('expanded=false, ', [...options(2), '  - option "Last" [disabled, ref=e30]']))).toBe(
    select('expanded=false, ', ['  - 3 options, chosen with `select @e2 <name>`: Size 0, "wide", Size 1, "wide", Last [disabled]']),
  )
  const left = [
    select('expanded=true, ', options(9)),
    select('', options(9)),
    select('expanded=false, ', []),
    select('expanded=false, ', ['  - option "A" [ref=e10]', '  - option "B" [ref=e11]']), // Folding these would make the text longer.
    select('expanded=false, ', [...options(9), '  - option "Size 0, \\"wide\\"" [ref=e40]']),
    select('expanded=false, ', [...options(9), '  - option [ref=e40]']),
    select('expanded=false, ', [...options(9), '  - option "Same ref" [ref=e10]']),
    select('expanded=false, ', [...options(9), '      - option "Too deep" [ref=e40]']),
    select('expanded=false, ', options(9)).replace('combobox', 'listbox'),
    `${select('expanded=false, ', options(9))}\n- textbox "Notes" [ref=e50]: one\ntwo`,
  ]
  for (const text of left) expect(foldSnapshotText(text)).toBe(text)
})

/**
 * Indented like real JSON output, so the first line is a lone brace and the parser has to
 * recognize a delta from that.
 */
const delta = (changes: object[], lines: string[]) =>
  `${JSON.stringify({ baseRevision: 2, changes, kind: 'delta', revision: 3, treeChange: { deleteCount: 1, lines, startLine: 4 } }, null, 2)}\n`
const added = (index: number) => ({ op: 'add', ref: `@e${index}`, node: { name: `Row ${index} of a long table`, role: 'button' } })
const read = (output: string) => parseFollowUpSnapshot(output, 'click')

test('the output after a change is as short as possible', () => {
  expect(read('unchanged (revision 2)\n')).toEqual({ after: 'click', kind: 'unchanged', text: '' })
  // A page without controls gives undefined rather than an empty text, so that nothing is
  // reported.
  for (const nothing of ['', '\n', '(no interactive elements)\n']) expect(read(nothing)).toBeUndefined()
  // Element 7 is both a change and a tree line, yet appears once, because a tree within budget
  // replaces the summary.
  expect(read(delta([{ op: 'remove', ref: '@e5' }, added(7)], ['- button "Row 7" [ref=e7]']))).toEqual({
    after: 'click',
    kind: 'delta',
    text: 'No longer on the page: @e5\n- button "Row 7" [ref=e7]',
  })
  const gone = Array.from({ length: 100 }, (_, index) => ({ op: 'remove', ref: `@e${index + 100}` }))
  // Each ref takes 5 characters plus 2 for the separator, so 57 refs make 397 characters and a
  // 58th would pass 400. The line therefore ends with 43 more.
  expect(read(delta(gone, []))?.text).toMatch(/^No longer on the page: @e100, [^\n]*, and \d+ more$/)

  const rows = Array.from({ length: 200 }, (_, index) => index)
  // The first has the field spelled out, the second relies on `name` as the default and has null
  // for a value.
  const renamed = [
    { op: 'replace', ref: '@e1', field: 'name', value: 'Undo' },
    { op: 'replace', ref: '@e2', value: null },
  ]
  // The 200 tree lines have at least 41 characters each, over 8000 in all, so the 4000 budget
  // forces the summary of changes.
  const long = read(
    delta(
      [...renamed, ...rows.map(added)],
      rows.map((row) => `- button "Row ${row} of a long table" [ref=e${row}]`),
    ),
  )
  const shown = long?.text.split('\n') ?? []
  expect(shown.slice(0, 3)).toEqual(['- @e1 name is now "Undo"', '- @e2 name is now empty', '- button "Row 0 of a long table" [ref=e0]'])
  // The summary has 202 lines, 2 renames and 200 additions. Nothing was removed, so no extra line
  // distorts the count.
  expect(long).toMatchObject({ kind: 'delta', summarized: true, omittedLines: 202 - shown.length })

  const whole = read(rows.map((row) => `- button "A row with ${'very '.repeat(20)}long words ${row}" [ref=e${row}]`).join('\n'))
  expect(whole).toMatchObject({ kind: 'full', omittedLines: 200 - (whole?.text.split('\n').length ?? 0) })
  // An opening brace alone doesn't make a delta: JSON of another shape is passed on as a full
  // snapshot.
  expect(read('{"an": "answer"}')).toEqual({ after: 'click', kind: 'full', text: '{"an": "answer"}' })
})

test('the model is told which page it is, what the page said, and what else it can read', () => {
  const page = { after: 'click', title: 'Order', url: 'https://a.example/' }
  expect(pageAfterText({ ...page, kind: 'delta', said: 'Saved', text: '- button "Undo" [ref=e7]' }).split('\n')).toEqual([
    expect.stringMatching(
      /^Page after `click` on "Order", https:\/\/a\.example\/ \(`agent-browser snapshot -i --delta`, run for you\): only/,
    ),
    "The page's own message: Saved",
    '- button "Undo" [ref=e7]',
  ])
  // The first line, which names the page, is skipped here. Each line of `showing` becomes a list
  // item of its own.
  expect(
    pageAfterText({ ...page, kind: 'messages', showing: '3 items\nOffline', text: '' })
      .split('\n')
      .slice(1),
  ).toEqual(["The page's status texts, which may be from before this step:", '- 3 items', '- Offline'])
  expect(pageAfterText({ after: 'open', kind: 'full', omittedLines: 4, text: '- link "A" [ref=e1]' })).toMatch(
    /^Page after `open` \([^]*\n- link "A" \[ref=e1\]\n4 more lines are not shown\. Run `agent-browser snapshot -i` for all/,
  )
})
