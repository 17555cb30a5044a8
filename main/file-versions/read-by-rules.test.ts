/*
 * Checks which real path, if any, placesOfChat gives for files behind links and in a folder that
 * is opened to the chat only later.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { CHAT, createChatDisk, rule } from '../shell/file-system/chat-disk.fixture.ts'
import { placesOfChat } from './read-by-rules.ts'

test('a file is identified by the target of its links, if the chat may write there, even since a moment ago', async () => {
  const disk = createChatDisk()
  for (const folder of ['.ssh', 'Tesselwick/Files/kept', 'Letters']) mkdirSync(disk.at(folder), { recursive: true })
  symlinkSync(disk.at('.ssh'), disk.at('Tesselwick/Files/keys'))
  symlinkSync(disk.at('Tesselwick/Files/kept'), disk.at('Tesselwick/Files/own'))
  const placeOf = placesOfChat({ chatId: CHAT })
  // The test creates none of these files: only the folder part is resolved, so own/a.txt becomes
  // kept/a.txt.
  const names = ['Tesselwick/Files/keys/authorized_keys', 'Tesselwick/Files/own/a.txt', 'Letters/a.txt']
  const places = () => Promise.all(names.map((name) => placeOf(disk.at(name))))
  expect(await places()).toEqual([undefined, disk.at('Tesselwick/Files/kept/a.txt'), undefined])
  // The same placeOf goes on with the rules it read before; only a refusal under those makes it
  // read them again.
  disk.set({ folders: [rule(disk.at('Letters'), 'allow')] })
  expect((await places()).at(-1)).toBe(disk.at('Letters/a.txt'))
})
