import { mkdirSync, readdirSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { noteSilentPlaces } from '../base/disks/silent-disks.ts'
import { temporaryFolder } from './actions/file-actions.fixture.ts'
import { createDisk, type Disk } from './disk/disk.ts'
import { watchHostFile } from './watch-host-file.ts'

/** The version is compared in the tests of file addresses. */
const timeOf = (facts: Awaited<ReturnType<ReturnType<typeof watchHostFile>['next']>>['value']) => facts && facts.modifiedAt

test('a watched file reports when it is created, changed, replaced and deleted, with one check for all watchers', async () => {
  const at = path.join(temporaryFolder(), 'plan.txt')
  const real = createDisk()
  let [looks, atOnce, most] = [0, 0, 0]
  const look = (async (...asked: Parameters<Disk['look']>) => {
    looks++
    most = Math.max(most, ++atOnce)
    return real.look(...asked).finally(() => atOnce--)
  }) as Disk['look']
  const closing = new AbortController()
  const watching = () => watchHostFile({ path: at, intervalMs: 20, disk: { ...real, look } }, closing.signal)
  const [facts, others] = [watching(), watching()]
  const both = async () => {
    const [one, other] = [await facts.next(), await others.next()]
    expect(one).toEqual(other)
    return timeOf(one.value)
  }
  const time = () => statSync(at).mtimeMs
  expect(await both()).toBeNull()
  writeFileSync(at, 'one')
  expect(await both()).toEqual(time())
  utimesSync(at, 1e9, 1e9)
  expect(await both()).toBe(1e12)
  const other = `${at}.new`
  writeFileSync(other, 'two')
  utimesSync(other, 1e9, 1e9)
  renameSync(other, at)
  expect(await both()).toBe(1e12)
  rmSync(at)
  expect(await both()).toBeNull()
  mkdirSync(at)
  const ending = Promise.all([facts.next(), others.next()])
  closing.abort()
  expect(await ending).toMatchObject([{ done: true }, { done: true }])
  const before = looks
  await new Promise((resolve) => setTimeout(resolve, 80))
  expect([looks - before <= 1, most]).toEqual([true, 1])
  real.end()
})

test.runIf(process.platform === 'linux')('a file with a name in an old encoding doesn’t count as deleted', async () => {
  const folder = temporaryFolder()
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), Buffer.from('Übung.txt', 'latin1')]), 'one')
  const disk = createDisk()
  const closing = new AbortController()
  const facts = watchHostFile({ path: path.join(folder, readdirSync(folder)[0]), intervalMs: 20, disk }, closing.signal)
  expect((await facts.next()).value).toEqual({ trouble: expect.stringContaining('old encoding') })
  closing.abort()
  disk.end()
})

test('a file isn’t missing when its disk doesn’t answer: what was known stays, with the reason, until it is back', async () => {
  const at = path.join(temporaryFolder(), 'plan.txt')
  writeFileSync(at, 'one')
  const real = createDisk()
  let code = ''
  const look = (async (...asked: Parameters<Disk['look']>) => {
    if (code) throw Object.assign(new Error(code), { code })
    return real.look(...asked)
  }) as Disk['look']
  const closing = new AbortController()
  const facts = watchHostFile({ path: at, intervalMs: 20, disk: { ...real, look } }, closing.signal)
  const next = async () => (await facts.next()).value
  const known = await next()
  expect(known).toEqual({ modifiedAt: statSync(at).mtimeMs, version: expect.any(String) })
  code = 'ETIMEDOUT'
  expect(await next()).toEqual({ ...known, trouble: 'the disk isn’t answering' })
  code = ''
  expect(await next()).toEqual(known)
  code = 'ENOTDIR'
  expect(await next()).toBeNull()
  closing.abort()
  real.end()
})

test('a file whose disk was unplugged isn’t missing, but away', async () => {
  const folder = temporaryFolder()
  const disk = createDisk()
  noteSilentPlaces([folder])
  onTestFinished(() => {
    noteSilentPlaces([])
    disk.end()
  })
  const closing = new AbortController()
  const facts = watchHostFile({ path: path.join(folder, 'plan.txt'), intervalMs: 20, disk }, closing.signal)
  expect((await facts.next()).value).toEqual({ trouble: 'its disk isn’t connected' })
  noteSilentPlaces([])
  expect((await facts.next()).value).toBeNull()
  closing.abort()
})
