import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { readFile } from '../../../base/files/own-data.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { allRecords, publishChanged } from './registry.ts'

// No command survives a restart of the app. A small file says which ones ended that way, so that their chats can tell the person.

const EndedByQuitSchema = z.object({
  id: z.string(),
  chatId: ChatIdSchema,
  sessionId: StoreId.SessionSchema,
  command: z.string(),
  explanation: z.string().optional(),
  startedAt: z.number(),
  ranMs: z.number(),
})
type EndedByQuit = z.infer<typeof EndedByQuitSchema>

const MOST_KEPT = 50
/** With files written inline, a command can be very long. */
const MOST_OF_COMMAND = 4000

let known: EndedByQuit[] = []

const fileIn = (userDataDir: string) => path.join(userDataDir, 'ended-by-quit.json')

/** Must be called before the programs are ended. */
export function keepCommandsEndedByQuit(userDataDir: string): void {
  const now = Date.now()
  const running = allRecords().filter(({ status }) => status === 'running')
  const ended = running.map(({ chatId, handle: { command, explanation, startedAt }, id, sessionId }) => ({
    id,
    chatId,
    sessionId,
    command: startOfText(command, MOST_OF_COMMAND),
    explanation,
    startedAt,
    ranMs: Math.max(0, now - startedAt),
  }))
  known = [...known, ...ended].slice(-MOST_KEPT)
  writeWholeFile(fileIn(userDataDir), JSON.stringify(known))
}

export async function readCommandsEndedByQuit(userDataDir: string): Promise<void> {
  try {
    known = z.array(EndedByQuitSchema).parse(JSON.parse(await readFile(fileIn(userDataDir), 'utf8')))
  } catch {
    // The file is missing before the first quit. Without it, chats only lack these cards.
    return
  }
  for (const chatId of new Set(known.map((command) => command.chatId))) publishChanged(chatId)
}

export const commandsEndedByQuit = (chatId: ChatId): EndedByQuit[] => known.filter((command) => command.chatId === chatId)

export function forgetCommandsEndedByQuit(chatId: ChatId): void {
  known = known.filter((command) => command.chatId !== chatId)
}
