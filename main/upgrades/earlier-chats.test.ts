/*
 * Calls earlierChats again and again over one folder of chats on a real disk, where 300 hold
 * nothing from an earlier version and two do. The note in machineDir carries over from call to
 * call, so the calls stand for launches and their order matters.
 */
import { existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { earlierChats } from './earlier-chats.ts'
import { oldFiles } from './old-files.fixture.ts'

test('thousands of chats are checked once, and those that an older app changes are still found', async () => {
  // More than the 200 new folders from which a note is written.
  const names = Array.from({ length: 300 }, (_, index) => `2026-07-03-trip-${index}`)
  const log = (name: string) => `.tesselwick/chats/${name}/ses_1.dev_1.jsonl`
  const { at, given } = oldFiles({
    ...Object.fromEntries(names.map((name) => [log(name), ''])),
    '.tesselwick/chats/2026-07-02-old/chat.db': '',
    '.tesselwick/chats/2026-07-02-older/.tesselwick/task.db': '',
  })
  const noted = path.join(given.machineDir, 'current-chats.json')
  const old = ['2026-07-02-old', '2026-07-02-older']
  expect((await earlierChats(given)).toSorted()).toEqual(old)
  // What has just changed can change again within one tick of the disk's clock.
  expect(existsSync(noted)).toBe(false)
  // After this wait the 300 folders get stamps, so they count as fresh and the note is written.
  await wait(2100)
  expect((await earlierChats(given)).toSorted()).toEqual(old)
  // The two old chats are not in the note, so the next launch looks into them again.
  expect(Object.keys(Object.values(JSON.parse(readFileSync(noted, 'utf8')) as Record<string, object>)[0]).toSorted()).toEqual(
    names.toSorted(),
  )

  const settings = at(`.tesselwick/chats/${names[7]}/settings.json`)
  // This chat is noted by now, so only a changed stamp gets it looked into again.
  writeFileSync(settings, '{}')
  // A sync service copies the times of folders from another computer.
  utimesSync(path.dirname(settings), 0, 0)
  expect((await earlierChats(given)).toSorted()).toEqual([...old, names[7]])
  rmSync(settings)
  expect((await earlierChats(given)).toSorted()).toEqual(old)
})
