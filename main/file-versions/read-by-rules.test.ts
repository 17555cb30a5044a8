import { mkdirSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { CHAT, createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { leadsAwayIn } from './read-by-rules.ts'

test('a link that the agent could have made leads only where the agent writes', async () => {
  const disk = createChatDisk()
  for (const folder of ['.ssh', 'other', 'Tesselwick/Files/kept']) mkdirSync(disk.at(folder), { recursive: true })
  symlinkSync(disk.at('.ssh'), disk.at('Tesselwick/Files/keys'))
  symlinkSync(disk.at('Tesselwick/Files/kept'), disk.at('Tesselwick/Files/own'))
  symlinkSync(disk.at('other'), disk.at('persons'))
  const leadsAway = await leadsAwayIn({ chatId: CHAT })
  const names = ['Tesselwick/Files/keys/authorized_keys', 'Tesselwick/Files/own/a.txt', 'Tesselwick/Files/new/a.txt', 'persons/a.txt']
  expect(names.map((name) => leadsAway(disk.at(name)))).toEqual([true, false, false, false])
})
