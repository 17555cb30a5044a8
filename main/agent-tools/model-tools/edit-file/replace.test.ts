/*
 * Runs searches, edits and diffs on short worked texts and on very long ones. The tables send each
 * case through `replace` and compare the text or error that comes back. The tests of whole diffs
 * call `findReplaced` first, because `editDiff` needs the places it found. Two tests also hold the
 * work on long or repetitive texts to a time limit.
 */
import { applyPatch } from 'diff'
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { editDiff, trimDiff } from './diff.ts'
import { isDisproportionateMatch } from './disproportion.ts'
import { findReplaced, MAX_FILE_SIZE, replace, withReplaced } from './replace.ts'

const lines = (...texts: string[]) => texts.join('\n')
/**
 * `toEqual` accepts these patterns in place of a string, so the `expected` column can hold either
 * an exact result or part of an error message.
 */
const NOT_FOUND = expect.stringMatching(/not found in content/)
const SEVERAL = expect.stringMatching(/Found multiple matches/)
const TOO_LARGE = expect.stringMatching(/much larger than oldString/)

// Some rows sit at a threshold. With one of two inner lines changed, the similarity is 1/2, below
// the 0.65 of the anchor matcher, but enough for the later one that asks for half. With the only
// inner line changed it is 0/1, so nothing is found. Three unquoted lines between the anchors make
// the block too large, which is reported as such, while one unquoted line just counts as
// different.
test.each<[told: string, content: string, oldString: string, newString: string, expected: unknown]>([
  ['the exact text', 'a b c', 'b', 'x', 'a x c'],
  ['patterns and placeholders as they stand', 'cost (1+1)', '(1+1)', "$& $1 $' $$", "cost $& $1 $' $$"],
  ['lines indented in another way', lines('if a:', '    b', '    c', 'd'), lines('b', 'c'), 'x', lines('if a:', 'x', 'd')],
  ['a text with its final newline', lines('  a', '  b', 'c'), lines('a', 'b', ''), 'x', lines('x', 'c')],
  ['whole lines to give way to others, and leaves no empty one', lines('  a', '  b', 'c'), lines('a', 'b', ''), 'x\n', lines('x', 'c')],
  ['whole lines to remove, and leaves no empty one', lines('  a', '  b', 'c'), lines('a', 'b', ''), '', 'c'],
  ['other white space between words', 'const  a\t=  1', 'const a = 1', 'x', 'x'],
  ['other white space within a line', 'go( a,   b ) now', 'a, b', 'c', 'go( c ) now'],
  ['words broken into other lines', lines('a b', 'c', 'd'), lines('a', 'b c'), 'x', lines('x', 'd')],
  ['curly quotes for straight ones', lines('done.  ', 'It’s “here”'), `It's "here"`, 'x', lines('done.  ', 'x')],
  ['straight quotes for curly ones', "It's here", 'It’s here', 'x', 'x'],
  ['not the first of two that differ in their quotes alone', lines('It’s', "It's"), 'It‘s', 'x', SEVERAL],
  ['composed for decomposed letters', 'un cafe\u0301 noir', 'café', 'thé', 'un thé noir'],
  ['white space around the text', 'a word', '\n  word \n', 'x', 'a x'],
  [
    'a block with one of its two inner lines changed',
    lines('begin', 'same', 'xxxxxx', 'end', 'z'),
    lines('begin', 'same', 'yyyyyy', 'end'),
    'x',
    lines('x', 'z'),
  ],
  ['not a block whose only inner line is another', lines('begin', 'xxxxxx', 'end'), lines('begin', 'yyyyyy', 'end'), 'x', NOT_FOUND],
  ['not what is missing', 'abc', 'z', 'x', NOT_FOUND],
  ['not a text that is there twice', 'foo\nfoo', 'foo', 'x', SEVERAL],
  ['not the one of two that is indented', 'foo\n  foo\n', 'foo', 'x', SEVERAL],
  [
    'not the first of two blocks that match loosely',
    lines('if a:', '  go()', '  end()', 'if b:', '    go()', '    end()'),
    lines('go()', ' end()'),
    'x',
    SEVERAL,
  ],
  ['nothing for white space that is not there', 'abc\n\ndef', '   ', 'x', NOT_FOUND],
  ['white space that is there once', 'a   b', '   ', ' ', 'a b'],
  ['not lines that were never quoted', lines('f() {', '1', '2', '3', '}'), lines('f() {', '}'), 'x', TOO_LARGE],
  ['not two lines around one that was not quoted', lines('f() {', '1', '}'), lines('f() {', '}'), 'x', NOT_FOUND],
  ['not the same text', 'a', 'a', 'a', expect.stringMatching(/must be different/)],
  ['not an empty text', 'a', '', 'a', expect.stringMatching(/cannot be empty/)],
])('an edit finds %s', (_told, content, oldString, newString, expected) => {
  const answer = replace(content, oldString, newString)
  const told = answer.ok ? answer.value : answer.error.message
  expect(told).toEqual(expected)
})

