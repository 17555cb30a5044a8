import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { newDeviceId } from '../ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import { StoreId } from '../ids/store-id.ts'
import { headerOf, linesOf, message, minute, session, text } from '../records/chat-records.fixture.ts'
import { logFileName } from '../records/format/record-file-names.ts'

/** Writes chats of one question and one reply as another computer left them. To be called before the index is read. */
export function writeChats(chatsDir: string, count: number, words = (index: number) => `Plan trip ${index}`): ChatId[] {
  const device = newDeviceId()
  return Array.from({ length: count }, (_, index) => {
    const id = StoreId.newSessionId()
    const chat = ChatIdSchema.parse(`2026-07-03-trip-${index}`)
    const asked = message(id)
    const reply = message(id, minute(2), { role: 'assistant' })
    const finished = { ...reply, message: { ...reply.message, metadata: { ...reply.message.metadata, finishedAt: minute(3) } } }
    const records = [
      session({ ...headerOf(device, id), chat }),
      asked,
      text(id, asked.message.id, words(index)),
      finished,
      text(id, reply.message.id, `Here is a plan for trip ${index}.\n\n${'Some more words of it. '.repeat(40)}`),
    ]
    mkdirSync(path.join(chatsDir, chat), { recursive: true })
    writeFileSync(path.join(chatsDir, chat, logFileName(id, device)), linesOf(records))
    return chat
  })
}
