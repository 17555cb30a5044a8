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
  /** Where the turn had found it, if it left it elsewhere. */
  found: z.string().optional(),
})
export type OwnVersion = z.infer<typeof OwnVersionSchema>

/** Where a turn found a file or folder, and where it left it. `id` tells it from every other thing (`idOf`). */
const MovedSchema = z.object({ from: z.string(), to: z.string(), id: z.string() })
export type Moved = z.infer<typeof MovedSchema>

/** Something that was not there before the turn. `left`: what the turn left in it, null for a folder. */
const MadeSchema = z.object({ real: z.string(), id: z.string(), left: z.string().nullable() })
export type Made = z.infer<typeof MadeSchema>

/** What a turn did to places, besides what it wrote into files. */
export const TurnPlacesSchema = z.object({
  moved: z.array(MovedSchema).optional(),
  made: z.array(MadeSchema).optional(),
  /** Folders in which programs worked, and in which not all could be looked at. */
  unseen: z.array(z.string()).optional(),
})
export type TurnPlaces = z.infer<typeof TurnPlacesSchema>

/**
 * How a turn found things and how it left them, or the person's undoing of it: a line for each thing told on a reply. Whatever Undo offers
 * is worked out from these lines and from what is there now. A build leaves out fields that it doesn't know.
 */
const NotedSchema = TurnPlacesSchema.extend({
  reply: z.string(),
  kind: z.string(),
  files: z.array(OwnVersionSchema).default([]),
  /** What the undoing put into the trash. */
  gone: z.array(z.string()).optional(),
})
export type Noted = z.infer<typeof NotedSchema>

const fileOf = (chatId: ChatId) => notedHere(path.join('files', `${chatId}.jsonl`))

export async function noteVersions(chatId: ChatId, noted: z.input<typeof NotedSchema>): Promise<void> {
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
