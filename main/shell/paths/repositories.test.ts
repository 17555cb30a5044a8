/*
 * Builds real temporary folders and checks which `.git` places `gitControlFilesIn` returns and
 * which of them are mounted, not watched. An empty `.git` folder is enough to be returned, so no
 * git command has to run.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createChatDisk } from '../file-system/chat-disk.fixture.ts'
import { gitControlFilesIn } from './repositories.ts'

function newFolder() {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'repositories-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const make = (...names: string[]) =>
    names.map((name) => {
      const place = path.join(folder, name)
      mkdirSync(place, { recursive: true })
      return place
    })
  return { folder, make }
}

test('git’s settings and hooks are found at the top of a folder, in repositories below it, and in others that these ignore', () => {
  const { folder, make } = newFolder()
  const found = make('.git', 'site/.git', 'site/parts/inner/.git', 'clients/ada/2026/letters/.git')
  // Both lie in places that count as aside, so the exact comparison below fails if the quick
  // search enters them.
  make('clients/node_modules/some/.git', 'clients/.cache/some/.git')
  expect(new Set(gitControlFilesIn([folder]).map(({ place }) => place))).toEqual(new Set(found))
})

test('however many repositories there are, each is found, and those that people had first or used last are mounted read-only', async () => {
  createChatDisk()
  const { folder, make } = newFolder()
  const persons = make('site/.git', 'clients/ada/.git', 'clients/2026/letters/.git')
  // Ranking goes by birth and change time, so a modification time of 1970 here, or of tomorrow
  // below, must not decide.
  utimesSync(persons[0], 0, 0)
  // The system's clock for files moves on in steps.
  await wait(20)
  const later = new Date(Date.now() + 86_400_000)
  for (let count = 0; count < 200; count++) {
    // Only the first is a repository. The others bring the tree to over 800 folders, past the 300
    // that are looked at regardless of time.
    const [own] = make(`a${count}/.git`, `clients/a${count}/deep`, `clients/2026/a${count}`)
    utimesSync(own, later, later)
  }
  // On a busy computer, one look isn't enough for everything.
  const places = await vi.waitFor(() => {
    // Each try keeps what earlier ones found, so the count grows to 3 + 200.
    const found = gitControlFilesIn([folder])
    expect(found).toHaveLength(203)
    return found
  })
  const mounted = places.flatMap(({ isWatched, place }) => (isWatched ? [] : place))
  // On Linux, 50 of the 100 mounts go to the repositories born first, which include these three.
  expect(mounted).toEqual(expect.arrayContaining(persons))
  expect(mounted.length).toBeLessThanOrEqual(process.platform === 'linux' ? 100 : 203)
})
