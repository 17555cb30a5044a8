import { appendFile, mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { FileVersionSchema } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { z } from 'zod'
import { notedHere } from '../base/noted-here.ts'

/** A version that this computer keeps of a file. */
export const OwnVersionSchema = FileVersionSchema.extend({
  /** Where the file really lay, if the chat had changed it and could change it there. */
  real: z.string().optional(),
})
export type OwnVersion = z.infer<typeof OwnVersionSchema>

/** A file or folder that stays the same one wherever it is moved on its disk: its device, its number there and when it was made. */
const IdentitySchema = z.string()

/**
 * What a turn did outside the chat's work folder, or the person's undoing of it: a line for each thing told on a reply. A build leaves out
 * fields that it doesn't know.
 */
const NotedSchema = z.object({
  reply: z.string(),
  kind: z.string(),
  files: z.array(OwnVersionSchema).default([]),
  /** In their order. */
  moved: z.array(z.object({ from: z.string(), to: z.string(), id: IdentitySchema })).optional(),
  /** `left` as in a version: what the turn left in it, null for a folder. */
  made: z.array(z.object({ real: z.string(), id: IdentitySchema, left: z.string().nullable() })).optional(),
})
type Noted = z.infer<typeof NotedSchema>

const fileOf = (chatId: ChatId) => notedHere(path.join('files', `${chatId}.jsonl`))

export async function noteVersions(chatId: ChatId, noted: Noted): Promise<void> {
  const file = fileOf(chatId)
  await mkdir(path.dirname(file), { recursive: true })
  await appendFile(file, `${JSON.stringify(noted)}\n`)
}

/** All that is noted of a chat, the oldest first. */
export async function notedVersions(chatId: ChatId): Promise<Noted[]> {
  // Most chats changed nothing.
  const { lines } = await readLinesFrom(fileOf(chatId), 0).catch(() => ({ lines: [] }))
  return lines.flatMap((line) => {
    try {
      return [NotedSchema.parse(JSON.parse(line))]
    } catch {
      // A full disk or a power cut took a piece of it.
      return []
    }
  })
}

export const forgetVersions = (chatId: ChatId): Promise<void> => rm(fileOf(chatId), { force: true })
