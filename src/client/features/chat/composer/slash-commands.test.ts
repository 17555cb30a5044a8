/*
 * Table tests for cutting a prompt text into plain parts and slash commands, including slashes in
 * paths and skill mentions that must stay text.
 */
import { expect, test } from 'vitest'
import { splitSlashCommands } from './slash-commands.ts'

test.each([
  ['', []],
  ['Nothing to call, nor /usr/bin', ['Nothing to call, nor /usr/bin']],
  ['use /release to ship', ['use ', { name: 'release' }, ' to ship']],
  ['/plan /ship', [{ name: 'plan' }, ' ', { name: 'ship' }]],
  ['With [/plan](skill:plan) first', ['With [/plan](skill:plan) first']],
  ['Do it\n/plan, now', ['Do it\n', { name: 'plan' }, ', now']],
])('%j is split into its text and its commands', (text, expected) => {
  // In a row, a string is short for a text segment, and an object for a slash segment.
  expect(splitSlashCommands(text)).toEqual(
    expected.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : { type: 'slash', ...part })),
  )
})
