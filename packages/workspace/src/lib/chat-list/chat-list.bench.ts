/*
 * Times how long the chat list takes to be complete with 10,000 chats, against plainly reading the
 * same files, and how long one rename takes to reach a follower of the list. The first process
 * writes the chats, takes both measurements and runs this script again on the same folder and
 * device id; that second process measures only the listing. The steps run at top level and share
 * one list iterator, so their order matters.
 */
import { spawnSync } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { measure, report } from '../../../../../tests/bench/measure.ts'
import { saveMark } from '../chats/marks.ts'
import { openWorkspace } from '../chats/open-workspace.fixture.ts'
import { newDeviceId } from '../ids/device-id.ts'
import { ChatIdSchema } from '../ids/folder-name.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../workspace-config.ts'
import { followChatList } from './live/follow-chat-list.ts'
import { refreshChatRow } from './live/reading.ts'
import type { ChatListEvent } from './rows/chat-list-row.ts'
import { writeChats } from './written-chats.fixture.ts'

const CHATS = 10_000
// The list's own timers don't keep the process running.
setInterval(() => {}, 60_000)
// A second process opens the same workspace, like the next launch does.
const [rootDir = newFolder(), deviceId = newDeviceId()] = process.argv.slice(2)
/**
 * Without arguments `argv` holds only the executable and the script, so its length is 2. The
 * spawned run gets two more and has 4.
 */
const isFirst = process.argv.length < 3
const chatsDir = path.join(rootDir, 'chats')
if (isFirst) writeChats(chatsDir, CHATS)
await openWorkspace({ rootDir })
setWorkspaceConfig({ ...getWorkspaceConfig(), deviceId })

async function readFiles() {
  const began = performance.now()
  for (const chat of await readdir(chatsDir))
    for (const file of await readdir(path.join(chatsDir, chat))) await readFile(path.join(chatsDir, chat, file))
  return performance.now() - began
}
// The time of this pass is dropped. It brings the files into the system's cache, so that the floor
// isn't inflated by a cold disk.
await readFiles()
const floor = await readFiles()

const start = performance.now()
let longest = 0
let last = start
/**
 * Fires about every millisecond while the event loop is free. If ticks come at 10 ms and then at
 * 60 ms, other work had to wait for 50 ms.
 */
const ticks = setInterval(() => {
  const now = performance.now()
  longest = Math.max(longest, now - last)
  last = now
})
const memory = process.memoryUsage().heapUsed
const list = followChatList()
const next = async () => (await list.next()).value as ChatListEvent
let part = await next()
const firstPartMs = performance.now() - start
while (part.hasMore) part = await next()
clearInterval(ticks)
const name = `listing ${CHATS} chats at the ${isFirst ? 'first' : 'next'} launch, against reading their files`
report({ name, ours: [performance.now() - start], floor: [floor] })
const held = (process.memoryUsage().heapUsed - memory) / 2 ** 20
console.log(`the newest chats were there after ${firstPartMs.toFixed(0)} ms`)
console.log(`longest wait of others meanwhile: ${longest.toFixed(0)} ms; memory taken: ${held.toFixed(0)} MB`)
// The second process must end here, or it would go on to spawn a third, and so on.
if (!isFirst) process.exit()

const chat = ChatIdSchema.parse('2026-07-03-trip-5000')
let names = 0
let bytes = 0
const rename = () => {
  const title = `Boat trip ${++names}`
  return saveMark(chat, (row) => ({ ...row, title, titleSettledAt: new Date() }))
}
await pause(3_000)
await measure({
  name: `one rename among ${CHATS} chats until windows are told, against the rename alone`,
  async ours() {
    await rename()
    await refreshChatRow(chat)
    bytes = Math.max(bytes, JSON.stringify(await next()).length)
  },
  // Returns its own time so that the wait for the list isn't counted. The event is still taken, or
  // the next `ours` would receive this rename's change.
  async floor() {
    const began = performance.now()
    await rename()
    const took = performance.now() - began
    await next()
    return took
  },
})
console.log(`the largest change has ${bytes} bytes`)
if (bytes >= 2_000) process.exitCode = 1
spawnSync(process.execPath, [import.meta.filename, rootDir, deviceId], { stdio: 'inherit' })
// The interval at the top would keep the process alive. Without an argument, `exit` uses the
// `exitCode` set above.
process.exit()
