import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../base/capture-exception.ts'
import { hasMoved } from '../base/files/moves.ts'
import { followPersonsFiles } from '../base/files/persons-files.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { type Change, changesIn, noteChange, type Original } from '../shell/changes/journal.ts'
import { recordsOf } from '../shell/processes/background/registry.ts'
import { type Entry, FoldedChanges, isAsLeft, pathOf } from './fold-changes.ts'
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
  isOwn: (place: string) => boolean
  mayWrite: (place: string) => boolean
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
  const { isOwn, mayWrite } = await placesFor({ chatId, sessionId })
  const turn: TurnChanges = { chatId, sessionId, journal, from, end: from, folded: new FoldedChanges(), handedOver, isOwn, mayWrite, servers: new Set(), ofServers: [], stop: () => {} }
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
  Object.assign(turn, await placesFor(turn))
  for (const move of inOrder(turn.folded.settle())) await hasMoved({ ...move, kind: 'moved', by: 'agent' })
  if (isLast || !recordsOf(turn.sessionId).some(({ status }) => status === 'running')) await keepRemoved(turn)
}

/** The original with exactly what a turn has left in a file, if another turn was the next to write there. */
export async function originalLeftAs(left: NonNullable<Entry['left']>): Promise<Original | undefined> {
  for (const turn of followed.values()) {
    await readOn(turn)
    for (const { originals } of turn.folded.touched) {
      const original = originals.find((each) => each.id === left.id && isAsLeft(left, each))
      if (original) return original
    }
  }
  return undefined
}

/** The `.git` that something is in, if the turn has found that. It is undone as a whole or not at all. */
export function repositoryAround({ found }: Entry): Entry | undefined {
  let outermost: Entry | undefined
  for (let around = found.in; around; around = around.found.in)
    if (around.found.name === '.git' && around.isThere && !around.isNew) outermost = around
  return outermost
}

const IN_REPOSITORY = /[\\/]\.git(?:[\\/].*)?$/

/**
 * Whether the chat's reply tells of what happened to something: not if it only ever was in the chat's own folder, nor of what apps' servers do
 * in folders that are open to them alone.
 */
export const isShown = ({ handedOver, mayWrite, ...turn }: TurnChanges, entry: Entry): boolean => {
  const at = pathOf(entry)
  const isOwn = (place: string) => turn.isOwn(place) && !handedOver.has(place)
  // What git keeps is closed to agents, but not to their git.
  return mayWrite(at.replace(IN_REPOSITORY, '')) && !(isOwn(pathOf(entry, 'found')) && (entry.isNew || !entry.isThere || isOwn(at))) && !(entry.isNew && isOwn(at))
}
