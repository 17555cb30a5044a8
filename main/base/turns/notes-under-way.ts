import { appendFileSync, mkdirSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { captureFor } from '../capture-exception.ts'
import { notedHere } from '../noted-here.ts'
import type { EndedTurn, OfSession } from './turn-hook.ts'

// What a turn finds and changes is known once its reply says so. Until then it is noted on this computer, where no agent writes. If the app
// is killed meanwhile, that is added to the reply later, so that the changes can still be undone.

const capture = captureFor('turn-notes')
const FOLDERS = {
  chats: () => notedHere('turn-chats'),
  setup: () => notedHere('turn-setups'),
}
/** What the notes are about. Each has its own, which is told and removed by itself. */
export type Subject = keyof typeof FOLDERS

const noteOf = (subject: Subject, sessionId: SessionId) => path.join(FOLDERS[subject](), `${sessionId}.jsonl`)
/** What is noted of the turns that run. */
const running = new Set<`${Subject} ${SessionId}`>()

/** The journals of turns that have told what they changed, or are just telling it. */
const told = new Set<`${Subject} ${string}`>()

export const beginNote = (subject: Subject, { sessionId }: OfSession): void => void running.add(`${subject} ${sessionId}`)

/** Whether the turn with this journal has told what it changed. Whatever comes now wouldn't be on its card. */
export const hasTold = (subject: Subject, journal: string): boolean => told.has(`${subject} ${journal}`)

/** Adds to the note of a running turn. Never throws: without the note, only a killed turn loses its Undo. */
export function noteInTurn(subject: Subject, { chatId, sessionId }: OfSession, lines: readonly object[]): void {
  if (!running.has(`${subject} ${sessionId}`)) return
  try {
    const note = noteOf(subject, sessionId)
    mkdirSync(path.dirname(note), { recursive: true })
    appendFileSync(note, lines.map((line) => `${JSON.stringify({ chatId, ...line })}\n`).join(''))
  } catch (error) {
    capture(error, { chatId })
  }
}

/** Runs `tell`, which saves what a turn changed to its reply. If that fails, the note stays, as after a turn that was cut off. */
export async function tellTurn(
  subject: Subject,
  { journal, sessionId }: Pick<EndedTurn, 'journal' | 'sessionId'>,
  tell: () => Promise<void>,
): Promise<void> {
  if (journal !== undefined) told.add(`${subject} ${journal}`)
  try {
    await tell()
    if (running.has(`${subject} ${sessionId}`)) await rm(noteOf(subject, sessionId), { force: true })
  } finally {
    running.delete(`${subject} ${sessionId}`)
  }
}

/** `notedAt` is the time of the last line, in milliseconds. */
type CutOff = { turn: OfSession; lines: object[]; notedAt: number }

/**
 * Tells what turns had noted that were cut off: of one session, before it gets another reply, or of all. Never rejects; whatever fails is
 * tried again next time.
 */
export async function tellCutOffTurns(subject: Subject, tell: (noted: CutOff) => Promise<void>, only?: SessionId): Promise<void> {
  // The folder doesn't exist before the first note.
  const names = only ? [`${only}.jsonl`] : await readdir(FOLDERS[subject]()).catch(() => [])
  for (const name of names) {
    const sessionId = StoreId.SessionSchema.safeParse(path.parse(name).name).data
    if (sessionId)
      await inTurn(`cut off ${subject} ${sessionId}`, async () => {
        // The session may have begun another turn meanwhile.
        if (!running.has(`${subject} ${sessionId}`)) await tellNote(noteOf(subject, sessionId), sessionId, tell)
      }).catch((error: unknown) => capture(error, { sessionId }))
  }
}

async function tellNote(note: string, sessionId: SessionId, tell: (noted: CutOff) => Promise<void>): Promise<void> {
  const notedAt = (await stat(note).catch(() => undefined))?.mtimeMs
  if (notedAt === undefined) return
  const lines = (await readLinesFrom(note, 0)).lines.flatMap(parsed)
  const chatId = lines.map((line) => OfChatSchema.safeParse(line).data?.chatId).find((each) => each !== undefined)
  const known = chatId === undefined ? undefined : resolveChat(chatId)
  if (known) await tell({ turn: { chatId: known, sessionId }, lines, notedAt })
  await rm(note, { force: true })
}

const OfChatSchema = z.object({ chatId: z.string() })

function parsed(line: string): object[] {
  try {
    return [z.looseObject({}).parse(JSON.parse(line))]
  } catch {
    // A full disk or a power cut left the line incomplete.
    return []
  }
}
