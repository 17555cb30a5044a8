import { statSync } from 'node:fs'
import path from 'node:path'
import { MEMORY_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { changeTextNow } from '../base/files/encoded-text.ts'
import { entriesNow } from '../permissions/places/host-paths.ts'
import { holdShared } from '../shell/file-system/shared-folder.ts'
import { utcStamp } from '../draft-files/utc-stamp.ts'
import type { Keys } from '../../packages/shared/src/other-keys.ts'
import { earlierRecord, FILE_MAX_BYTES, isMemoryFileName, splitMemoryFile } from './memories.ts'
import { writeMemoryRecords } from './memory-records.ts'
import type { MemoryRecord } from './memory.ts'

type Moved = { done: string[]; left: { where: string; error: unknown }[] }

/** Returns the chat of a session, or undefined if it isn't known yet. */
type ChatOf = (session: unknown) => { chat?: ChatId } | undefined

/**
 * Moves the fields that older builds kept in memory files to the store. Call it at every start, because other computers may still run such
 * a build. With `hasChatsToCome`, some chats' records are still missing, so memories from unknown chats keep their fields until then.
 */
export function moveMemoryFrontMatterToStore(rootDir: string, device: DeviceId, { hasChatsToCome = false } = {}): Moved {
  const dir = path.join(rootDir, MEMORY_FOLDER_NAME)
  const moved: Moved = { done: [], left: [] }
  let chats: Map<string, ChatId> | undefined
  const chatOf: ChatOf = (session) => {
    chats ??= chatsBySession(workspaceLayout(rootDir).chatsDir)
    const chat = chats.get(String(session))
    return chat || !hasChatsToCome ? { ...(chat && { chat }) } : undefined
  }
  for (const file of memoryFilesIn(dir)) {
    try {
      if (moveOne(dir, file, device, chatOf)) moved.done.push(`took ${file}'s front matter into the memory store`)
    } catch (error) {
      moved.left.push({ where: path.join(dir, file), error })
    }
  }
  return moved
}

const memoryFilesIn = (dir: string): string[] =>
  entriesNow(dir)
    .filter((entry) => entry.isFile() && isMemoryFileName(entry.name))
    .map(({ name }) => name)
    .toSorted()

function moveOne(dir: string, file: string, device: DeviceId, chatOf: ChatOf): boolean {
  const { mtime, mtimeMs, size } = statSync(path.join(dir, file))
  if (size > FILE_MAX_BYTES) return false
  using folder = holdShared(path.dirname(dir), dir)
  const moveKeys = (written: string) => {
    const { earlier, others, text } = splitMemoryFile(written)
    const record = others || !Object.keys(earlier).length ? undefined : recordOf(earlier, mtime, chatOf)
    if (!record) return undefined
    writeMemoryRecords(dir, [{ at: Math.floor(mtimeMs), file, record }], device)
    return text && `${text}\n`
  }
  return changeTextNow(folder.at(file), moveKeys, FILE_MAX_BYTES) !== undefined
}

/** The oldest files name a memory's session instead of its chat. */
function recordOf(own: Keys['own'], written: Date, chatOf: ChatOf): MemoryRecord | undefined {
  const record = earlierRecord(own)
  if (record) return record
  const from = own.session === undefined ? {} : chatOf(own.session)
  return from && { ...from, ...(earlierRecord({ updated: own.created }) ?? { updated: utcStamp(written) }) }
}

/** Maps each session to its chat, using the names of the chats' files. */
function chatsBySession(chatsDir: string): Map<string, ChatId> {
  const chats = new Map<string, ChatId>()
  for (const { name: folder } of entriesNow(chatsDir)) {
    const chat = ChatIdSchema.safeParse(folder)
    if (!chat.success) continue
    for (const { name } of entriesNow(path.join(chatsDir, folder))) {
      if (name.startsWith('ses_') && name.endsWith('.jsonl')) chats.set(name.slice(0, name.indexOf('.')), chat.data)
    }
  }
  return chats
}
