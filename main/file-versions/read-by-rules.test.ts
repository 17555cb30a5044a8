import { mkdirSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { canonicalizeThroughMissing } from '../permissions/places/host-paths.ts'
import { CHAT, createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { mayLieIn } from './read-by-rules.ts'

test('a link that the agent could have made leads only where the agent writes', async () => {
  const disk = createChatDisk()
  for (const folder of ['.ssh', 'other', 'Tesselwick/Files/kept']) mkdirSync(disk.at(folder), { recursive: true })
  symlinkSync(disk.at('.ssh'), disk.at('Tesselwick/Files/keys'))
  symlinkSync(disk.at('Tesselwick/Files/kept'), disk.at('Tesselwick/Files/own'))
  symlinkSync(disk.at('other'), disk.at('persons'))
  const mayLie = await mayLieIn({ chatId: CHAT })
  const names = ['Tesselwick/Files/keys/authorized_keys', 'Tesselwick/Files/own/a.txt', 'Tesselwick/Files/new/a.txt', 'persons/a.txt']
  const leadsTo = (name: string) => canonicalizeThroughMissing(disk.at(name)) ?? ''
  expect(names.map((name) => mayLie(disk.at(name), leadsTo(name)))).toEqual([false, true, true, true])
  // A folder on the way was a link for a moment.
  expect(mayLie(disk.at('Tesselwick/Files/new/a.txt'), disk.at('.ssh/a.txt'))).toBe(false)
})
