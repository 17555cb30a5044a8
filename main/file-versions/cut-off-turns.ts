import { appendFileSync, mkdirSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { captureFor } from '../base/capture-exception.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { currentHash } from './keep-version.ts'
import { OwnVersionSchema, TurnPlacesSchema, type OwnVersion, type TurnPlaces } from './noted-versions.ts'
import { saveOriginals } from './version-records.ts'

// At the end of a turn, its reply records what the turn did to files. Until then this is noted on this computer, where no agent writes. If
// the app is killed meanwhile, the notes are added to the reply later, so that the turn can still be undone.

const capture = captureFor('file-versions')
const folder = () => path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.turnOriginals, thisDevice())
const noteOf = (sessionId: SessionId) => path.join(folder(), `${sessionId}.jsonl`)
/** The sessions whose turns still run. */
const running = new Set<SessionId>()

/** Notes how a turn found files and places. Called again once it is known how the turn leaves them. Never throws. */
export function noteOriginals({ chatId, sessionId }: OfSession, entries: readonly OwnVersion[], places?: TurnPlaces): void {
  try {
    if (!running.has(sessionId)) mkdirSync(folder(), { recursive: true })
    running.add(sessionId)
    const lines = [...entries.map((entry) => ({ chatId, entry })), ...(places ? [{ chatId, places }] : [])]
    appendFileSync(noteOf(sessionId), lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  } catch (error) {
    capture(error, { chatId })
  }
}

/**
 * Runs `tell`, which saves what a turn changed to its reply, and then removes the note. If `tell` fails, the note stays, as after a turn
 * that was cut off.
 */
export async function saveEndedTurn(sessionId: SessionId, tell: () => Promise<void>): Promise<void> {
  try {
    await tell()
    if (running.has(sessionId)) await rm(noteOf(sessionId), { force: true })
  } finally {
    running.delete(sessionId)
  }
}

/** Saves what cut-off turns had changed to their replies. Never rejects; whatever fails is tried again next time. */
export async function saveCutOffTurns(): Promise<void> {
  // The folder doesn't exist until a turn changes a file.
  const names = await readdir(folder()).catch(() => [])
  for (const name of names) {
    const sessionId = StoreId.SessionSchema.safeParse(path.parse(name).name).data
    if (sessionId) await saveCutOffTurn(sessionId)
  }
}

/** Does the same for one session. Call it before the session gets another reply. */
export const saveCutOffTurn = (sessionId: SessionId): Promise<void> =>
  inTurn(`cut off ${sessionId}`, async () => {
    if (!running.has(sessionId)) await tell(sessionId)
  }).catch((error: unknown) => capture(error, { sessionId }))

async function tell(sessionId: SessionId): Promise<void> {
  const note = noteOf(sessionId)
  const notedAt = (await stat(note).catch(() => undefined))?.mtimeMs
  if (notedAt === undefined) return
  const { lines } = await readLinesFrom(note, 0)
  const noted = lines.flatMap(readNoted)
  const places = noted.findLast((each) => each.places)?.places
  // The last line about each content that the turn found counts. The turn may have moved the file since the line before.
  const keyOf = ({ found, hash, hostPath }: OwnVersion) => JSON.stringify([found ?? hostPath, hash])
  const kept = Array.from(new Map(noted.flatMap(({ entry }) => (entry ? [[keyOf(entry), entry]] : []))).values())
  const chatId = noted.length ? resolveChat(noted[0].chatId) : undefined
  if (chatId) {
    const messages = unwrap(await ChatReads.transcript({ chatId, inherited: false, live: false, sessionId }))
    const reply = messages.findLast(({ role }) => role === 'assistant')
    const isTold = reply?.parts.some((part) => part.type === 'data-fileVersions' && part.data.kind === 'original')
    const entries = await Promise.all(kept.map((entry) => withWhatIsLeft(entry, notedAt)))
    const files = entries.filter(({ hash, left }) => left !== hash)
    if (reply && !isTold) await saveOriginals({ chatId, messageId: reply.id, sessionId }, files, places)
  }
  await rm(note, { force: true })
}

const NotedSchema = z.object({ chatId: z.string(), entry: OwnVersionSchema.optional(), places: TurnPlacesSchema.optional() })

function readNoted(line: string): z.infer<typeof NotedSchema>[] {
  try {
    return [NotedSchema.parse(JSON.parse(line))]
  } catch {
    // A full disk or a power cut left the line incomplete.
    return []
  }
}

/** A call writes a file right after its original is noted. A later change may be the person's. */
const WRITTEN_WITHIN_MS = 60_000

/** Adds how the interrupted call left the file. Where that can't be told, the file won't be undone. */
async function withWhatIsLeft(entry: OwnVersion, notedAt: number): Promise<OwnVersion> {
  if (entry.left !== undefined) return entry
  const writtenAt = (await stat(entry.hostPath).catch(() => undefined))?.mtimeMs ?? 0
  return writtenAt > notedAt + WRITTEN_WITHIN_MS ? entry : { ...entry, left: (await currentHash(entry.hostPath)) ?? null }
}
