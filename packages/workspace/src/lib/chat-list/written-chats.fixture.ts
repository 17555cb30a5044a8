/*
 * Builds chat folders on disk for tests and benchmarks by writing the record logs directly, with
 * no workspace open. A chat gets one session in a single log file, named after that session and
 * the device said to have written it. The bulk writer goes through the single one and returns the
 * ids in the order written.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { newDeviceId } from '../ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import { StoreId } from '../ids/store-id.ts'
import { headerOf, linesOf, message, minute, session, text } from '../records/chat-records.fixture.ts'
import { logFileName } from '../records/format/record-file-names.ts'

export type WrittenTurn = { asked: string; reply: string }

/** Writes a chat with finished turns, as if from another computer. Call it before the index is read. */
export function writeChat(chatsDir: string, name: string, turns: readonly WrittenTurn[], device = newDeviceId()): ChatId {
  const id = StoreId.newSessionId()
  const chat = ChatIdSchema.parse(`2026-07-03-${name}`)
  const records = turns.flatMap((turn, index) => {
    // Each turn takes three minutes of its own: turn 0 has minutes 1, 2 and 3, and turn 1 has 4, 5
    // and 6.
    const [askedAt, repliedAt, finishedAt] = [1, 2, 3].map((count) => minute(index * 3 + count))
    const asked = message(id, askedAt)
    const reply = message(id, repliedAt, { role: 'assistant' })
    // Without `finishedAt`, the reply would count as one that its agent is still writing.
    const finished = { ...reply, message: { ...reply.message, metadata: { ...reply.message.metadata, finishedAt } } }
    return [asked, text(id, asked.message.id, turn.asked, askedAt), finished, text(id, reply.message.id, turn.reply, askedAt)]
  })
  mkdirSync(path.join(chatsDir, chat), { recursive: true })
  writeFileSync(path.join(chatsDir, chat, logFileName(id, device)), linesOf([session({ ...headerOf(device, id), chat }), ...records]))
  return chat
}

/** The same for many chats with one question and one reply each. */
export function writeChats(chatsDir: string, count: number, words = (index: number) => `Plan trip ${index}`): ChatId[] {
  const device = newDeviceId()
  return Array.from({ length: count }, (_, index) => {
    const reply = `Here is a plan for trip ${index}.\n\n${'Some more words of it. '.repeat(40)}`
    return writeChat(chatsDir, `trip-${index}`, [{ asked: words(index), reply }], device)
  })
}
