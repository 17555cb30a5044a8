import { lstatSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { currentPlace } from '@tesselwick/workspace/lib/files/open-places.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { captureFor } from '../capture-exception.ts'
import { isOnSilentDisk } from '../disks/silent-disks.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../workspace-config.ts'
import { openKeptMoves } from './moves/kept-moves.ts'
import type { Places } from './moves/move-trail.ts'
import { realPathThroughMissing } from './moves/moved-path.ts'
import { openWorkspaceNotes, type WorkspaceNotes } from './moves/workspace-notes.ts'
import { isPassingName } from './passing-names.ts'

/** A file or folder that the app, or an agent's command, took elsewhere. Both are absolute paths with links followed. */
export type Move = {
  from: string
  to: string
  /** `copied`: the source stays, also after a move to another disk. `trashed` and `restored`: to the trash, and back from it. */
  kind: 'moved' | 'copied' | 'trashed' | 'restored'
  by: 'person' | 'agent'
}

type MoveFollower = {
  /** Called before the move; a throw refuses it. For what must hold at the new place from the first moment. */
  before?: (move: Move) => unknown
  /** Called after the move, or with `undone` if it failed after `before`. A failure here is reported, and never fails the move. */
  after?: (move: Move, undone?: boolean) => unknown
}

const capture = captureFor('files')
const followers = new Set<MoveFollower>()

/** Calls `follower` for every move until the returned function is called. */
export function followMoves(follower: MoveFollower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

/**
 * For what is kept under a thing's path: calls `follow` after each move that gives the thing another one. Change stored paths with
 * `movedPath`. What is in the trash keeps its old path, and comes back to it.
 */
export function followPlaces(follow: PlaceFollower): () => void {
  const end = followMoves({ after: (move, undone) => (move.kind === 'moved' && !undone ? follow(move.from, move.to, move) : undefined) })
  placeFollowers.add(follow)
  return () => {
    placeFollowers.delete(follow)
    end()
  }
}

type PlaceFollower = (from: string, to: string, move: Move) => unknown
const placeFollowers = new Set<PlaceFollower>()
/** `isWhole`: even if its folder still exists, what was in it is at the new place. */
type MovedBefore = Places & { isWhole?: boolean }
let movedBefore: MovedBefore[] | undefined = []

/**
 * For what was moved while no workspace was open, such as by an upgrade: those who follow places learn of it once one is. Whatever is read
 * earlier, like permissions, has to be changed by the caller.
 */
export function noteMovedBefore(moves: readonly MovedBefore[]): void {
  if (movedBefore) movedBefore.push(...moves)
  else void tellMovedBefore(moves)
}

/** Call this when everything that follows moves has started. */
export function followMovedBefore(): Promise<void> {
  const moves = movedBefore ?? []
  movedBefore = undefined
  return tellMovedBefore(moves)
}

async function tellMovedBefore(moves: readonly MovedBefore[]) {
  // An interrupted upgrade notes its moves again. Parts that couldn't be moved keep their paths.
  const made = Array.from(new Map(moves.map((move) => [`${move.from}\0${move.to}`, move])).values()).filter(
    ({ from, isWhole, to }) => from !== to && (isWhole || !isThere(from)),
  )
  const asMove = ({ from, to }: Places): Move => ({ from, to, kind: 'moved', by: 'person' })
  // What got another name while everything around it moved is found by the latest note, but followed before the rest.
  for (const move of made.toSorted((one, other) => Number(other.isWhole ?? false) - Number(one.isWhole ?? false))) note(asMove(move))
  for (const { from, to } of made) for (const follow of placeFollowers) await reporting(() => follow(from, to, asMove({ from, to })))
}

/**
 * Runs a move with its followers around it, and notes where the thing went. Every move of the app goes through this. The workspace's other
 * computers can read of it before it happens. If only the answer says where the thing has got to, `landedAt` reads it, and the move's own
 * place is the most likely one.
 */
export async function moving<Answer>(
  move: Move,
  work: () => Promise<Answer>,
  landedAt: (answer: Answer) => string = () => move.to,
): Promise<Answer> {
  if (move.from === move.to) return work()
  const ready: MoveFollower[] = []
  let takeBack: (() => Promise<unknown>) | undefined
  let answer: Answer
  try {
    for (const follower of followers) {
      await follower.before?.(move)
      ready.push(follower)
    }
    takeBack = await noteForOthers(move)
    answer = await work()
  } catch (error) {
    await reporting(() => takeBack?.())
    await tell(ready.toReversed(), move, true)
    throw error
  }
  const to = landedAt(answer)
  if (to === move.to) {
    note(move)
    await tell(followers, move)
  } else {
    await followLate({ ...move, to })
    await tell(ready.toReversed(), move, true)
  }
  return answer
}

/** For a move that is learned of afterwards, such as one by an agent's program. */
export async function hasMoved(move: Move): Promise<void> {
  if (move.from === move.to) return
  // It has happened, so nobody has to wait until the others can read of it.
  void noteForOthers(move)
  await followLate(move)
}

/** Of several moves that are learned of together, each is remembered as it was `noted`: they lead from one to the next. */
async function followLate(move: Move, noted: Places & { id?: string } = move) {
  for (const follower of followers) await reporting(() => follower.before?.(move))
  note({ ...move, from: noted.from, to: noted.to }, noted.id)
  await tell(followers, move)
  // Thousands can be learned of at once, and the app must answer in between.
  await nextTurn()
}

let workspaceNotes: WorkspaceNotes | undefined

/**
 * Exchanges moves inside the open workspace with its other computers, until the returned function is called. Anybody who shares the
 * workspace can write such notes, so they count as an agent's moves. While both places exist, the new one counts as a copy.
 */
export async function shareMoves(): Promise<() => void> {
  const notes = await openWorkspaceNotes({
    ...currentPlace(),
    rootDir: realpathSync.native(getWorkspaceConfig().rootDir),
    isFollowed: (id) => keptMoves()?.hasNote(id) ?? false,
    onAnnounced: (places) => followLate({ ...places, kind: 'copied', by: 'agent' }),
    onMoved: (places, noted) => followLate({ ...places, kind: 'moved', by: 'agent' }, noted),
    onError: capture,
  })
  workspaceNotes = notes
  return () => {
    if (workspaceNotes === notes) workspaceNotes = undefined
    notes.close()
  }
}

/** A workspace that can't be written to at the moment must not stop a move. */
async function noteForOthers(move: Move): Promise<(() => Promise<unknown>) | undefined> {
  if (move.kind !== 'moved' || isPassingName(path.basename(move.from))) return undefined
  try {
    return await workspaceNotes?.note(move)
  } catch (error) {
    capture(error)
    return undefined
  }
}

/**
 * Where the thing is now that was at a path: the path itself if something is there or nothing is known of it. With `since`, in milliseconds,
 * the thing that was there then, if several have been.
 */
export function placeNow(hostPath: string, since?: number): string {
  return isThere(hostPath) ? hostPath : (placesAfter(hostPath, since).find(isThere) ?? hostPath)
}

type Renamed = Places & { at: number }
/** The folders that the person has moved or renamed, the latest last. */
let renamedByPerson: Renamed[] = []
const MOST_RENAMED = 100

/**
 * Where a path leads whose folder the person has moved or renamed since a moment: an agent still knows it by its earlier name. The path may be
 * new. If something has taken the old name, it stays.
 */
export function pathNow(hostPath: string, since: number): string {
  let now = hostPath
  for (const { at, from, to } of renamedByPerson)
    if (at >= since && isAtOrIn(from, now) && !isThere(from)) now = to + now.slice(from.length)
  return now
}

/** Where the things went that were at a path, those that left it last first. They may have gone since: this looks at none of these places. */
export function placesAfter(hostPath: string, since?: number): string[] {
  const { trail } = keptMoves() ?? {}
  return trail ? Array.from(trail.placesAfter(realPathThroughMissing(hostPath), since)) : []
}

async function tell(whom: Iterable<MoveFollower>, move: Move, undone?: boolean) {
  for (const follower of whom) await reporting(() => follower.after?.(move, undone))
}

async function reporting(work: () => unknown) {
  try {
    await work()
  } catch (error) {
    capture(error)
  }
}

let kept: { file: string; moves: ReturnType<typeof openKeptMoves> } | undefined

/** Shared by all workspaces on this computer. No agent can write there. */
function keptMoves() {
  if (!hasWorkspaceConfig()) return undefined
  const file = path.join(getWorkspaceConfig().userDataDir, 'moves.jsonl')
  if (kept?.file !== file) kept = { file, moves: openKeptMoves(file) }
  return kept.moves
}

function note({ by, from, kind, to }: Move, noteId?: string) {
  if (by === 'person' && kind === 'moved' && lstatSync(to, { throwIfNoEntry: false })?.isDirectory())
    renamedByPerson = [...renamedByPerson, { from, to, at: Date.now() }].slice(-MOST_RENAMED)
  if (kind === 'copied' || (kind !== 'restored' && isPassingName(path.basename(from)))) return
  try {
    keptMoves()?.note({ from, to, at: Date.now(), ...(kind === 'trashed' && { isTrashed: true }), noteId })
  } catch (error) {
    // The move is done, and whatever follows it must still learn of it.
    capture(error)
  }
}

function isThere(hostPath: string): boolean {
  // If the path can't be checked, assume that nothing has changed.
  if (isOnSilentDisk(hostPath)) return true
  try {
    return lstatSync(hostPath, { throwIfNoEntry: false }) !== undefined
  } catch (error) {
    return codeOf(error) !== 'ENOTDIR'
  }
}
