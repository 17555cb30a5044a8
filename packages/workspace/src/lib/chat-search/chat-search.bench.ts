/*
 * Measures how long the chat search takes to read 10,000 generated chats, how long the main thread
 * is held up meanwhile, and how fast searches are afterwards. The chats are on disk before the
 * workspace opens, and the config is complete before the search starts, since its thread works
 * from a copy.
 */
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { writeChat } from '../chat-list/written-chats.fixture.ts'
import { openWorkspace } from '../chats/open-workspace.fixture.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { newDeviceId } from '../ids/device-id.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../workspace-config.ts'
import { searchChats, startChatSearch } from './chat-search.ts'

const CHATS = 10_000
const MOST_MS = 1_000
// Keeps Node running during the awaits: the search thread is unreferenced, and a pending promise
// alone doesn't hold the process open.
setInterval(() => {}, 60_000)

const SOME =
  `soup kitchen onion invoice tenant breakfast boiler quarterly forecast letter garden school museum ticket harbour bicycle lesson
homework budget meeting minutes flight passport dentist insurance recipe plaster window carpet concert birthday holiday`.split(/\s+/)
let seed = 1
/**
 * The fixed seed gives the same texts on every run. Products stay below 2 ** 53, so the remainders
 * are exact.
 */
const random = () => (seed = (seed * 16_807) % 2_147_483_647) / 2_147_483_647
const sentence = () => {
  const words = Array.from({ length: 14 }, () =>
    random() < 0.3 ? SOME[Math.floor(random() * SOME.length)] : 'and then the other'.split(' ')[Math.floor(random() * 4)],
  )
  return `${words.join(' ')} ${Math.floor(random() * 1e6).toString(36)}.`
}
const reply = () => Array.from({ length: 5 }, () => Array.from({ length: 4 }, sentence).join(' ')).join('\n\n')

const rootDir = newFolder()
const device = newDeviceId()
for (let index = 0; index < CHATS; index++) {
  const turns = Array.from({ length: 4 }, (_, turn) => ({
    asked: sentence(),
    reply: turn === 1 && index === 4321 ? `${reply()}\nUse a zucchini instead.` : reply(),
  }))
  writeChat(path.join(rootDir, 'chats'), `day-${index}`, turns, device)
}
await openWorkspace({ rootDir })
setWorkspaceConfig({ ...getWorkspaceConfig(), workspaceMachineDir: rootDir })

let longest = 0
let last = performance.now()
// With no delay given, this fires about every millisecond, so a long gap means that something
// blocked the main thread.
setInterval(() => {
  const now = performance.now()
  longest = Math.max(longest, now - last)
  last = now
})
const began = performance.now()
startChatSearch()
// The first search starts the thread at once, without the 20 second wait.
while (!(await searchChats('soup')).isWhole) await pause(500)
console.log(
  `reading ${CHATS} chats took ${((performance.now() - began) / 1000).toFixed(0)} s while searching; others waited ${longest.toFixed(0)} ms at most`,
)
for (const words of ['zucchini', 'soup', 'soup onion', 'the', 'quarterly forecast dentist', 'up', 'a', 'nowhere']) {
  const times = []
  let count = 0
  for (let turn = 0; turn < 5; turn++) {
    const start = performance.now()
    count = (await searchChats(words)).found.size
    times.push(performance.now() - start)
  }
  console.log(`“${words}”: ${count} chats in ${times.map((ms) => ms.toFixed(0)).join(', ')} ms`)
  // One slow run of the five is enough to fail, but the remaining words are still measured.
  if (Math.max(...times) > MOST_MS) process.exitCode = 1
}
process.exit()
