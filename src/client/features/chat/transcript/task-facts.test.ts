/*
 * Checks what a task's card shows for each stretch of work, using one running task with three
 * slices. The cases vary the starting message, the rests, a stop and the final status, and compare
 * the facts that come out. A second test covers how long a missing task still counts as not yet
 * listed.
 */
import { expect, test } from 'vitest'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { isStillToBeListed, taskCardFacts } from './task-facts.ts'
import { taskLine } from './turn/task-card-row.tsx'

const [first, second, third] = [1, 2, 3].map(() => StoreId.newMessageId())
const at = (minute: number) => new Date(Date.UTC(2026, 4, 4, 9, minute))
const task: Parameters<typeof taskCardFacts>[0] = {
  title: 'Compare coaches',
  createdAt: at(0),
  updatedAt: at(9),
  slices: [
    { from: first, startedAt: at(0), endedAt: at(2), line: 'Found three' },
    { from: second, startedAt: at(3), endedAt: at(5), handedOn: true },
    { from: third, startedAt: at(5), endedAt: at(9) },
  ],
  status: { kind: 'running', line: 'Calling them' },
  step: 'Call the second',
  stoppable: true,
  working: true,
}

test('each card describes its own part of the task', () => {
  expect(taskCardFacts(task)).toMatchObject({ ended: 'Found three', ranMs: 120_000, stoppable: false, working: false })
  expect(taskCardFacts(task, second)).toMatchObject({ handedOn: true, working: false })
  expect(taskCardFacts(task, third)).toMatchObject({ step: 'Call the second', stoppable: true, working: true })
  // The last slice has an end time too, but while the task works, no duration is given.
  expect(taskCardFacts(task, third)).not.toHaveProperty('ranMs')
  // An unknown message yields a card that has only just begun, without the status line or the
  // step. Hence the exact `toEqual`.
  expect(taskCardFacts(task, 'not listed yet')).toEqual({ failed: false, stoppable: false, title: 'Compare coaches', working: true })
  // The rest moves the start from 9:00 to 9:01, so the slice that ends at 9:02 ran for 60,000 ms.
  const stopped = { ...task, slices: task.slices.with(0, { ...task.slices[0], restedMs: 60_000, stopped: true }) }
  expect(taskLine(taskCardFacts(stopped))).toBe('Stopped')
  expect(taskCardFacts(stopped)).toMatchObject({ ranMs: 60_000, stopped: true })
  // Without slices the times come from the task itself: 9:00 to 9:09 is 540,000 ms.
  const over = { ...task, slices: [], working: false, status: { kind: 'failed' as const, line: 'No answer' } }
  expect(taskCardFacts(over)).toMatchObject({ ended: 'No answer', failed: true, ranMs: 540_000 })
  const paused = { ...over, status: { kind: 'done' as const, line: 'Paused for the dates', isPaused: true as const } }
  expect(taskCardFacts(paused)).toMatchObject({ ended: 'Paused for the dates', waiting: true })
})

test('an unlisted task only counts as gone if the list is newer than the task', () => {
  const made = Date.now()
  // At 9.5 seconds the task is still within the 10 seconds allowed, at 10.5 it is not.
  expect([-60_000, 9500, 10_500].map((later) => isStillToBeListed(new Date(made), made + later))).toEqual([true, true, false])
})
