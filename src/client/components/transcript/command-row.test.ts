/*
 * Checks the line of a command that has ended, one that is due later and one past its due time,
 * against a fixed clock.
 */
import { expect, test } from 'vitest'
import { commandLine } from './command-row.tsx'

test('a command says how long it ran, or how long it has', () => {
  const startedAt = new Date(2026, 4, 4, 9, 30)
  const at = (minutes: number) => startedAt.getTime() + minutes * 60_000
  // 130,000 ms is 2 minutes 10 seconds and reads as 2 minutes. The last is due at 9:35 but seen at
  // 9:40, so it shows the 10:00 since its start.
  expect([
    commandLine({ startedAt, ranMs: 130_000 }, at(60)),
    commandLine({ startedAt, dueAt: at(30) }, at(10)),
    commandLine({ startedAt, dueAt: at(5) }, at(10)),
  ]).toEqual([
    'Command · Started at 9:30 AM · Ran 2 minutes',
    'Command · Ends at 10:00 AM · 20:00 left',
    'Command · Started at 9:30 AM · 10:00',
  ])
})
