import path from 'node:path'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { FileVersionSchema } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { z } from 'zod'
import { mkdir, rm, writeFile } from '../base/files/own-data.ts'
import { notedHere } from '../base/noted-here.ts'

/** What something was like before a turn changed or removed it. `written` is in milliseconds. */
const WasSchema = z.object({
  /** Its number on the disk. All names of a file have the same. */
  id: z.string().optional(),
  mode: z.number(),
  size: z.number().optional(),
  written: z.number().optional(),
  /** When anything about it had last changed, such as its name. */
  changed: z.number().optional(),
  owner: z.tuple([z.number(), z.number()]).optional(),
  /** The path of what it held. `lost` says why there is none. */
  copy: z.string().optional(),
  lost: z.string().optional(),
  isFolder: z.boolean().optional(),
  /** Where a link led. */
  link: z.string().optional(),
})
export type Was = z.infer<typeof WasSchema>

/** A version that this computer keeps of a file. */
const OwnVersionSchema = FileVersionSchema.extend({
  /** Where the file really lay. Set only if the chat changed it and may write there. */
  real: z.string().optional(),
  was: WasSchema.optional(),
})
export type OwnVersion = z.infer<typeof OwnVersionSchema>

/** How a turn left a file. `copy`: its text, with which Undo can take out the turn's part after others have written there too. */
const LeftSchema = z.object({
  id: z.string().optional(),
  size: z.number().optional(),
  written: z.number().optional(),
  /** Absent if somebody else may have written there since. */
  changed: z.number().optional(),
  copy: z.string().optional(),
  hash: z.string().optional(),
})
export type Left = z.infer<typeof LeftSchema>

/** By what a file's content is known without reading it. */
export type State = { id: string; size: number; written: number }

/** Whether a file is still as a turn has left it. Some programs set an earlier time after they have written. */
export const isAsLeft = ({ size, written = 0 }: Pick<Left, 'size' | 'written'>, now: Pick<Left, 'size' | 'written'>): boolean =>
  size !== undefined && size === now.size && (now.written ?? 0) <= written

/** One thing that a turn changed: where it is and where it was, each absent if it isn't or wasn't there, and what it was like. */
const StepBackSchema = z.object({
  at: z.string().optional(),
  to: z.string().optional(),
  was: WasSchema.optional(),
  /** The number of what is at `at`. */
  id: z.string().optional(),
  isFolder: z.boolean().optional(),
  /** Where the turn had left it, if others have moved it since. */
  leftAt: z.string().optional(),
  /** The turn removed it, and it is in the trash or in the store. Others wrote there after what `was` and `left` tell of a file. */
  isRemoved: z.boolean().optional(),
  left: LeftSchema.optional(),
  /** What the turn had done to the file before others wrote there, the latest first. */
  before: z.array(z.object({ was: WasSchema, left: LeftSchema })).optional(),
})
export type StepBack = z.infer<typeof StepBackSchema>

/**
 * A hidden folder that only makes sense as a whole, such as a repository's `.git`, with what it takes to undo all changes in it. `left` is its
 * hash, and empty if others wrote there, too.
 */
const UnitSchema = z.object({ real: z.string(), left: z.string(), steps: z.array(StepBackSchema) })
export type Unit = z.infer<typeof UnitSchema>

/** What can't be taken back, and why. */
const LostSchema = z.object({ at: z.string(), why: z.string() })

/** What a turn did. */
const TurnPlacesSchema = z.object({
  steps: z.array(StepBackSchema).optional(),
  units: z.array(UnitSchema).optional(),
  lost: z.array(LostSchema).optional(),
})
export type TurnPlaces = z.infer<typeof TurnPlacesSchema>

/**
 * How a turn found things and how it left them, or how the person undid it: one line for each part on a reply. Undo works out what it can
 * offer from these lines and from what is on disk now. A build drops fields that it doesn't know.
 */
const NotedSchema = TurnPlacesSchema.extend({
  reply: z.string(),
  kind: z.string(),
  /** When this was noted, in milliseconds. */
  at: z.number(),
  files: z.array(OwnVersionSchema).default([]),
  /** Files in the chat's own folder to which the reply leads. */
  shown: z.array(z.string()).optional(),
  /** The part of a turn's journal, in bytes, that this comes from. A later note from the same byte on takes the place of this one. */
  journal: z.object({ name: z.string(), from: z.number(), end: z.number() }).optional(),
  /** What is left to undo of all replies after an undo. Takes the place of all earlier notes of that. */
  now: z
    .array(
      z.object({
        reply: z.string(),
        at: z.number(),
        steps: z.array(StepBackSchema),
        units: z.array(UnitSchema),
        lost: z.array(LostSchema),
        isUndone: z.boolean(),
      }),
    )
    .optional(),
  /** The reply whose undo has restored these files. */
  undoes: z.string().optional(),
})
export type Noted = z.infer<typeof NotedSchema>

/** The part of a journal from which a note comes. Of several notes of the same part, more was read for the latest. */
export const stretchOf = ({ journal }: Pick<Noted, 'journal'>): string | undefined => journal && `${journal.name} ${journal.from}`

const fileOf = (chatId: ChatId) => notedHere(path.join('files', `${chatId}.jsonl`))

export async function noteVersions(chatId: ChatId, noted: Omit<z.input<typeof NotedSchema>, 'at'>): Promise<void> {
  const file = fileOf(chatId)
  await mkdir(path.dirname(file), { recursive: true })
  // A full disk may have cut off the line before.
  await writeFile(file, `\n${JSON.stringify({ at: Date.now(), ...noted })}\n`, { flag: 'a' })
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
