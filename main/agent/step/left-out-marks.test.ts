/*
 * Checks which inputs are refused for holding marks of left-out text or keys. Most marks come from
 * the functions that write them for the model, so a change of their wording that the search
 * doesn't follow fails here.
 */
import { maskCredentials } from '../../shell/output/filter-shell-output.ts'
import { redactCredential } from '../../apps/connections/redaction.ts'
import { cappedText } from '../window/clearing/carried-results.ts'
import { clearedInput } from '../window/clearing/rendered-results.ts'
import { expect, test } from 'vitest'
import { refusalForMarks } from './left-out-marks.ts'

const cleared = String(clearedInput({ content: 'x'.repeat(5800) })?.input.content)
/**
 * The third line of the shortened text is the mark itself.
 */
const shortened = cappedText('x'.repeat(900), 100).split('\n')[2]

test.each([
  ['a text that was cleared', { content: cleared }],
  ['one among other lines', { command: `cat > plan.md <<'END'\n# Plan\n  ${cleared}\r\nEND` }],
  ['one in quotes', { command: `tesselwick app mail send '{"to":["a@b.org"],"text":"${cleared}"}'` }],
  ['one that is nested', { questions: [{ text: cleared }] }],
  ['the end of a shortened result', { content: `a\n${shortened}\nb` }],
  [
    'a result that was cleared',
    { content: '[This bash result (700 characters) was cleared from context to save space. It was saved to $A/b.txt.]' },
  ],
  ['a hidden key', { content: maskCredentials('PORT=1\nexport API_KEY=abc123\nDEBUG=1') }],
  ['a hidden password in an address', { content: maskCredentials('DATABASE=postgres://ann:abc123@db/shop') }],
  ['a key that an app’s answer had', { content: redactCredential('sk-123456', 'sk-123456') }],
])('a call must not write %s, unless it stands there already', async (_, input) => {
  expect(await refusalForMarks(input, async () => undefined)).toMatch(/^The call did not run\. Its input holds `/)
  // The target now holds the same marks, so none is left to refuse.
  expect(await refusalForMarks(input, async () => JSON.stringify(input))).toBeUndefined()
})

test('what only looks similar is written', async () => {
  // The cleared mark stands in mid-sentence, with neither a line's edge nor a quote beside it, so
  // the pattern passes over it.
  const content = `He wrote ${cleared} there.\nThe witness, [REDACTED], left.\nRating=***\nTOKEN=\n***\nhttps://a.org/***@b`
  // Reading the target would reject and fail the test, so this also shows that it is read only
  // once a mark is found.
  expect(await refusalForMarks({ content }, () => Promise.reject(new Error('Not needed')))).toBeUndefined()
})
