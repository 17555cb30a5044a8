import { readdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { MEMORY_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { holdShared } from '../shell/file-system/shared-folder.ts'
import { utcStamp } from '../draft-files/utc-stamp.ts'
import { underOthers, type Keys } from '../../packages/shared/src/other-keys.ts'
import { earlierRecord, FILE_MAX_BYTES, isMemoryFileName, splitMemoryFile } from './memories.ts'
import { writeMemoryRecords } from './memory-records.ts'
import type { MemoryRecord } from './memory.ts'

type Moved = { done: string[]; left: { where: string; reason: string }[] }

/**
 * Moves the fields that older builds kept in memory files to the store. Call it at every start, because other computers may still run such
 * a build. With `hasChatsToCome`, some chats' records are still missing, so memories from unknown chats wait for them.
 */
export function moveMemoryFrontMatterToStore(rootDir: string, device: DeviceId, { hasChatsToCome = false } = {}): Moved {
  const dir = path.join(rootDir, MEMORY_FOLDER_NAME)
  const moved: Moved = { done: [], left: [] }
  let chats: Map<string, ChatId> | undefined
  const chatOf = (session: unknown) => {
    chats ??= chatsBySession(workspaceLayout(rootDir).chatsDir)
    const chat = chats.get(String(session))
    if (!chat && hasChatsToCome) throw new Error('its chat may be one that is not brought over yet')
    return chat
  }
  for (const file of memoryFilesIn(dir)) {
    try {
      if (moveOne(dir, file, device, chatOf)) moved.done.push(`took ${file}'s front matter into the memory store`)
    } catch (error) {
      moved.left.push({ where: path.join(dir, file), reason: messageOf(error) })
    }
  }
  return moved
}

function memoryFilesIn(dir: string): string[] {
  try {
    return readdirSync(dir, { withFileTypes: true })
      .filter((entry) => entry.isFile() && isMemoryFileName(entry.name))
      .map(({ name }) => name)
      .toSorted()
  } catch {
    return []
  }
}

function moveOne(dir: string, file: string, device: DeviceId, chatOf: (session: unknown) => ChatId | undefined): boolean {
  const place = path.join(dir, file)
  const { mode, mtime, mtimeMs } = statSync(place)
  const { keys, text } = splitMemoryFile(readWholeNow(place, FILE_MAX_BYTES).toString())
  if (!Object.keys(keys.own).length) return false
  writeMemoryRecords(dir, [{ at: Math.floor(mtimeMs), file, record: recordOf(keys.own, mtime, chatOf) }], device)
  using folder = holdShared(path.dirname(dir), dir)
  if (text) replaceFileSync(folder.at(file), underOthers(text, keys.others), { mode })
  else rmSync(folder.at(file))
  return true
}

/** The oldest files name a memory's session instead of its chat. */
function recordOf(own: Keys['own'], written: Date, chatOf: (session: unknown) => ChatId | undefined): MemoryRecord {
  const record = earlierRecord(own)
  if (record) return record
  const chat = own.session === undefined ? undefined : chatOf(own.session)
  return { ...(chat && { chat }), ...(earlierRecord({ updated: own.created }) ?? { updated: utcStamp(written) }) }
}

/** Maps each session to its chat, using the names of the chats' files. */
function chatsBySession(chatsDir: string): Map<string, ChatId> {
  const chats = new Map<string, ChatId>()
  for (const folder of namesIn(chatsDir)) {
    const chat = ChatIdSchema.safeParse(folder)
    if (!chat.success) continue
    for (const name of namesIn(path.join(chatsDir, folder))) {
      if (name.startsWith('ses_') && name.endsWith('.jsonl')) chats.set(name.slice(0, name.indexOf('.')), chat.data)
    }
  }
  return chats
}

function namesIn(dir: string): string[] {
  try {
    return readdirSync(dir)
  } catch {
    return []
  }
}
