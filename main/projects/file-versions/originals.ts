import path from 'node:path'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { isAtOrIn } from '../../permissions/places/host-paths.ts'
import { currentHash, keepVersion, type Known } from './keep-version.ts'
import { VERSIONS_FOLDER } from './trim-versions.ts'

// What files held before a running turn first wrote them. Only with that can the turn's changes be taken back.

export type VersionEntry = DataParts['fileVersions']['files'][number]

export const MOST_ORIGINALS = 500
export const MOST_ORIGINAL_BYTES = 100 * 1024 * 1024

type TurnOriginals = {
  chatId: ChatId
  files: VersionEntry[]
  bytes: number
  seen: Set<string>
  /** Files that the chat wrote since `noteWhatIsLeft` last looked at them. */
  written: Set<string>
} & Tracking
type Tracking = {
  /** What the chat's records know of a file. */
  knownOf: (file: string, folder: string) => Promise<Known>
  /** Hears of each original, and again once it is known how the turn leaves the file. */
  note: (entries: readonly VersionEntry[]) => Promise<void>
}
const turns = new Map<SessionId, TurnOriginals>()

type OfTurn = { chatId: ChatId; sessionId: SessionId }

export function beginTurnFileVersions({ chatId, sessionId }: OfTurn, tracking: Tracking): void {
  turns.set(sessionId, { ...tracking, bytes: 0, chatId, files: [], seen: new Set(), written: new Set() })
}

/** Ends a turn's tracking, and hands over what it kept of the files that it changed. */
export async function takeOriginals(sessionId: SessionId): Promise<VersionEntry[]> {
  const turn = turns.get(sessionId)
  turns.delete(sessionId)
  if (!turn) return []
  await lookAtWritten(turn)
  return turn.files.filter(({ hash, left }) => left !== hash)
}

/** The chat and its tasks work on the same files. */
const turnsOf = (chatId: ChatId) => turns.values().filter((turn) => turn.chatId === chatId)

/** Notes how a chat's calls leave their files. Only so can it be told later whether somebody changed one since, be it while the turn ran. */
export async function noteWhatIsLeft(chatId: ChatId): Promise<void> {
  await Promise.all(turnsOf(chatId).map(lookAtWritten))
}

async function lookAtWritten(turn: TurnOriginals) {
  const looked = turn.files.filter(({ hostPath }) => turn.written.has(hostPath))
  turn.written = new Set()
  const look = async (entry: VersionEntry) => {
    entry.left = (await currentHash(entry.hostPath)) ?? null
  }
  await Promise.all(looked.map(look))
  if (looked.length) await turn.note(looked)
}

type Original = OfTurn & {
  /** Nothing for what was no file, or is too large. */
  bytes?: Uint8Array | undefined
  hostPath: string
  /** Its permissions then, where they can no longer be seen. */
  mode?: number | undefined
}

/** Keeps what a file held before the turn's first write to it. Answers whether the turn takes more; never fails a write. */
export async function keepOriginal({ bytes, chatId, hostPath, mode, sessionId }: Original): Promise<boolean> {
  for (const { written } of turnsOf(chatId)) written.add(hostPath)
  const turn = turns.get(sessionId)
  if (!turn) return false
  const takesMore = () => turn.files.length < MOST_ORIGINALS && turn.bytes < MOST_ORIGINAL_BYTES
  if (turn.seen.has(hostPath)) return takesMore()
  turn.seen.add(hostPath)
  const work = workDir(chatId)
  if (!bytes || isAtOrIn(work, hostPath) || !takesMore() || turn.bytes + bytes.length > MOST_ORIGINAL_BYTES) return takesMore()
  // Reserved at once: several files are kept at the same time.
  turn.bytes += bytes.length
  try {
    const folder = path.join(work, VERSIONS_FOLDER)
    const kept = await keepVersion({ file: hostPath, folder, held: bytes, mode, ...(await turn.knownOf(hostPath, folder)) })
    if (kept?.copy) {
      const entry = { ...kept, hostPath, path: path.basename(hostPath) }
      turn.files.push(entry)
      await turn.note([entry])
    } else turn.bytes -= bytes.length
  } catch (error) {
    turn.bytes -= bytes.length
    captureFor('file-versions')(error)
  }
  return takesMore()
}
