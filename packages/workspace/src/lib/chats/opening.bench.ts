/*
 * Measures two jobs over many chat folders, each against a floor that does little more than the
 * necessary disk access. The folders are written first, outside the measurements, and both
 * comparisons use the same ones.
 */
import { mkdir, open, readdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { measure } from '../../../../../tests/bench/measure.ts'
import { newDeviceId } from '../ids/device-id.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { StoreId } from '../ids/store-id.ts'
import { RecordArrivals } from '../records/arrivals/record-arrivals.ts'
import { headerOf, linesOf, message, newFolder, session, text } from '../records/chat-records.fixture.ts'
import { HEADER_BYTES } from '../records/format/record-schemas.ts'
import { logFileName } from '../records/format/record-file-names.ts'
import { allChatsFound, loadChatIndex } from './chat-index.ts'

const CHATS = 10_000
const root = newFolder()
const device = newDeviceId()

for (let index = 0; index < CHATS; index++) {
  const id = StoreId.newSessionId()
  const chat = `2026-07-03-chat-${index}` as ChatId
  const first = message(id)
  // The text has 1,200 characters, so a log holds more than its header line.
  const records = [session({ ...headerOf(device, id), chat }), first, text(id, first.message.id, 'Some words. '.repeat(100))]
  await mkdir(path.join(root, chat))
  await writeFile(path.join(root, chat, logFileName(id, device)), linesOf(records))
}

await measure({
  name: `finding ${CHATS} chats as a workspace opens, against reading the beginning of each chat's log`,
  async ours() {
    await loadChatIndex(root)
    await allChatsFound()
  },
  async floor() {
    // One buffer serves all the reads, although they overlap, because its contents are never used.
    const buffer = Buffer.alloc(HEADER_BYTES)
    const read = async (chat: string) => {
      // Each folder contains a single file, the log written above.
      const [log] = await readdir(path.join(root, chat))
      const file = await open(path.join(root, chat, log))
      await file.read(buffer, 0, HEADER_BYTES, 0)
      await file.close()
    }
    await Promise.all((await readdir(root)).map(read))
  },
  runs: 5,
})

/**
 * This device id differs from the one in the logs' names, so they come from another computer.
 * `start` runs before measuring, so its cost isn't counted.
 */
const arrivals = new RecordArrivals({ chatsDir: root, device: newDeviceId(), onArrival: () => {}, watch: false })
await arrivals.start()
await measure({
  name: `looking for news of other computers in ${CHATS} chats, against listing their folders`,
  ours: () => arrivals.look(),
  async floor() {
    // Lists one folder after another, unlike the first floor, which reads them concurrently.
    for (const chat of await readdir(root)) await readdir(path.join(root, chat))
  },
  runs: 5,
})
