import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from './actions/file-actions.fixture.ts'
import { createDisk } from './disk/disk.ts'
import { folderSize } from './folder-size.ts'

const disk = createDisk()
afterAll(disk.end)

test('a folder’s size includes all files in it, except linked and excluded ones', async () => {
  const home = temporaryFolder()
  const folder = path.join(home, 'Pictures')
  mkdirSync(path.join(folder, 'trip/days'), { recursive: true })
  writeFileSync(path.join(folder, 'a.jpg'), 'a'.repeat(1000))
  writeFileSync(path.join(folder, 'trip/days/b.jpg'), 'b'.repeat(500))
  writeFileSync(path.join(home, 'film'), 'c'.repeat(9000))
  symlinkSync('../film', path.join(folder, 'film'))
  symlinkSync('Pictures', path.join(home, 'way'))
  const way = path.join(home, 'way')
  expect(await folderSize(way, { disk })).toEqual({ bytes: 1507, complete: true })
  expect(await folderSize(folder, { disk, skipped: [path.join(way, 'trip')] })).toEqual({ bytes: 1007, complete: false })
  expect(await folderSize(path.join(home, 'film'), { disk })).toBeNull()
  expect(await folderSize(path.join(home, 'gone'), { disk })).toBeNull()
})

test('a disk mounted inside a folder does not count towards its size', { tags: 'as-root' }, async () => {
  const folder = temporaryFolder()
  const mounted = path.join(folder, 'card')
  mkdirSync(mounted)
  execFileSync('mount', ['-t', 'tmpfs', 'none', mounted])
  onTestFinished(() => void spawnSync('umount', [mounted]))
  writeFileSync(path.join(folder, 'a.jpg'), 'a'.repeat(1000))
  writeFileSync(path.join(mounted, 'c.jpg'), 'c'.repeat(9000))
  expect(await folderSize(folder, { disk })).toEqual({ bytes: 1000, complete: false })
})

test('a count that nobody waits for ends, and one on a disk that stops answering returns what it had', async () => {
  const closing = new AbortController()
  const walk = folderSize('/', { disk, signal: closing.signal })
  setTimeout(() => closing.abort(new Error('closed')), 20)
  await expect(walk).rejects.toThrow('closed')
  await expect(folderSize('/', { disk, signal: closing.signal })).rejects.toThrow('closed')
  const silent = {
    end() {},
    look: async (...[, , tell]: Parameters<typeof disk.look>) => {
      tell?.({ bytes: 7, complete: false } as never)
      throw Object.assign(new Error('silent'), { code: 'ETIMEDOUT' })
    },
  }
  expect(await folderSize('/x', { disk: silent as never })).toEqual({ bytes: 7, complete: false })
})
