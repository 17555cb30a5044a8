/*
 * Checks the words under a working row, the choice of the step they describe, and the key that
 * decides when they roll.
 */
import { expect, test } from 'vitest'
import { currentStep, liveDetail, rollKeyOf } from './live-detail.ts'

const writing = { tool: 'tool-write_file', status: 'writing', shows: { kind: 'file', path: 'a.csv', lines: 1 } } as const
const command = { tool: 'tool-bash', status: 'running' } as const

// In the fourth case the tool's own words equal the label, so they are dropped and "Working" fills
// the line. In the last, the step is done, so its tool no longer counts.
test.each([
  ['what the call is for, and how far it is', 'Budget', 'Write the table', writing, 'Write the table · 1 line'],
  ['what it does, where its purpose is the row’s name', 'Write the table', 'Write the table', writing, 'Writing a file · 1 line'],
  ['what a command does that says nothing', 'Budget', undefined, command, 'Running a command'],
  ['nothing twice', 'Running a command', undefined, command, 'Working'],
  ['that it thinks, between calls', 'Budget', undefined, { ...command, status: 'done' }, 'Thinking'],
] as const)('%s', (_, label, explanation, step, words) => {
  expect(liveDetail(label, { explanation }, step)).toBe(words)
})

// With nothing running or being written, the last step is taken, and an empty list gives
// undefined.
test('a row shows the running call, not one that waits behind it', () => {
  const [done, waits] = [{ status: 'done' }, { status: 'queued' }] as const
  expect(currentStep([done, command, waits])).toBe(command)
  expect(currentStep([command, done].map((step) => ({ ...step, status: 'done' as const })))).toMatchObject({ status: 'done' })
  expect(currentStep([])).toBeUndefined()
})

// Only a line count at the very end is cut off. Other numbers, such as a chapter's, still make a
// new key.
test('a line with a counter is not animated for each number', () => {
  expect(rollKeyOf('Write the table · 2 lines')).toBe(rollKeyOf('Write the table · 1 line'))
  expect(rollKeyOf('Read chapter 2')).not.toBe(rollKeyOf('Read chapter 1'))
})
