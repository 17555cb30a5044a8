/*
 * Runs the feed against real folders on the disk and checks what a window would receive. `follow`
 * starts a feed with its own abort signal, and the tests pull events from it one at a time or in a
 * loop. Because the feed only moves on when asked, the order of writes and `next` calls decides
 * which changes end up in which patch.
 */
import { appendFileSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { applyFolderPatch, type FolderListing, type FolderPatch } from '../../../src/shared/computer-folder-patch.ts'
import { followComputerFolder } from './follow-folder.ts'
import { createHome } from './folders.fixture.ts'

function follow(path: string, { services }: ReturnType<typeof createHome>) {
  const closing = new AbortController()
  // Vitest runs these hooks in reverse order, so the feed is aborted before the hook of
  // `createHome` deletes the folder.
  onTestFinished(() => closing.abort())
  const events = followComputerFolder({ path, chatId: '_window' }, services, closing.signal)
  const next = async () => (await events.next()).value as FolderPatch
  return { closing, events, next }
}

test('a window gets a folder once, and then each change', async () => {
  const disk = createHome()
  const { at } = disk
  for (let number = 0; number < 5000; number++) writeFileSync(at(`file ${number}`), '')
  const { closing, events, next } = follow('~', disk)
  const first = await next()
  // The first event is already the snapshot: 5,000 files are too few for a separate top.
  expect(first).toMatchObject({ kind: 'snapshot', folder: { total: 5000 } })
  writeFileSync(at('file 7'), 'changed')
  const change = await next()
  expect(change).toMatchObject({ kind: 'patch', removed: [], upserts: [{ name: 'file 7', size: 7 }] })
  // The patch carries the one changed entry, not the 5,000 others.
  expect(JSON.stringify(change).length).toBeLessThan(600)
  renameSync(at('file 8'), at('named'))
  let folder: FolderListing | undefined
  // Patches only make sense on top of the listing before them, so all three events are applied in
  // order. The rename removes one name and adds one, which keeps the count at 5,000.
  for (const event of [first, change, await next()]) folder = applyFolderPatch(folder, event)
  const names = folder?.kind === 'listing' ? folder.entries.map(({ name }) => name) : []
  expect([names.length, names.at(-1), names.includes('file 8')]).toEqual([5000, 'named', false])
  const waiting = events.next()
  // The feed is in its pause now. The abort cuts that short and ends the watch, whose `next` then
  // returns undefined, so the generator finishes without an error.
  closing.abort()
  expect(await waiting).toEqual({ done: true, value: undefined })
})

test('for a very large folder, a window first gets the top of the list, with folders before files', async () => {
  const disk = createHome()
  const { at } = disk
  mkdirSync(at('many'))
  for (let number = 0; number < 10_000; number++) writeFileSync(at(`many/file ${number}`), '')
  for (const name of ['.git', 'zoo']) mkdirSync(at(`many/${name}`))
  const { events } = follow('~/many', disk)
  const top = (await events.next()).value
  const whole = (await events.next()).value
  const names = top?.kind === 'top' ? top.folder.entries.map(({ name }) => name) : []
  // The 201 names are 2 folders and 199 files, `file 0` to `file 198`. Numbers in names are
  // compared by value, or `file 10` would follow `file 1`.
  expect([names.length, ...names.slice(0, 4), names.at(-1)]).toEqual([201, '.git', 'zoo', 'file 0', 'file 1', 'file 198'])
  expect(whole).toMatchObject({ kind: 'snapshot', folder: { total: 10_002 } })
})

test('a constantly growing log is only reported from time to time', async () => {
  const disk = createHome()
  const log = disk.at('log')
  writeFileSync(log, '')
  const { closing, events, next } = follow('~', disk)
  await next()
  let told = 0
  const hearing = (async () => {
    for await (const _ of events) told++
  })()
  for (let line = 0; line < 1000; line++) {
    appendFileSync(log, 'line\n')
    if (line % 10 === 0) await sleep(10)
  }
  closing.abort()
  await hearing
  // At most one update every 400 ms, however long the writing took.
  expect(told).toBeGreaterThan(0)
  // With 400 ms between updates, 100 of them would need about 40 seconds, which leaves room for a
  // slow machine.
  expect(told).toBeLessThan(100)
})

test('a replaced folder is still followed, and a deleted one ends the feed', async () => {
  const disk = createHome()
  const { at } = disk
  mkdirSync(at('build'))
  writeFileSync(at('build/old'), '')
  const { events, next } = follow('~/build', disk)
  await next()
  // These three calls are synchronous, so the feed's own code can't run between them.
  rmSync(at('build'), { recursive: true })
  mkdirSync(at('build'))
  writeFileSync(at('build/new'), '')
  expect(await next()).toMatchObject({ removed: [at('build/old')], upserts: [{ name: 'new' }] })
  // Writing to an existing file leaves the folder's own stats alone, and the regular check
  // compares only those. The watch must therefore have moved to the new folder.
  writeFileSync(at('build/new'), 'more')
  expect(await next()).toMatchObject({ upserts: [{ name: 'new', size: 4 }] })
  rmSync(at('build'), { recursive: true })
  // After a failed read the feed waits 500 ms and reads once more; the second failure is what
  // arrives here. The loop passes over patches that come before it.
  await expect(
    (async () => {
      for await (const _ of events);
    })(),
  ).rejects.toMatchObject({ code: 'ENOENT' })
})
