/*
 * Checks the functions that take a sent message apart: splitting a line into segments, turning a
 * message into the text to copy, telling whether it was dictated throughout, and choosing how much
 * of a path stays beside its icon.
 */
import { expect, test } from 'vitest'
import { dictatedToken } from '@tesselwick/shared/prompt-text/dictated.ts'
import { skillMentionLabel, skillMentionToken } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { heldHead, isAllDictated, plainWords, segmentsOf } from './message-words.ts'

/**
 * Text segments are reduced to their text and the others to their type, so the table checks order
 * and boundaries, not what a chip holds.
 */
const said = (line: string) => segmentsOf(line, 'linux').map((segment) => (segment.type === 'text' ? segment.text : segment.type))

test.each([
  [`use ${skillMentionToken('release')} now`, ['use ', 'skill', ' now']],
  ['use /release to ship', ['use ', 'slash', ' to ship']],
  ['see /home/ann/notes.md and https://example.org/a', ['see ', 'path', ' and ', 'link']],
  ['[Notes](tesselwick://app/notes) first', ['app', ' first']],
  [dictatedToken('see [this](https://example.org)'), ['see [this](https://example.org)']],
])('%s is drawn as what it names', (line, segments) => {
  expect(said(line)).toEqual(segments)
})

test('a path leads to the right place, however it is written', () => {
  expect(segmentsOf('/home/ann/My\\ notes.md', 'linux')).toEqual([
    { type: 'path', path: '/home/ann/My notes.md', text: '/home/ann/My\\ notes.md' },
  ])
})

test('a message is copied as it is displayed', () => {
  const sent = `Ask [Notes](tesselwick://app/notes), ${dictatedToken('see *this*')}\nand [that](https://example.org), ${skillMentionToken('release')}\n`
  expect(plainWords(sent)).toBe(`Ask Notes, see *this*\nand [that](https://example.org), ${skillMentionLabel('release')}`)
})

test('text only counts as dictated if all of it was', () => {
  const words = dictatedToken('hello')
  expect([isAllDictated(`${words} \n${words}`), isAllDictated(`${words}, Ann`), isAllDictated('hello')]).toEqual([true, false, false])
})

test('a long path may break, but not directly after its icon', () => {
  // Each path is padded to 41 characters, one more than `heldHead` returns whole. `/home` and
  // `~/Documents` fit within the 16 characters allowed for a lead, but `/a-very-long-first-name`
  // has 23, so only its first character is held.
  const long = (start: string) => start.padEnd(41, 'x')
  expect(heldHead('/home/ann'.padEnd(40, '/x'))).toHaveLength(40)
  expect([heldHead(long('/home/ann/')), heldHead(long('~/Documents/')), heldHead(long('/a-very-long-first-name/'))]).toEqual([
    '/home',
    '~/Documents',
    '/',
  ])
})
