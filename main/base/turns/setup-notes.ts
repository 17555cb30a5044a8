import { appendFileSync } from 'node:fs'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { z } from 'zod'
import { captureFor } from '../capture-exception.ts'
import { notedHere } from '../noted-here.ts'
import { turnKey } from './call-context.ts'
import type { OfSession } from './turn-hook.ts'

// What a turn finds and changes in the person's setup is known once its reply says so. Until then it is noted on this computer, where no
// agent writes. If the app is killed meanwhile, the notes are added to the reply later, so that the changes can still be undone.

const capture = captureFor('setup-notes')
const folder = () => notedHere('turn-setups')
/** The notes of the turns that run, by the turns' keys. */
const running = new Map<string, string>()

const BegunSchema = z.object({ chatId: ChatIdSchema, found: z.unknown() })
type CutOffSetup = { turn: OfSession; found: unknown; lines: unknown[] }

/** Notes what a turn found. Never rejects: without the note, only a killed turn loses its Undo. */
export async function beginSetupNote(turn: OfSession, found: unknown): Promise<void> {
  try {
    await mkdir(folder(), { recursive: true })
    const file = path.join(folder(), `${turn.sessionId}.jsonl`)
    running.set(turnKey(turn), file)
    await writeFile(file, `${JSON.stringify({ chatId: turn.chatId, found })}\n`)
  } catch (error) {
    running.delete(turnKey(turn))
    capture(error, { chatId: turn.chatId })
  }
}

export function addToSetupNote(turn: OfSession, line: unknown): void {
  const file = running.get(turnKey(turn))
  if (file === undefined) return
  try {
    appendFileSync(file, `${JSON.stringify(line)}\n`)
  } catch (error) {
    capture(error, { chatId: turn.chatId })
  }
}

/** The turn is over. Its note only goes if the reply has it all. */
export async function endSetupNote(turn: OfSession, { isTold }: { isTold: boolean }): Promise<void> {
  const file = running.get(turnKey(turn))
  running.delete(turnKey(turn))
  if (file !== undefined && isTold) await rm(file, { force: true })
}

/** The notes of turns that were cut off, of one session or all. */
export async function cutOffSetups(only?: SessionId): Promise<CutOffSetup[]> {
  // The folder doesn't exist before the first turn.
  const names = only ? [`${only}.jsonl`] : await readdir(folder()).catch(() => [])
  const found = await Promise.all(names.map(readNote))
  return found.filter((each) => each !== undefined)
}

async function readNote(name: string): Promise<CutOffSetup | undefined> {
  const sessionId = StoreId.SessionSchema.safeParse(path.parse(name).name).data
  const file = path.join(folder(), name)
  if (!sessionId || Array.from(running.values()).includes(file)) return undefined
  const { lines } = await readLinesFrom(file, 0).catch(() => ({ lines: [] }))
  const [begun, ...more] = lines.map(parsed)
  const { data } = BegunSchema.safeParse(begun)
  return data && { turn: { chatId: data.chatId, sessionId }, found: data.found, lines: more }
}

export const forgetSetupNote = ({ sessionId }: OfSession): Promise<void> => rm(path.join(folder(), `${sessionId}.jsonl`), { force: true })

function parsed(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    // A full disk or a power cut left the line incomplete.
    return undefined
  }
}
