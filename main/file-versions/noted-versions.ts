import path from 'node:path'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { FileVersionSchema } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { z } from 'zod'
import { mkdir, rm, writeFile } from '../base/files/own-data.ts'
import { notedHere } from '../base/noted-here.ts'

/** Nothing that the turn ran names the place, so the change may be somebody else's doing. Undo then leaves it, unless the person says so. */
const isUnsure = z.boolean().optional()

/** A version that this computer keeps of a file. */
export const OwnVersionSchema = FileVersionSchema.extend({
  /** Where the file really lay. Set only if the chat changed it and may write there. */
  real: z.string().optional(),
  /** Where the turn found the file, if it moved it. */
  found: z.string().optional(),
  /** A copy of a text as the turn left it. With it, Undo can take out the turn's part after the person has written there too. */
  leftCopy: z.string().optional(),
  isUnsure,
  /** The turn had created the file before, and only one of the two changes is surely its own. */
  isMade: z.boolean().optional(),
})
export type OwnVersion = z.infer<typeof OwnVersionSchema>

/** A file or folder that a turn moved. `id` identifies it (`idOf`). */
const MovedSchema = z.object({ from: z.string(), to: z.string(), id: z.string(), isUnsure })
export type Moved = z.infer<typeof MovedSchema>

/** Something that the turn created. `left` is its hash at the end of the turn, null for a folder. */
const MadeSchema = z.object({ real: z.string(), id: z.string(), left: z.string().nullable(), isUnsure })
export type Made = z.infer<typeof MadeSchema>

/** What a turn moved and created, besides the files that it changed. */
export const TurnPlacesSchema = z.object({
  moved: z.array(MovedSchema).optional(),
  made: z.array(MadeSchema).optional(),
  /** Folders in which programs worked and which couldn't be checked completely. */
  unseen: z.array(z.string()).optional(),
})
export type TurnPlaces = z.infer<typeof TurnPlacesSchema>

/**
 * How a turn found things and how it left them, or how the person undid it: one line for each part on a reply. Undo works out what it can
 * offer from these lines and from what is on disk now. A build drops fields that it doesn't know.
 */
const NotedSchema = TurnPlacesSchema.extend({
  reply: z.string(),
  kind: z.string(),
  /** When this was noted, in milliseconds. Older builds didn't say. */
  at: z.number().optional(),
  files: z.array(OwnVersionSchema).default([]),
  /** The ids of things that the undo moved to the trash. */
  gone: z.array(z.string()).optional(),
})
export type Noted = z.infer<typeof NotedSchema>

const fileOf = (chatId: ChatId) => notedHere(path.join('files', `${chatId}.jsonl`))

export async function noteVersions(chatId: ChatId, noted: z.input<typeof NotedSchema>): Promise<void> {
  const file = fileOf(chatId)
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(file, `${JSON.stringify({ at: Date.now(), ...noted })}\n`, { flag: 'a' })
}

/** All notes of a chat, oldest first. */
export async function notedVersions(chatId: ChatId): Promise<Noted[]> {
  // Most chats have changed no files, and so have no notes.
  const { lines } = await readLinesFrom(fileOf(chatId), 0).catch(() => ({ lines: [] }))
  return lines.flatMap((line) => {
    try {
      return [NotedSchema.parse(JSON.parse(line))]
    } catch {
      // A full disk or a power cut left the line incomplete.
      return []
    }
  })
}

export const forgetVersions = (chatId: ChatId): Promise<void> => rm(fileOf(chatId), { force: true })
