/*
 * Pins the exact wording of a command's second line, with a fixed `now` passed in so that the real
 * clock plays no part.
 */
import { expect, test } from 'vitest'
import { commandLine } from './command-row.tsx'

test('a command shows how long it ran, or has been running', () => {
  const startedAt = new Date(2026, 4, 4, 9, 30)
  const at = (minutes: number) => startedAt.getTime() + minutes * 60_000
  // 130,000 ms is 130 seconds, which rounds to 2 minutes. In the last case the due time, 9:35, has
  // passed by 9:40, so the line falls back to the start and a running clock.
  expect([
    commandLine({ startedAt, ranMs: 130_000 }, at(60)),
    commandLine({ startedAt, isEndedByQuit: true, ranMs: 130_000 }, at(60)),
    commandLine({ startedAt, dueAt: at(30) }, at(10)),
    commandLine({ startedAt, dueAt: at(5) }, at(10)),
  ]).toEqual([
    'Command · Started at 9:30 AM · Ran 2 minutes',
    'Command · Started at 9:30 AM · Stopped when Tesselwick closed',
    'Command · Ends at 10:00 AM',
    'Command · Started at 9:30 AM · 10:00',
  ])
})

test('a command that runs past midnight shows the day with its times', () => {
  const at = (day: number, hour: number) => new Date(2026, 4, day, hour, 18).getTime()
  // The second case spans one hour but crosses midnight, so it already says yesterday.
  expect([
    commandLine({ startedAt: at(4, 3), dueAt: at(5, 2) }, at(4, 23)),
    commandLine({ startedAt: at(4, 23) }, at(5, 0)),
    commandLine({ startedAt: at(4, 23), ranMs: 3_600_000 }, at(8, 0)),
  ]).toEqual([
    'Command · Ends tomorrow at 2:18 AM',
    'Command · Started yesterday at 11:18 PM · 1:00:00',
    'Command · Started on May 4 at 11:18 PM · Ran 1 hour',
  ])
})