// In the third row `x\n` isn't there exactly, so the match is `x ` without its newline. Both texts
// end in a newline, so each place takes its own newline along, and no empty lines stay behind.
test.each([
  ['a-a-a', 'a', 'aa', 'aa-aa-aa'],
  ['  x\n  x\ny', 'x\n', 'z\n', '  z\n  z\ny'],
  ['x \nx \ny', 'x\n', 'z\n', 'z\nz\ny'],
  // A search for white space once put the new text between all characters.
  ['abc', '  ', '!', undefined],
])('replaceAll changes every occurrence in %j of %j', (content, oldString, newString, expected) => {
  const answer = replace(content, oldString, newString, true)
  expect(answer.ok ? answer.value : undefined).toBe(expected)
})

test('a match is disproportionate by its lines or its length, but the exact text never is', () => {
  const long = 'x'.repeat(3000)
  expect(isDisproportionateMatch('a\nb\nc\nd\ne', 'a\nb')).toBe(true)
  // Four lines for two are still accepted; five are not.
  expect(isDisproportionateMatch('a\nb\nc\nd', 'a\nb')).toBe(false)
  expect(isDisproportionateMatch(`a\n${long}`, 'a\nb')).toBe(true)
  expect(isDisproportionateMatch(long, long)).toBe(false)
})

test('the diff of an edit anywhere in a file leads from the old text to the new one', () => {
  const content = Array.from({ length: 399 }, (_, index) => (index % 7 ? `line ${index}` : `  mark`)).join('\n')
  const edits: [string, string, boolean][] = [
    ['line 1\n', '', false],
    ['line 398', 'the end\n', false],
    ['  mark\nline 1\n', 'top\n\n', false],
    ['line 200\nline 201\nline 202', 'line 200\nnew\nline 202', false],
    ['  mark', '-- mark\n++ more', true],
    [content, '', false],
  ]
  for (const [oldString, newString, all] of edits) {
    const found = findReplaced(content, oldString, newString, all)
    if (!found.ok) throw found.error
    const diff = editDiff('./a.txt', content, found.value, newString)
    expect(diff).toMatch(/^Index: \.\/a\.txt\n={67}\n--- \.\/a\.txt\n\+\+\+ \.\/a\.txt\n@@ /)
    // The patched text must equal what the edit itself produces, so the diff can't show a change
    // other than the one made.
    expect(applyPatch(content, diff)).toBe(withReplaced(content, found.value, newString))
  }
})

test('the diff of changes all over a large file is short and quick', () => {
  // Counts the processor time of this thread in microseconds, so waiting for other programs
  // doesn't add to it. The division by 1000 below gives milliseconds.
  const began = process.threadCpuUsage()
  for (const [content, search] of [
    ['some text\n'.repeat(1_500_000), 'some'],
    ['some text;'.repeat(500_000), 'text'],
    ['some text\n'.repeat(500_000), 'some text\n'.repeat(500_000)],
  ] as const) {
    const found = findReplaced(content, search, 'x', true)
    if (!found.ok) throw found.error
    const diff = editDiff('./a.txt', content, found.value, 'x')
    expect(diff.length).toBeLessThan(500_000)
    expect(diff).toMatch(/^[^@]*@@ -1,\d+ \+1,\d+ @@\n-some text[^]*\n\+/)
  }
  expect(process.threadCpuUsage(began).user / 1000).toBeLessThan(8000)
})

test('a diff leaves out indentation that all its lines share', () => {
  const header = ['--- a', '+++ a', '@@ -1,3 +1,3 @@']
  // The first character of each line is the diff's own mark and stays. After it the lines have 4,
  // 4 and 6 spaces, so 4 are taken from each and `c` keeps 2. The blank line doesn't lower that
  // number.
  expect(trimDiff(lines(...header, '     a', '-    b', '+      c', ' '))).toBe(lines(...header, ' a', '-b', '+  c', ' '))
  // Here `--- a comment` is a removed line that starts with two dashes, not a header. It has no
  // indentation, so nothing may be cut.
  const atMargin = lines(...header, '     a', '--- a comment', '+    c')
  expect(trimDiff(atMargin)).toBe(atMargin)
})

test('in a large text, only exact matches are searched for', () => {
  // Each repetition has two characters, so the text is over the limit. In a smaller one, `a b`
  // would match `a  b` loosely.
  const content = `${'x\n'.repeat(MAX_FILE_SIZE)}  a  b`
  expect(replace(content, 'a b', 'c')).toMatchObject({ ok: false })
  expect(replace(content, 'a  b', 'c')).toMatchObject({ ok: true, value: expect.stringMatching(/x\n {2}c$/) })
})

test('a text full of repetitions is searched quickly by every matcher', () => {
  // At 120,000 characters this stays below the limit, so the loose matchers do run. Only the last
  // search text exceeds it by its own length.
  const block = '}\n'.repeat(60_000)
  const hostile = [
    '}\n'.repeat(2000) + 'x',
    `}\n${' '.repeat(500)}\n}\nq`,
    `${'a '.repeat(20_000)}\n}`,
    '}\n"\n}',
    'x \n'.repeat(8_000_000),
  ]
  const began = workedMs()
  for (const oldString of hostile) expect(replace(block, oldString, 'y').ok).toBe(false)
  expect(workedMs() - began).toBeLessThan(3000)
})
