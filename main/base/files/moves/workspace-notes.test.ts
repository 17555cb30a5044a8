/*
 * Opens the notes of two computers over one temporary workspace on the real disk, and checks what
 * each is told of moves noted by the other. The steps build on each other: files, notes and the
 * list of followed ids carry over from one to the next. Looks run in the background, so the test
 * polls `told` before it goes on.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { newDeviceId, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openWorkspaceNotes } from './workspace-notes.ts'

test('each computer learns what another one moved in the workspace, and whether it is done here too', async () => {
  const rootDir = mkdtempSync(path.join(tmpdir(), 'notes-'))
  onTestFinished(() => rmSync(rootDir, { recursive: true, force: true }))
  const at = (name: string) => path.join(rootDir, name)
  for (const name of ['.tesselwick', 'Diary']) mkdirSync(at(name))
  const devicesDir = at('.tesselwick/devices')
  const open = async (device: DeviceId, followed: string[] = []) => {
    const told: string[] = []
    const name = ({ from, to }: { from: string; to: string }) => `${path.basename(from)} > ${path.basename(to)}`
    const notes = await openWorkspaceNotes({
      device,
      devicesDir,
      rootDir,
      isFollowed: (id) => followed.includes(id),
      onAnnounced: (move) => told.push(`announced ${name(move)}`),
      // `isFollowed` is now true for this id, so a later start with the same list doesn't wait for
      // the move again.
      onMoved: (move, { id }) => (followed.push(id), told.push(`moved ${name(move)}`)),
      onError: (error) => told.push(String(error)),
      lookEveryMs: 50,
    })
    onTestFinished(notes.close)
    return { followed, notes, told }
  }
  const laptop = newDeviceId()
  const [one, other] = [await open(newDeviceId()), await open(laptop)]
  const takeBack = await one.notes.note({ from: at('Diary'), to: at('Never') })
  await takeBack()
  await one.notes.note({ from: at('Diary'), to: at('Book') })
  // Neither this note nor the next is written: a place outside the workspace has no names below
  // it, and the private folder may not come first.
  await one.notes.note({ from: at('Diary'), to: path.dirname(rootDir) })
  await one.notes.note({ from: at('Diary'), to: at('.tesselwick/devices') })
  await expect.poll(() => other.told.at(-1)).toBe('announced Diary > Book')
  // The sync service brings the files later.
  renameSync(at('Diary'), at('Book'))
  await expect.poll(() => other.told.at(-1)).toBe('moved Diary > Book')
  const again = await open(laptop, other.followed)
  expect([one.told, again.told]).toEqual([[], []])

  // It is moved twice before anything arrives.
  await one.notes.note({ from: at('Book'), to: at('Bok') })
  await one.notes.note({ from: at('Bok'), to: at('Novel') })
  await expect.poll(() => other.told.at(-1)).toBe('announced Bok > Novel')
  renameSync(at('Book'), at('Novel'))
  // Book is gone and Bok never appeared here, so the trail leads the first note on to Novel. Both
  // are told, in the order of the notes.
  await expect.poll(() => other.told.slice(-2)).toEqual(['moved Book > Novel', 'moved Bok > Novel'])
  // There is another thing at the old place, and a program replaces it.
  writeFileSync(at('menu.md'), 'New')
  writeFileSync(at('menu-old.md'), 'Old')
  await one.notes.note({ from: at('menu.md'), to: at('menu-old.md') })
  await expect.poll(() => other.told.at(-1)).toBe('announced menu.md > menu-old.md')
  rmSync(at('menu.md'))
  // The timer looks every 50 ms while a note waits, so a look can find the old place empty here.
  // It checks that place once more after a pause.
  await sleep(150)
  writeFileSync(at('menu.md'), 'New')
  await sleep(700)
  expect(other.told.at(-1)).toBe('announced menu.md > menu-old.md')
})
