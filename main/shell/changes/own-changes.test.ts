/*
 * Runs the calls of `ownChanges` against real files and compares what the journal then holds.
 * `begin` binds them to one journal and call; `at` gives the held places they take, `place` the
 * plain paths on which the tests do the change itself. Each change comes after its call, which has
 * to find the old state still in place.
 */
import { chmodSync, lstatSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { holdJudged, placeInHeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { expect, test } from 'vitest'
import { withinCall } from '../../base/turns/call-context.ts'
import { createChatDisk } from '../file-system/chat-disk.fixture.ts'
import { changesIn } from './journal.ts'
import { ownChanges, type OwnChanges } from './own-changes.ts'

function begin() {
  const disk = createChatDisk()
  const own = withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1' } }, ownChanges) as OwnChanges
  const at = (name: string) => placeInHeldFolder(holdJudged(disk.work), name)
  // The time differs from run to run, so it is dropped along with the call before entries are
  // compared.
  const noted = async () => (await changesIn('ses_1-a')).changes.map(({ call: _call, time: _time, ...what }) => what)
  return { at, disk, noted, own, place: (name: string) => path.join(disk.work, name) }
}

test('what the app writes for an agent is noted in order, with what was there before', async () => {
  const { at, noted, own, place } = begin()
  for (const name of ['a.txt', 'b', 'c', 'd']) writeFileSync(place(name), `${name} before`)
  symlinkSync('a.txt', place('link'))
  const was = lstatSync(place('a.txt'))
  // `done` stamps the file as the agent left it. Without that, the write of 'two' would take 'one'
  // for somebody else's text and keep it as a further original.
  const write = async (name: string, text: string) => {
    const done = await own.writes(at(name))
    writeFileSync(place(name), text)
    done()
  }
  await write('a.txt', 'one')
  await write('a.txt', 'two')
  // Goes past `own`, so the file no longer matches the stamp taken after 'two', and the next write
  // keeps these 13 bytes.
  writeFileSync(place('a.txt'), 'by the person')
  await write('a.txt', 'three')
  await write('new', 'new')
  await own.makes(at('a.txt'))
  await own.removes(at('link'))
  rmSync(place('link'))
  // Gives two entries, since 'c' exists: first the removal of its 8 bytes, then the move.
  await own.moves(at('b'), at('c'))
  renameSync(place('b'), place('c'))
  await own.permits(at('d'))
  chmodSync(place('d'), 0o600)

  const changes = await noted()
  const held = changes.flatMap((change) => ('original' in change && change.original.copy ? readFileSync(change.original.copy, 'utf8') : []))
  expect(held).toEqual(['a.txt before', 'by the person', 'c before'])
  expect(changes.filter((change) => !('left' in change))).toEqual([
    { changed: place('a.txt'), original: expect.objectContaining({ size: 12, written: was.mtimeMs, mode: was.mode }) },
    { changed: place('a.txt'), original: expect.objectContaining({ size: 13 }) },
    { made: place('new'), isFile: true },
    { removed: place('link'), link: 'a.txt', original: expect.objectContaining({ size: 5 }) },
    { removed: place('c'), original: expect.objectContaining({ size: 8 }) },
    { moved: place('b'), to: place('c'), id: expect.any(String) },
    { permissions: place('d'), mode: expect.any(Number) },
  ])
})

test('nothing is noted of what must fail', async () => {
  const { at, disk, noted, own, place } = begin()
  writeFileSync(place('file'), '')
  disk.write(place('full/file'), '')
  mkdirSync(place('empty'))
  // A file can't replace a folder or the reverse, and a folder can only replace an empty one.
  for (const [from, to] of [
    ['file', 'empty'],
    ['empty', 'file'],
    ['empty', 'full'],
  ])
    await own.moves(at(from), at(to))
  await own.moves(at('full'), placeInHeldFolder(holdJudged(place('full')), 'in'))
  // Without `isEmptied`, a folder that still holds something counts as one that can't be removed.
  await own.removes(at('full'))
  await own.makes(at('file'))
  expect(await noted()).toEqual([])
})

test('a removed file is kept without being copied, and nothing is kept of the chat’s own temporary files', async () => {
  const { at, disk, noted, own, place } = begin()
  writeFileSync(place('film'), 'long')
  const { ino } = statSync(place('film'))
  await own.removes(at('film'))
  rmSync(place('film'))
  const [{ original }] = (await noted()) as { original: { copy: string } }[]
  // The same inode means a further hard link; a copy would have its own.
  expect(statSync(original.copy).ino).toBe(ino)

  const temp = placeInHeldFolder(
    holdJudged(path.dirname(disk.write(path.join(disk.machineDir, WORKSPACE_MACHINE_ENTRIES.chatTemp, 'chat/file'), ''))),
    'file',
  )
  await own.writes(temp)
  await own.removes(temp)
  // Still just the removal of 'film'.
  expect(await noted()).toHaveLength(1)
})
