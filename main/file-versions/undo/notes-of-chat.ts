import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { notedVersions, type StepBack, stretchOf, type TurnPlaces, type Unit } from '../noted-versions.ts'

/** What is left to undo of a reply. `at` is when that was so, in milliseconds. */
export type ReplyNotes = {
  reply: string
  at: number
  steps: StepBack[]
  units: Unit[]
  lost: NonNullable<TurnPlaces['lost']>
  isUndone: boolean
}

/** This computer's notes of what a chat's replies did, oldest first. The chat's records also come from other computers, so Undo ignores them. */
export async function notesOf(chatId: ChatId): Promise<ReplyNotes[]> {
  // More can have been read of a turn's journal since. It happened when the turn did.
  let notes = new Map<string, ReplyNotes>()
  for (const [index, note] of (await notedVersions(chatId)).entries()) {
    const { at, lost = [], now, reply, steps = [], units = [] } = note
    const stretch = stretchOf(note)
    if (now) notes = new Map(now.map((each, number) => [`${index} ${number}`, each]))
    else if (stretch !== undefined) notes.set(stretch, { reply, at, steps, units, lost, isUndone: false })
  }
  return Array.from(notes.values())
}
