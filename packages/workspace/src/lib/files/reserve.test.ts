/*
 * Tests the reserve on a disk that really runs full, along with the list of refusing disks and the
 * writers that depend on both. Tests tagged `as-root` mount a small tmpfs, use up its room with
 * one big file, and check which writes still get through. Deleting that file brings the room back.
 * The reserve and the list keep their state in their modules, so each test ends the reserve it
 * began.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { headerOf, message } from '../records/chat-records.fixture.ts'
import { openLog } from '../records/write/open-log.ts'
import { applySyncedOps } from '../synced/synced-files.ts'
import { openSyncedStore } from '../synced/synced-store.ts'
import { replaceOwnFile } from './replace-file.ts'
import { refusingDisks } from './refusing-disks.ts'
import { keepReserve, withReserve, withReserveSync } from './reserve.ts'

/**
 * Set only for tests tagged `as-root`. Others must pass their own folder to `pieces` and can't use
 * `fill`.
 */
let disk: string

/** Mounts a small disk. */
beforeEach(({ task }) => {
  if (!task.tags?.includes('as-root')) return
  disk = mkdtempSync(path.join(tmpdir(), 'disk-'))
  // The 32 pieces of 128 KiB take 4 MiB and `hasRoom` wants 1 MiB left over, so about 7 MiB remain
  // for `fill`.
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=12m', 'tmpfs', disk])
  onTestFinished(() => void execFileSync('umount', ['-l', disk]))
})

const pieces = (folder = disk) => (existsSync(path.join(folder, '.~reserve')) ? readdirSync(path.join(folder, '.~reserve')).length : 0)

async function kept(...folders: string[]) {
  const reserve = keepReserve(folders)
  onTestFinished(() => reserve.end())
  // The pieces are made in the background. Filling the disk earlier would leave fewer of them.
  await vi.waitFor(() => expect(pieces(folders[0])).toBe(32))
}

/** Fills the disk to the last byte, as a download would. */
function fill() {
  const file = path.join(disk, 'film')
  for (const size of [1024 * 1024, 4096]) {
    try {
      for (;;) appendFileSync(file, Buffer.alloc(size, 1))
    } catch {
      // Nothing more fits.
    }
  }
  expect(statfsSync(disk).bavail).toBe(0)
}

test(
  'on a full disk, small writes go through until the reserve is used up, which is said, and room brings all back',
  { tags: 'as-root' },
  async () => {
    await kept(disk)
    fill()
    const words = 'a'.repeat(100_000)
    let count = 0
    const draft = () => path.join(disk, 'drafts', `${count}.md`)
    // Runs again after each piece given up, so it must bear an existing folder and a half-written
    // draft.
    const write = () => {
      mkdirSync(path.dirname(draft()), { recursive: true })
      writeFileSync(draft(), words)
    }
    withReserveSync(draft(), write)
    await withReserve(draft(), async () => write())
    expect([readFileSync(draft(), 'utf8') === words, refusingDisks.get()]).toEqual([true, []])

    const told = vi.fn<() => void>()
    onTestFinished(refusingDisks.follow(told))
    expect(() => {
      for (; count < 100; count++) withReserveSync(draft(), write)
    }).toThrow('ENOSPC')
    // With blocks of 4 KiB, a draft takes 25 and a piece frees 32, so 32 pieces hold about 40
    // drafts.
    expect(count).toBeGreaterThan(30)
    // Taking the last piece already reports the disk. The write that then fails reports the same
    // reason, which calls no follower.
    expect([told.mock.calls.length, refusingDisks.get()]).toEqual([1, [{ folder: disk, why: 'full' }]])

    rmSync(path.join(disk, 'film'))
    // The disk is tried every second, but the reserve looks for room only every three, longer than
    // `waitFor` waits by default.
    await vi.waitFor(() => expect([refusingDisks.get(), pieces()]).toEqual([[], 32]), { timeout: 10_000 })
    withReserveSync(draft(), write)
  },
)

test(
  'a disk that is full before anything could be kept is named, and so is one on which nothing is kept',
  { tags: 'as-root' },
  async () => {
    fill()
    const reserve = keepReserve([disk])
    await vi.waitFor(() => expect(refusingDisks.get()).toEqual([{ folder: disk, why: 'full' }]))
    reserve.end()
    rmSync(path.join(disk, 'film'))
    await vi.waitFor(() => expect(refusingDisks.get()).toEqual([]), { timeout: 10_000 })

    fill()
    const file = path.join(disk, 'plan.md')
    await expect(replaceOwnFile(file, 'words')).rejects.toThrow('ENOSPC')
    // No folder is kept any more, so the name comes from the closest existing folder above the
    // file.
    expect(refusingDisks.get()).toEqual([{ folder: disk, why: 'full' }])
    rmSync(path.join(disk, 'film'))
    await vi.waitFor(() => expect(refusingDisks.get()).toEqual([]), { timeout: 10_000 })
  },
)

test('two folders on one disk share a reserve, and other errors cost no piece', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'reserve-'))
  const [one, other] = [path.join(folder, 'one'), path.join(folder, 'other')]
  mkdirSync(one)
  mkdirSync(other)
  await kept(one, other)
  expect(() => withReserveSync(one, () => readFileSync(path.join(one, 'missing')))).toThrow('ENOENT')
  expect([pieces(one), pieces(other)]).toEqual([32, 0])
})

test('on a full disk, new chats, their records and shared settings are written', { tags: 'as-root' }, async () => {
  await kept(disk)
  fill()
  const header = headerOf()
  const log = await openLog({ dir: path.join(disk, 'chat'), header })
  for (let count = 0; count < 50; count++) {
    // One piece has room for many short records. Filling up again takes what is left of it, so
    // that later appends need another piece.
    if (count % 10 === 0) fill()
    await log.append(message(header.id))
  }
  await log.commit()
  await log.close()
  expect(readFileSync(log.path, 'utf8').trim().split('\n')).toHaveLength(51)
  const store = { device: header.device, devicesDir: path.join(disk, 'devices'), domain: 'bookmarks' }
  fill()
  applySyncedOps({ ...store, ops: [{ t: 'set', key: 'one', value: 1 }] })
  const synced = await openSyncedStore({ ...store, watch: false })
  fill()
  await synced.apply([{ t: 'set', key: 'two', value: 2 }])
  expect([synced.get('one'), synced.get('two')]).toEqual([1, 2])
  synced.close()
})
