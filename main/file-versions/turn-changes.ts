import { setImmediate as nextTurn } from 'node:timers/promises'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../base/capture-exception.ts'
import { hasMoved } from '../base/files/moves.ts'
import { followPersonsFiles } from '../base/files/persons-files.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { type Change, changesIn, noteChange, type Original } from '../shell/changes/journal.ts'
import { recordsOf } from '../shell/processes/background/registry.ts'
import { type Entry, FoldedChanges, pathOf } from './fold-changes.ts'
import { notedVersions } from './noted-versions.ts'
import { inOrder } from './places/in-order.ts'
import { realPathOfEntry } from './places/on-disk.ts'
import { placesFor } from './read-by-rules.ts'
import { keepRemoved } from './trash-removed.ts'

/** What a turn has changed, as far as its journal has been read. */
export type TurnChanges = OfSession & {
  journal: string
  /** The part of the journal that has been folded, in bytes. */
  from: number
  end: number
  folded: FoldedChanges
  /** The files in the chat's own folder that earlier replies have handed over. */
  handedOver: ReadonlySet<string>
  /** Whether what the chat does at a place is nobody's concern. */
  isOwn: (place: string) => boolean
  /** Whether the reply tells of what happened to something. Not of what apps' servers do in folders that are open to them alone. */
  isShown: (entry: Entry) => boolean
  /** The turn's reply, once it has ended. */
  reply?: MessageId
  isDone?: boolean
  stop: () => void
  /** Calls whose programs have become servers by then. What these change is the doing of whoever uses them. */
  servers: ReadonlySet<string>
  ofServers: Change[]
}

const followed = new Map<string, TurnChanges>()

/** Follows a turn's journal from a byte on. */
export async function followChanges({ chatId, sessionId }: OfSession, journal: string, from = 0): Promise<TurnChanges> {
  const handedOver = new Set((await notedVersions(chatId)).flatMap(({ files }) => files.map(({ hostPath }) => realPathOfEntry(hostPath))))
  const checks = await checksFor({ chatId, sessionId }, handedOver)
  const turn: TurnChanges = {
    chatId,
    sessionId,
    journal,
    from,
    end: from,
    folded: new FoldedChanges(),
    handedOver,
    ...checks,
    servers: new Set(),
    ofServers: [],
    stop: () => {},
  }
  turn.stop = followPersonsFiles(({ at }) => void noteOthers(turn, realPathOfEntry(at)).catch(captureFor('file-versions')))
  followed.set(journal, turn)
  return turn
}
/** Those whose turns or programs can still change something. */
export const followedTurns = (): TurnChanges[] => Array.from(followed.values()).filter(({ isDone }) => !isDone)

/** Other turns that ran at the same time may still need to know what this one has found in their files. */
export function unfollow(turn: TurnChanges): void {
  turn.isDone = true
  turn.stop()
  if (!followedTurns().length) followed.clear()
}

/** A program only tells how it has left a file once it has ended. Somebody else can have saved there before. */
async function noteOthers(turn: TurnChanges, place: string) {
  await readOn(turn)
  const isWritten = Array.from(turn.folded.touched).some((entry) => entry.isWritten && pathOf(entry) === place)
  if (isWritten) noteChange(turn.journal, 'others', { others: place })
}

/** Takes in what has been noted since. */
const readOn = (turn: TurnChanges): Promise<void> =>
  inTurn(`changes ${turn.journal}`, async () => {
    const { changes, end } = await changesIn(turn.journal, turn.end)
    for (const [index, change] of changes.entries()) {
      if (turn.servers.has(change.call)) turn.ofServers.push(change)
      else turn.folded.add(change)
      if (index % FOLDED_AT_ONCE === FOLDED_AT_ONCE - 1) await nextTurn()
    }
    turn.end = end
  })
const FOLDED_AT_ONCE = 500

/**
 * Called when commands have ended: tells the app what they have moved, and puts what they have removed where it can come back from. While one
 * of them goes on in the background, it may still be removing a folder, which is to be one thing in the trash.
 */
export async function settleChanges(turn: TurnChanges, { isLast = false } = {}): Promise<void> {
  await readOn(turn)
  if (!turn.folded.touched.size) return
  // The person may have opened a folder to the chat since.
  Object.assign(turn, await checksFor(turn, turn.handedOver))
  for (const move of inOrder(turn.folded.settle())) await hasMoved({ ...move, kind: 'moved', by: 'agent' })
  if (isLast || !recordsOf(turn.sessionId).some(({ status }) => status === 'running')) await keepRemoved(turn)
}

/** What the turns of this time have found in files, by the ids of these. A file that one of them has left can be what the next one found. */
export async function foundByTurns(): Promise<ReadonlyMap<string, readonly Original[]>> {
  for (const turn of followed.values()) await readOn(turn)
  const touched = Array.from(followed.values()).flatMap(({ folded }) => Array.from(folded.touched))
  return Map.groupBy(
    touched.flatMap(({ originals }) => originals),
    ({ id }) => id,
  )
}

const IN_REPOSITORY = /[\\/]\.git(?:[\\/].*)?$/

async function checksFor(of: OfSession, handedOver: ReadonlySet<string>): Promise<Pick<TurnChanges, 'isOwn' | 'isShown'>> {
  const places = await placesFor(of)
  const isOwn = (place: string) => places.isOwn(place) && !handedOver.has(place)
  const isShown = (entry: Entry) => {
    const [at, found] = [pathOf(entry), pathOf(entry, 'found')]
    // What git keeps is closed to agents, but not to their git.
    if (!places.mayWrite(at.replace(IN_REPOSITORY, ''))) return false
    // What was only ever in the chat's own folder doesn't count, but what the chat takes out of there does.
    return entry.isNew ? !isOwn(at) : !isOwn(found) || (entry.isThere && !isOwn(at))
  }
  return { isOwn, isShown }
}
