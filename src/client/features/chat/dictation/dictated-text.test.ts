/*
 * Table tests for joining dictated words to a text, for replacing earlier words, and for cutting
 * to a maximum length.
 */
import { expect, test } from 'vitest'
import { appendDictatedText, appendDictatedTextWithin } from './dictated-text.ts'

test.each([
  ['Note:  ', 'hello', 'Note: hello'],
  ['Note:\n', ' hello ', 'Note:\nhello'],
  ['Note:\n  ', 'hello', 'Note:\nhello'],
  [' \n', 'hello', 'hello'],
  ['Note:  ', '  ', 'Note:  '],
])('%j is continued with %j', (text, words, whole) => {
  expect(appendDictatedText(text, words)).toBe(whole)
})

// Two occurrences of "hallo" leave it open which one is meant, so the words are appended, just as
// when there is none.
test.each([
  ['Note: hallo there', 'Note: hello there'],
  ['Note: hallo hallo', 'Note: hallo hallo hello'],
  ['Note:', 'Note: hello'],
])('in %j, better words replace earlier ones that are there once', (text, whole) => {
  expect(appendDictatedText(text, 'hello', 'hallo')).toBe(whole)
})

// After "abc" and a space, six characters are left, so "hello world" is cut back to "hello". Nine
// characters and a space leave no room, and the text stays as it was.
test.each([
  ['abc', 'hello', 'abc hello', false],
  ['abc', 'hello world', 'abc hello', true],
  ['abc ', 'hi to you all', 'abc hi to', true],
  ['abc', 'abcdefghijklmnopqrst', 'abc abcdef', true],
  ['abcdefghij', 'hello', 'abcdefghij', true],
  ['abcdefghi', 'hello', 'abcdefghi', true],
  ['abcdefghijkl', '  ', 'abcdefghijkl', false],
])('after %j, %j is cut to ten characters as %j', (text, words, whole, trimmed) => {
  expect(appendDictatedTextWithin(text, words, 10)).toEqual({ text: whole, trimmed })
})
