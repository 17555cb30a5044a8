/*
 * Checks `replaceRead` on real files: against a program that saves at the same time, for what the
 * new file takes over and announces, and against a file held open for writing. Each test makes a
 * temporary folder, writes texts into it and passes on the places that this returns. `isAsRead`
 * then tells whether a file still holds what the test read.
 */
import { closeSync, mkdtempSync, openSync, readdirSync, readFileSync, realpathSync, statSync, watch, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { holdJudged, placeInHeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { expect, test } from 'vitest'
import { followReplaced } from './identity.ts'
import { holds, replaceRead } from './replace-read.ts'
import { startSaving } from './saving-program.fixture.ts'

function createFolder() {
  // The system's temporary folder can itself be reached through a link, so the path is resolved
  // before the folder is held.
  const real = realpathSync(mkdtempSync(path.join(tmpdir(), 'replace-')))
  const folder = holdJudged(real)
  return {
    real,
    write(name: string, text: string, mode?: number) {
      writeFileSync(path.join(real, name), text, { mode })
      return placeInHeldFolder(folder, name)
    },
  }
}

test('nothing is lost that another program saves while its files are replaced over and over', async () => {
  const folder = createFolder()
  const places = Array.from({ length: 12 }, (_, index) => folder.write(`letter ${index}.md`, 'Dear Ann,\n'))
  // With 12 files, the program saves about every 4 ms, so its 1000 saves leave the loop several
  // seconds to collide with them.
  const program = startSaving(
    places.map((place) => place.real),
    1000,
  )
  const answers: boolean[] = []
  while (program.isSaving()) {
    for (const place of places) {
      const read = readFileSync(place.at)
      // The program is just saving.
      if (!read.length) continue
      // Without the `g` flag, only the first line changes: "Dear Ann,\nSentence 1.\n" becomes
      // "Round 0.\nSentence 1.\n". The program's sentences stay, so a missing one means that a
      // save was overwritten.
      const next = Buffer.from(read.toString().replace(/.*\n/, `Round ${answers.length}.\n`))
      answers.push(await replaceRead(place, next, { flush: false, isAsRead: holds(read), like: statSync(place.at) }))
    }
  }
  expect(program.vanished()).toEqual([])
  expect(answers.filter(Boolean).length).toBeGreaterThan(100)
  // At least one replacement must have met a newer save and given way, or the test wouldn't have
  // exercised the collision.
  expect(answers).toContain(false)
  expect(readdirSync(folder.real)).toHaveLength(places.length)
})

test('the next version takes over the permissions, and whoever knows the file hears of it', async () => {
  const place = createFolder().write('plan.txt', 'one', 0o640)
  const was = statSync(place.at)
  const heard: [string, string][] = []
  const unfollow = followReplaced((replaced) => heard.push([replaced.was.ino, replaced.is.ino]))
  expect(await replaceRead(place, Buffer.from('two'), { isAsRead: holds(Buffer.from('one')), like: was })).toBe(true)
  // "two" is as long as "one", so the size doesn't give the change away and the bytes have to be
  // compared.
  expect(await replaceRead(place, Buffer.from('three'), { isAsRead: holds(Buffer.from('one')), like: was })).toBe(false)
  unfollow()
  const is = statSync(place.at)
  expect(readFileSync(place.at, 'utf8')).toBe('two')
  expect(is.mode).toBe(was.mode)
  expect(heard[0]).toEqual([String(was.ino), String(is.ino)])
})

test.runIf(process.platform === 'linux')('whoever follows the folder hears last of the file that it is there', async () => {
  const folder = createFolder()
  const place = folder.write('plan.txt', 'one')
  const renamed: (string | null)[] = []
  const watcher = watch(folder.real, (what, name) => what === 'rename' && renamed.push(name))
  await replaceRead(place, Buffer.from('two'), { isAsRead: holds(Buffer.from('one')), like: statSync(place.at) })
  // The last one is the old file, which was set aside and is deleted.
  await expect.poll(() => renamed.slice(-2)).toEqual(['plan.txt', expect.stringMatching(/\.tmp$/)])
  watcher.close()
})

test.runIf(process.platform === 'linux')('a file that another program keeps open to write is not replaced', async () => {
  const folder = createFolder()
  const place = folder.write('log', 'one')
  const open = openSync(place.at, 'a')
  // `isAsRead` agrees to anything here, so only the open descriptor can stop the replacement.
  const replace = () => replaceRead(place, Buffer.from('two'), { isAsRead: () => true, like: statSync(place.at) })
  // The rejection comes after about 50 ms of retries, and the temporary file must be gone by then
  // too.
  await expect(replace()).rejects.toMatchObject({ code: 'EBUSY' })
  expect(readdirSync(folder.real)).toEqual(['log'])
  closeSync(open)
  expect(await replace()).toBe(true)
})
