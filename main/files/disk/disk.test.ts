/*
 * Checks the disk looks from outside, through `createDisk` and temporary folders. The first two
 * tests use the real looks, while the last puts a scripted child process in their place, since a
 * disk that never answers can't be set up on demand. Each test ends its processes when it
 * finishes.
 */
import { fork } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createDisk } from './disk.ts'
import type { Row } from './looks.ts'

function folderOf(...names: string[]) {
  const folder = mkdtempSync(path.join(tmpdir(), 'disk-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const name of names) writeFileSync(path.join(folder, name), name)
  return folder
}

test('a folder is listed by name, with the targets of its links, and shortened to the newest files', async () => {
  const disk = createDisk()
  onTestFinished(disk.end)
  const folder = folderOf('a10', 'a9', 'b')
  mkdirSync(path.join(folder, 'in'))
  symlinkSync('in', path.join(folder, 'link'))
  symlinkSync('gone', path.join(folder, 'nowhere'))
  const rowsOf = async (most: number) => {
    const parts: Row[][] = []
    // The top of a very large folder comes as an object and repeats rows, so only arrays are
    // collected.
    const { total } = await disk.look('list', { folder, most }, (part) => {
      if (Array.isArray(part)) parts.push(part)
    })
    return { rows: parts.flat(), total }
  }
  const all = await rowsOf(100)
  // A row's length tells what was found: 6 for a file, 4 for a folder or a link to one, 1 for a
  // link that leads nowhere.
  const fields = all.rows.map((row) => [row[0], row.length])
  expect(fields).toEqual([
    ['a9', 6],
    ['a10', 6],
    ['b', 6],
    ['in', 4],
    ['link', 4],
    ['nowhere', 1],
  ])
  // These are seconds, in 2033 and 2036, so both files count as newer than the rest. The two
  // newest are kept, then sorted by name, which puts `a9` before the newer `b`.
  utimesSync(path.join(folder, 'a9'), 2e9, 2e9)
  utimesSync(path.join(folder, 'b'), 2.1e9, 2.1e9)
  expect(await rowsOf(2)).toMatchObject({ total: 6, rows: [{ 0: 'a9' }, { 0: 'b' }] })
  await expect(disk.look('examine', { at: path.join(folder, 'x') })).rejects.toMatchObject({ code: 'ENOENT' })
})

test('a file is found by its name in another spelling, and what can’t be looked at counts as missing', async () => {
  const disk = createDisk()
  onTestFinished(disk.end)
  const folder = folderOf('Cafe\u0301.txt')
  mkdirSync(path.join(folder, 'Ete\u0301'))
  // The folder's name is decomposed but the file's is composed, so no single form fits the whole
  // path.
  writeFileSync(path.join(folder, 'Ete\u0301/\u00E9t\u00E9.txt'), '')
  const at = (name: string) => path.join(folder, name)
  expect(
    await disk.look('find', {
      places: [at('Caf\u00E9.txt'), at('Tea.txt'), folder, at('Cafe\u0301.txt/in'), at('Et\u00E9/\u00E9t\u00E9.txt')],
    }),
  ).toEqual([
    { at: at('Cafe\u0301.txt'), is: 'file' },
    null,
    { at: folder, is: 'folder' },
    null,
    { at: at('Ete\u0301/\u00E9t\u00E9.txt'), is: 'file' },
  ])
})

test('a disk that never answers only delays its own callers', async () => {
  const script = path.join(folderOf(), 'looker.mjs')
  // The endless loop blocks the child's only JavaScript thread, so after `/dead` it can't handle
  // another message.
  writeFileSync(
    script,
    `process.send({ started: true }); process.on('message', ({ input }) => { while (input.at === '/dead'); process.send({ answer: input.at }) })`,
  )
  const started: number[] = []
  const disk = createDisk({
    start: () => {
      const child = fork(script, { execArgv: [] })
      started.push(child.pid!)
      return child
    },
    limitMs: 2500,
    crowdedMs: 20,
  })
  onTestFinished(disk.end)
  // The handler is attached at once, because the rejection may come while the other looks are
  // awaited.
  const dead = disk.look('realPath', { at: '/dead' }).catch((error: NodeJS.ErrnoException) => error.code)
  expect(await Promise.all(['/a', '/b', '/c'].map((at) => disk.look('realPath', { at })))).toEqual(['/a', '/b', '/c'])
  expect(await dead).toBe('ETIMEDOUT')
  const before = started.length
  const signal = AbortSignal.timeout(50)
  // Fifty callers giving up after 50 ms must not cost a process each.
  await Promise.allSettled(Array.from({ length: 50 }, () => disk.look('realPath', { at: '/dead' }, undefined, signal)))
  expect(started.length - before).toBeLessThan(10)
  await expect
    .poll(() => {
      try {
        // Signal 0 only tests whether the process exists, and throws once it is gone.
        return process.kill(started[0], 0)
      } catch {
        return 'ended'
      }
    })
    .toBe('ended')
})
