import { existsSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { CHAT_DB_FILE_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { entriesIn, holdsDatabaseAlone } from './chat-folder.ts'
import { convertChat, type ChatOutcome, type Converting } from './convert-chat.ts'

export type ConvertedChat = {
  dir: string
  outcome: ChatOutcome | { kind: 'unchanged' }
  /** Whether the chat wasn't converted and no records hold its conversation. */
  onDatabaseAlone: boolean
}
type ConvertedWorkspace = {
  chats: ConvertedChat[]
  counts: Record<ConvertedChat['outcome']['kind'], number>
  /** Whether every chat now has its records, apart from those whose stores are damaged. */
  complete: boolean
}

export type ConvertingWorkspace = Converting & {
  /** The only chats to check, for a workspace in which an earlier launch found all converted. */
  only?: readonly string[] | undefined
  /** Whether a chat's store is damaged and hasn't changed since it was last read. */
  isUnchanged?: (dir: string) => boolean
  /** Called with the number of finished chats and their total. */
  onProgress?: (done: number, all: number) => void
}

const LEFT_UNCONVERTED: ReadonlySet<ConvertedChat['outcome']['kind']> = new Set(['different', 'failed', 'unchanged', 'unreadable'])

/** Kept low, because a chat whose store must be downloaded blocks one of the process's four file threads. */
export const CHATS_AT_ONCE = 3

/** Converts every chat in the chats folder. Rejects only if the folder can't be listed. */
export async function convertWorkspaceChats(chatsDir: string, converting: ConvertingWorkspace): Promise<ConvertedWorkspace> {
  const found = entriesIn(chatsDir).filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
  const only = converting.only?.filter((name) => existsSync(path.join(chatsDir, name, CHAT_DB_FILE_NAME)))
  const dirs = (only ?? found.map(({ name }) => name)).map((name) => path.join(chatsDir, name))
  let done = 0
  const chats = await fewAtOnce(dirs.toSorted(), CHATS_AT_ONCE, async (dir): Promise<ConvertedChat> => {
    await pause()
    const outcome = converting.isUnchanged?.(dir) ? { kind: 'unchanged' as const } : await convertChat(dir, converting)
    const isLeft = LEFT_UNCONVERTED.has(outcome.kind)
    const onDatabaseAlone = isLeft && (await holdsDatabaseAlone(dir, converting.device))
    converting.onProgress?.(++done, dirs.length)
    return { dir, outcome, onDatabaseAlone }
  })
  const counts = {
    'already-converted': 0,
    converted: 0,
    different: 0,
    failed: 0,
    'no-store': found.length - dirs.length,
    salvaged: 0,
    unchanged: 0,
    unreadable: 0,
  }
  for (const { outcome } of chats) counts[outcome.kind]++
  return { chats, counts, complete: !counts.failed }
}
