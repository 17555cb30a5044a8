import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { resolveChat } from '../../chats/chat-index.ts'
import { withChatRecords } from '../../chats/with-chat-records.ts'
import type { FoldedChat } from '../../records/fold/folded-chat.ts'
import { writingChatRecords } from '../../records/write/this-chat-records.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { writtenBy } from '../message-facts.ts'

type Places = {
  /** The folders to look in, such as the one for finished files. */
  bases: readonly string[]
  /** Converts a path from the form that the agent's shell uses. */
  hostPathOf: (shellPath: string) => string
}

/** The folders with files that a chat and its tasks wrote and that still exist, sorted by path. */
export async function foldersChatWrote(id: string, { bases, hostPathOf }: Places): Promise<string[]> {
  const chatId = writingChatRecords() && resolveChat(id)
  if (!chatId) return []
  const read = await withChatRecords(chatId, async (records) => (await records.read(chatId)).chat)
  if (!read.ok) return []
  const { hostPaths, shellPaths } = filesWritten(read.value)
  const files = new Set([...hostPaths, ...shellPaths.map(hostPathOf)])
  const folders = new Set<string>()
  const apart = Array.from(new Set(bases))
  for (const file of files) {
    const folder = folderOf(file, apart)
    if (folder && !folders.has(folder) && (await isFile(file))) folders.add(folder)
  }
  return Array.from(folders).toSorted((one, other) => (one < other ? -1 : 1))
}

/** The files that the chat's sessions wrote: as seen on disk, and as named in the results of file tools. */
function filesWritten({ sessions }: FoldedChat): { hostPaths: string[]; shellPaths: string[] } {
  const hostPaths = new Set<string>()
  const shellPaths = new Set<string>()
  for (const part of sessions.flatMap(({ messages }) => messages.flatMap(({ parts }) => parts))) {
    if (isToolPart(part)) for (const file of writtenBy(part)) shellPaths.add(file)
    else if (part.type === 'data-stepFacts') {
      for (const { change, path: file } of part.data.files) if (change === 'created' || change === 'changed') hostPaths.add(file)
    }
  }
  return { hostPaths: Array.from(hostPaths), shellPaths: Array.from(shellPaths) }
}

/**
 * The folder to show for a file: the base that contains it, or a folder one or two levels below that. Nothing for files in hidden folders.
 */
function folderOf(file: string, bases: readonly string[]): string | undefined {
  for (const base of bases) {
    const below = hostPathWithin(base, file)
    if (below === null || below === '/') continue
    const steps = below.slice(1).split('/')
    if (steps.some((step) => step.startsWith('.'))) return undefined
    return path.join(base, ...steps.slice(0, -1).slice(0, 2))
  }
  return undefined
}

async function isFile(file: string) {
  try {
    return (await lstat(file)).isFile()
  } catch {
    return false
  }
}
