/*
 * Follows one kept version from the turn that created it to the copies handed to other programs. A
 * read-only and a writable copy are requested first, then put under pressure by an agent's
 * commands, by another program's write and by the passing of days. The steps build on each other:
 * the last one needs the copies to be gone already.
 */
import { appendFileSync, chmodSync, existsSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pathForOthers } from './for-others.ts'
import { trimAllVersions } from './trim-versions.ts'
import { openPrograms } from './undo/programs.fixture.ts'
import { versionRecords } from './version-records.ts'

test('other programs get a copy of a kept version, with the file’s name, which no agent can change and which doesn’t stay', async () => {
  const programs = await openPrograms()
  onTestFinished(() => programs.close())
  programs.put({ 'Letter.odt': 'before' })
  await programs.turn(`printf after > Letter.odt`)
  const { copy: version = '' } = (await versionRecords(programs.turns.chatId)).find(({ kind }) => kind === 'original')!

  // The letter itself lies outside the versions folder, so its own path comes back.
  expect(await pathForOthers(programs.at('Letter.odt'), { isReadOnly: true })).toBe(programs.at('Letter.odt'))
  const opened = await pathForOthers(version, { isReadOnly: true })
  const pasted = await pathForOthers(version)
  expect([opened, pasted].map((at) => [path.basename(at), readFileSync(at, 'utf8'), statSync(at).mode & 0o222])).toEqual([
    ['Letter.odt', 'before', 0],
    ['Letter.odt', 'before', statSync(version).mode & 0o222],
  ])
  // The version has 6 bytes, yet a limit of 3 doesn't reject: the untouched earlier copy is
  // returned before any size is checked.
  await expect(pathForOthers(version, { mostBytes: 3 })).resolves.toBe(pasted)

  await programs.turn(`printf agent > '${pasted}' || true`, `rm -f '${opened}' || true`)
  expect([opened, pasted].map((at) => readFileSync(at, 'utf8'))).toEqual(['before', 'before'])
  // Another program may write there all the same.
  chmodSync(opened, 0o600)
  // This changes the size from 6 to 15 bytes, so the remembered stamp no longer matches and the
  // next call makes a new copy.
  appendFileSync(opened, ' and more')
  const again = await pathForOthers(version, { isReadOnly: true })
  expect([again === opened, readFileSync(again, 'utf8'), readFileSync(version, 'utf8')]).toEqual([false, 'before', 'before'])

  const now = Date.now()
  // Copies outlast 13 days but not 15.
  for (const [days, isThere] of [[13, true] as const, [15, false] as const]) {
    vi.spyOn(Date, 'now').mockReturnValue(now + days * 24 * 60 * 60_000)
    await trimAllVersions()
    expect([opened, pasted, again].map((at) => existsSync(path.dirname(at)))).toEqual(Array(3).fill(isThere))
  }
  vi.restoreAllMocks()

  rmSync(version)
  symlinkSync(programs.at('Letter.odt'), version)
  // With the earlier copy trimmed, the version has to be opened again, and the link in its place
  // is refused.
  await expect(pathForOthers(version)).rejects.toThrow('ELOOP')
})
