/*
 * Checks what is removed from a store when its disk gets short of room, and when small copies are
 * refused. The free space is made up, but the stores are real folders with files that take up real
 * blocks, since sizes and ages are read from the disk.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hasRoom, makeRoom, trimStore } from './disk-room.ts'

const MEGABYTE = 1024 ** 2
const HOUR_MS = 60 * 60_000

let freeMegabytes = 400
// Only the measurement is replaced; the limits that it is compared with stay the real ones.
vi.mock('../../base/disks/free-bytes.ts', async (original) => ({
  ...(await original<object>()),
  freeBytes: () => freeMegabytes * MEGABYTE,
}))

/** A store in which something was kept that many hours ago. */
function storeWith(kept: string, megabytes: number, hours: number) {
  const store = mkdtempSync(path.join(os.tmpdir(), 'room-'))
  onTestFinished(() => rmSync(store, { recursive: true }))
  const file = path.join(store, kept, 'ses_1-earlier/0.JPG')
  mkdirSync(path.dirname(file), { recursive: true })
  // Reserves real blocks. A file that only had its length set would count as almost nothing,
  // because sizes are computed from blocks.
  execFileSync('fallocate', ['-l', `${megabytes}M`, file])
  const at = new Date(Date.now() - hours * HOUR_MS)
  // The age is that of the journal's folder, and creating the file has just renewed it, so this
  // has to come last.
  utimesSync(path.dirname(file), at, at)
  return { file, store }
}

test.each([
  ['what an agent overwrote a minute ago stays', 'originals', { free: 400, megabytes: 150, hours: 0 }, true],
  ['and what it overwrote yesterday', 'originals', { free: 20, megabytes: 150, hours: 40 }, true],
  ['older things make room', 'originals', { free: 400, megabytes: 150, hours: 50 }, false],
  ['unless that doesn’t help', 'originals', { free: 400, megabytes: 45, hours: 50 }, true],
  ['with almost no room, everything helps', 'originals', { free: 20, megabytes: 45, hours: 50 }, false],
  ['large build output makes room at once', 'removed', { free: 400, megabytes: 150, hours: 0 }, false],
  ['and a drawing that an agent had made doesn’t', 'removed', { free: 20, megabytes: 45, hours: 0 }, true],
])('below 500 MB of free room: %s', async (_, kind, { free, hours, megabytes }, isKept) => {
  freeMegabytes = free
  const small = storeWith(kind, megabytes, hours)
  // With 400 MB free, the shortage is about 100 MB: 150 MB end it and go, 45 MB don't and stay.
  // With 20 MB free, the copy fits only if something went.
  expect(await makeRoom(small.store, MEGABYTE / 100, 'ses_2-now')).toBe(free > 50 || !isKept)
  expect(existsSync(small.file)).toBe(isKept)
  // Needs a new store, since the first may be empty by now.
  const trimmed = storeWith(kind, megabytes, hours)
  await trimStore(trimmed.store)
  expect(existsSync(trimmed.file)).toBe(isKept)
})

test('small copies leave room for what has to be noted of them', () => {
  // When room is short, `hasRoom` says no at most once a second to have somebody look. The second
  // call then says yes, so the loop ends only when the copy really doesn't fit.
  freeMegabytes = 600
  // Once there is little room, it looks from time to time what could make way.
  while (hasRoom('/', MEGABYTE / 10) || hasRoom('/', MEGABYTE / 10)) freeMegabytes -= 0.1
  expect(freeMegabytes).toBeCloseTo(50, 0)
})
