import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { measure, report } from '../../../../../tests/bench/measure.ts'
import { loadChatIndex } from '../chats/chat-index.ts'
import { saveMark } from '../chats/marks.ts'
import { openWorkspace } from '../chats/open-workspace.fixture.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { followChatList } from './live/follow-chat-list.ts'
import { refreshChatRow } from './live/reading.ts'
import type { ChatListEvent } from './rows/chat-list-row.ts'
import { writeChats } from './written-chats.fixture.ts'

const CHATS = 10_000
const rootDir = newFolder()
const chatsDir = path.join(rootDir, 'chats')
const chats = writeChats(chatsDir, CHATS)
await openWorkspace({ rootDir })

const readEach = async () => {
  for (const chat of await readdir(chatsDir))
    for (const file of await readdir(path.join(chatsDir, chat))) await readFile(path.join(chatsDir, chat, file))
}
await readEach()
const began = performance.now()
await readEach()
const floor = performance.now() - began

const heap = () => {
  globalThis.gc?.()
  return process.memoryUsage().heapUsed / 2 ** 20
}
await loadChatIndex()
const before = heap()
const start = performance.now()
let longest = 0
let last = start
const ticks = setInterval(() => {
  const now = performance.now()
  longest = Math.max(longest, now - last)
  last = now
})
const list = followChatList()
const next = async () => (await list.next()).value as ChatListEvent
await next()
clearInterval(ticks)
report({ name: `listing ${CHATS} chats as a workspace opens, against reading their files`, ours: [performance.now() - start], floor: [floor] })
console.log(`longest wait of others meanwhile: ${longest.toFixed(0)} ms; memory held: ${(heap() - before).toFixed(0)} MB`)
await pause(200)

let names = 0
let bytes = 0
const rename = () => {
  const title = `Boat trip ${++names}`
  return saveMark(chats[5_000], (row) => ({ ...row, title, titleSettledAt: new Date() }))
}
await measure({
  name: `one rename among ${CHATS} chats until windows are told, against the rename alone`,
  async ours() {
    await rename()
    await refreshChatRow(chats[5_000])
    bytes = Math.max(bytes, JSON.stringify(await next()).length)
  },
  async floor() {
    await rename()
    await pause(100)
    await next()
    return undefined
  },
})
console.log(`the largest change was ${bytes} bytes`)
if (bytes >= 2_000) process.exitCode = 1
process.exit()
