import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../base/capture-exception.ts'
import { currentHash, keepVersion, type Known } from './keep-version.ts'
import type { OwnVersion } from './noted-versions.ts'
import { placesOfChat } from './read-by-rules.ts'
import { VERSIONS_FOLDER } from './trim-versions.ts'

// What files held before a running turn first wrote them. Only with that can the turn's changes be taken back.

const MOST_ORIGINALS = 500
const MOST_ORIGINAL_BYTES = 100 * 1024 * 1024

type TurnOriginals = {
  chatId: ChatId
  files: OwnVersion[]
  bytes: number
  seen: Set<string>
  /** Files that it wrote since its calls last ended. */
  written: Set<string>
  placeOf: ReturnType<typeof placesOfChat>
} & Tracking
type Tracking = {
  /** What the chat's records know of a file. */
  knownOf: (file: string, folder: string) => Promise<Known>
  /** Hears of each original, and again once it is known how the turn leaves the file. */
  note: (entries: readonly OwnVersion[]) => Promise<void>
}
const turns = new Map<SessionId, TurnOriginals>()

type OfTurn = { chatId: ChatId; sessionId: SessionId }

export function beginTurnFileVersions({ chatId, sessionId }: OfTurn, tracking: Tracking): void {
  turns.set(sessionId, { ...tracking, bytes: 0, chatId, files: [], placeOf: placesOfChat({ chatId }), seen: new Set(), written: new Set() })
}

/** Ends a turn's tracking. Hands over what it kept of the files that it changed, and the paths of all that it wrote. */
export async function takeOriginals(sessionId: SessionId): Promise<{ originals: OwnVersion[]; wrote: ReadonlySet<string> }> {
  await noteWhatIsLeft(sessionId)
  const { files = [], seen = new Set<string>() } = turns.get(sessionId) ?? {}
  turns.delete(sessionId)
  return { originals: files.filter(({ hash, left }) => left !== hash), wrote: seen }
}

/**
 * Notes how a turn's calls leave the files that they wrote, also for the chat's other turns: a chat and its tasks work on the same files.
 * Only so can it be told later whether somebody changed one since, be it while the turn ran.
 */
export async function noteWhatIsLeft(sessionId: SessionId): Promise<void> {
  const writer = turns.get(sessionId)
  if (!writer?.written.size) return
  const { chatId, written } = writer
  writer.written = new Set()
  const look = async ({ files, note, written: unsettled }: TurnOriginals) => {
    // What another turn is still writing, it looks at itself.
    const looked = files.filter(({ hostPath }) => written.has(hostPath) && !unsettled.has(hostPath))
    await Promise.all(looked.map(async (entry) => void (entry.left = (await currentHash(entry.hostPath)) ?? null)))
    if (looked.length) await note(looked)
  }
  await Promise.all(
    turns
      .values()
      .filter((turn) => turn.chatId === chatId)
      .map(look),
  )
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
  const turn = turns.get(sessionId)
  if (!turn) return false
  turn.written.add(hostPath)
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
      const real = await turn.placeOf(hostPath)
      const entry = { ...kept, hostPath, path: path.basename(hostPath), ...(real !== undefined && { real }) }
      turn.files.push(entry)
      await turn.note([entry])
    } else turn.bytes -= bytes.length
  } catch (error) {
    turn.bytes -= bytes.length
    captureFor('file-versions')(error)
  }
  return takesMore()
}
