/*
 * Runs the disk queue and the save queue on a fake clock, with no real files. Saves are recorded
 * as milliseconds since the queue was made, so the tests can check exact moments. Time passes only
 * when a test advances it, which is why saves made by `flush` alone are expected at 0.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDiskQueue } from './disk-queue.ts'
import { SAVE_DEBOUNCE_MS, SAVE_MAX_WAIT_MS } from '../../../../shared/save-pace.ts'
import { createSaveQueue, FLUSH_ROUNDS, type SaveQueue } from './save-queue.ts'

vi.mock('../../base/window-logger.ts', () => ({ logger: { error: () => {} } }))
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('waiting reads are combined into one, and one requested during a read reads again', async () => {
  const errors: string[] = []
  const queue = createDiskQueue({ label: 'notes.txt', onError: (detail) => errors.push(detail) })
  // Holds the first read open, so that the next pulls arrive during it.
  const gate = Promise.withResolvers<void>()
  let reads = 0
  const read = async () => {
    reads++
    await gate.promise
    throw new Error('gone')
  }
  void queue.pull(read)
  void queue.pull(read)
  await vi.advanceTimersByTimeAsync(0)
  expect(reads).toBe(1)
  const second = queue.pull(read)
  expect(queue.pull(read)).toBe(second)
  gate.resolve()
  await second
  expect(reads).toBe(2)
  await queue.run(() => Promise.reject('words'))
  await queue.run(() => Promise.reject(new Error('full')))
  // Both reads threw `gone`, but only failed runs are reported. A rejection that is no `Error`
  // gets the general text.
  expect(errors).toEqual(['Couldn’t save', 'full'])
})

function saving(save: (queue: SaveQueue) => Promise<void> | void = () => {}) {
  const began = Date.now()
  const saves: number[] = []
  const told: string[] = []
  const queue: SaveQueue = createSaveQueue({
    label: 'notes.txt',
    onStatus: (status, detail) => told.push(detail ? `${status}: ${detail}` : status),
    async save() {
      saves.push(Date.now() - began)
      await save(queue)
    },
  })
  return { queue, saves, told }
}

test('text is saved even if the person types without a pause', async () => {
  const { queue, saves } = saving()
  for (let at = 0; at <= SAVE_MAX_WAIT_MS; at += 100) {
    queue.schedule()
    await vi.advanceTimersByTimeAsync(100)
  }
  // Each call restarts the pause, so only the cap can cause this save. The loop's last `schedule`
  // comes just after it and starts a new wait, which ends one pause later.
  expect(saves).toEqual([SAVE_MAX_WAIT_MS])
  await vi.advanceTimersByTimeAsync(SAVE_MAX_WAIT_MS)
  expect(saves).toEqual([SAVE_MAX_WAIT_MS, SAVE_MAX_WAIT_MS + SAVE_DEBOUNCE_MS])
  expect(await queue.idle()).toBe(true)
  queue.schedule()
  expect(await queue.idle()).toBe(false)
  queue.cancel()
})

test('leaving saves typed text at once, even during a save, and does not continue forever', async () => {
  // Each save requests another, so only the limit on rounds ends `flush`.
  const { queue, saves } = saving((own) => own.schedule())
  queue.schedule()
  await queue.flush()
  expect(saves).toEqual(Array.from({ length: FLUSH_ROUNDS }, () => 0))
  // The last round has left a timer running.
  queue.cancel()
  const still = saving()
  await still.queue.flush()
  expect(still.saves).toEqual([])
})

test('a failed save is repeated when the person asks for it, and when they leave', async () => {
  let isFull = true
  const { queue, saves, told } = saving(() => {
    if (isFull) throw new Error('The disk is full')
  })
  queue.schedule()
  await vi.advanceTimersByTimeAsync(10 * SAVE_MAX_WAIT_MS)
  // A failure isn't retried by itself, however much time passes.
  expect(saves).toHaveLength(1)
  await queue.flush()
  expect(saves).toHaveLength(2)
  isFull = false
  await queue.flush()
  await queue.flush()
  expect(saves).toHaveLength(3)
  // A retry through `flush` doesn't report `unsaved` again, as only `schedule` does.
  expect(told).toEqual(['unsaved', 'error: The disk is full', 'error: The disk is full'])
})
