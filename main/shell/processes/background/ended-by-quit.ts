import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { readFile } from '../../../base/files/own-data.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { publisher } from '../../../base/publisher.ts'
import { allRecords, publishChanged } from './registry.ts'

// No command survives a restart of the app. A small file always names the running ones, so that their chats can tell the person after a
// quit or a crash.

const EndedByQuitSchema = z.object({
  id: z.string(),
  chatId: ChatIdSchema,
  sessionId: StoreId.SessionSchema,
  command: z.string(),
  explanation: z.string().optional(),
  startedAt: z.number(),
  /** Relative to the chat's work folder. */
  logFilePath: z.string(),
})
type EndedByQuit = z.infer<typeof EndedByQuitSchema>

const MOST_KEPT = 50
/** With files written inline, a command can be very long. */
const MOST_OF_COMMAND = 4000

let known: EndedByQuit[] = []

const fileIn = (userDataDir: string) => path.join(userDataDir, 'ended-by-quit.json')

/** Keeps the file up to date. Returns a function that stops it, which must be called before the app ends the programs. */
export function noteRunningCommands(userDataDir: string): () => void {
  let noted = ''
  return publisher.subscribe('backgroundProcesses.changed', () => {
    const text = JSON.stringify([...known, ...runningCommands()].slice(-MOST_KEPT))
    if (text !== noted) writeWholeFile(fileIn(userDataDir), text)
    noted = text
  })
}

const runningCommands = (): EndedByQuit[] =>
  allRecords()
    .filter(({ status }) => status === 'running')
    .map(({ chatId, handle: { command, explanation, startedAt }, id, logFilePath, sessionId }) => ({
      id,
      chatId,
      sessionId,
      command: startOfText(command, MOST_OF_COMMAND),
      explanation,
      startedAt,
      logFilePath,
    }))

export async function readCommandsEndedByQuit(userDataDir: string): Promise<void> {
  try {
    known = z.array(EndedByQuitSchema).parse(JSON.parse(await readFile(fileIn(userDataDir), 'utf8')))
  } catch {
    // The file is missing before the first command. Without it, chats only lack these cards.
    return
  }
  for (const chatId of new Set(known.map((command) => command.chatId))) publishChanged(chatId)
}

export const commandsEndedByQuit = (chatId: ChatId): EndedByQuit[] => known.filter((command) => command.chatId === chatId)

export function forgetCommandsEndedByQuit(chatId: ChatId): void {
  known = known.filter((command) => command.chatId !== chatId)
}
