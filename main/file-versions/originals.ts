import { existsSync, lstatSync, statSync } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { chatTempDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../base/capture-exception.ts'
import { followMoves } from '../base/files/moves.ts'
import { followPersonsFiles } from '../base/files/persons-files.ts'
import { MOST_KEPT, type OldContent, type StepAt } from '../shell/file-system/original-keeping-fs.ts'
import { currentHash, hashOfContent, keepCopy, rememberedHash, statHash } from './keep-version.ts'
import type { OwnVersion, TurnPlaces } from './noted-versions.ts'
import { foldersAround, MOST_READ, realPathOfEntry, TurnPlacesNow } from './places/turn-places.ts'
import { placesOfChat } from './read-by-rules.ts'
import { removeCopy, takeSpareRoom, VERSIONS_FOLDER } from './trim-versions.ts'

// Tracks how a running turn finds the files that it changes and how it leaves them. Undo needs both.

type TurnOriginals = {
  chatId: ChatId
  /** Whether a place is in the chat's work folder, or in what its programs know as `/tmp`. Only this chat has these. */
  isOwn: (place: string) => boolean
  /** The copies that were made for this turn. */
  copies: Set<string>
  files: OwnVersion[]
  /** The same, by where the turn found them. */
  found: Map<string, OwnVersion[]>
  /** What the copies take up. What may be somebody else's doing leaves room for the turn's own. */
  held: { own: Held; unsure: Held }
  /** Changed files that the turn has moved since, and not written to again. */
  onlyMoved: Set<OwnVersion>
  /** The paths of all files that the turn wrote. */
  wrote: Set<string>
  /** Files that the turn wrote since its calls last ended. */
  written: Set<string>
  /** Those of them where that may be somebody else's doing. */
  unsure: Set<string>
  /** Files without a copy whose deletion the agent was told of. */
  toldGone: Set<OwnVersion>
  /** Where in the trash the turn's removals are, by the places that they had, and since when. */
  trashed: Map<string, { to: string; at: number }>
  places: TurnPlacesNow
  placeOf: ReturnType<typeof placesOfChat>
  unfollow: () => void
} & Tracking
type Held = { copies: number; bytes: number }
type Tracking = {
  /** Called with each original, and again once it is known how the turn leaves the file. `places` says what the turn moved and created. */
  note: (entries: readonly OwnVersion[], places?: TurnPlaces) => void
  /**
   * Files in the chat's own folder that earlier replies handed over, as they are now. Changes to other files in that folder are not the
   * person's concern.
   */
  handedOver?: readonly OwnVersion[]
}
const turns = new Map<SessionId, TurnOriginals>()

type OfTurn = { chatId: ChatId; sessionId: SessionId }

export function beginTurnFileVersions({ chatId, sessionId }: OfTurn, tracking: Tracking): void {
  turns.get(sessionId)?.unfollow()
  const own = [workDir(chatId), chatTempDir(chatId)].map(realPathOfEntry)
  const isOwn = (place: string) => own.some((folder) => isAtOrIn(folder, place))
  const files = (tracking.handedOver ?? []).map((each) => ({ ...each, left: each.hash }))
  const places = new TurnPlacesNow(isOwn)
  for (const { hostPath } of files) places.note(realPathOfEntry(hostPath))
  const found = Map.groupBy(files, ({ hostPath }) => realPathOfEntry(hostPath))
  turns.set(sessionId, {
    ...tracking,
    chatId,
    copies: new Set(),
    files,
    found,
    isOwn,
    held: { own: { bytes: 0, copies: 0 }, unsure: { bytes: 0, copies: 0 } },
    placeOf: placesOfChat({ chatId }),
    onlyMoved: new Set(),
    toldGone: new Set(),
    trashed: new Map(),
    places,
    unfollow: followPerson((place) => places.putByOthers(place)),
    unsure: new Set(),
    wrote: new Set(),
    written: new Set(),
  })
}

/** Learns where the person puts something through the app. */
function followPerson(follower: (place: string) => void): () => void {
  const ends = [
    followMoves({ after: ({ by, kind, to }, undone) => by === 'person' && kind !== 'trashed' && !undone && follower(to) }),
    followPersonsFiles(({ at }) => follower(realPathOfEntry(at))),
  ]
  return () => ends.forEach((end) => end())
}

type Taken = { originals: OwnVersion[]; places: TurnPlaces; wrote: ReadonlySet<string> }

/** Ends a turn's tracking. Returns the originals of the files that it changed, and the paths of all that it wrote. */
export async function takeOriginals(sessionId: SessionId): Promise<Taken> {
  await noteWhatIsLeft(sessionId)
  const turn = turns.get(sessionId)
  turns.delete(sessionId)
  if (!turn) return { originals: [], places: {}, wrote: new Set() }
  const { chatId, copies, files, places, unfollow, wrote } = turn
  unfollow()
  places.forgetGone()
  const originals = files.filter(({ hash, left }) => left !== hash)
  // A command may have left a file alone that it seemed to overwrite.
  for (const { copy, hash, left } of files)
    if (left === hash && copy !== undefined && copies.has(copy)) await removeCopy(workDir(chatId), copy)
  return { originals, places: places.told(files), wrote }
}

/**
 * Notes how a turn's calls leave the files that they wrote. Also updates the chat's other turns, since a chat and its tasks work on the
 * same files. This is how a later change by somebody else is detected, even one made while the turn still runs.
 */
export async function noteWhatIsLeft(sessionId: SessionId): Promise<void> {
  const writer = turns.get(sessionId)
  if (!writer) return
  const { chatId, handedOver = [], unsure, written } = writer
  writer.written = new Set()
  writer.unsure = new Set()
  // Programs can write these files without telling.
  for (const { hostPath } of handedOver) written.add(hostPath)
  const areMoved = await writer.places.settle()
  if (!written.size && !areMoved) return
  const look = async (turn: TurnOriginals) => {
    // A turn may have moved a changed file onto another one. Both then have the same path.
    const latest = new Map(turn.files.map((entry) => [`${entry.hostPath}\0${entry.found}`, entry])).values()
    // A turn that is still writing a file checks it itself.
    const looked = Array.from(latest).filter(
      (entry) =>
        written.has(entry.hostPath) &&
        // What somebody else wrote is never taken for what the turn left.
        unsure.has(entry.hostPath) === (entry.isUnsure ?? false) &&
        !turn.written.has(entry.hostPath) &&
        !(turn === writer && turn.onlyMoved.has(entry)),
    )
    const changed = await fewAtOnce(looked.entries(), LOOKED_AT_ONCE, async ([index, entry]) => {
      const place = realPathOfEntry(entry.hostPath)
      // What the turn has moved there is another file, and this one is gone.
      const isReplaced = turn.places.asFound(place) !== (entry.found ?? place)
      // If somebody else has written there since, how the turn left it is no longer known.
      const left = isReplaced ? null : turn.places.isOthers(place) ? '' : await markAt(entry.hostPath, index < MOST_READ)
      const isNews = entry.left !== left
      entry.left = left
      return isNews ? [entry] : []
    })
    const places = turn === writer && areMoved ? turn.places.told(turn.files) : undefined
    if (places || changed.flat().length) turn.note(changed.flat(), places)
  }
  await Promise.all(
    Array.from(turns.values())
      .filter((turn) => turn.chatId === chatId)
      .map(look),
  )
}

/**
 * How what is at a path is known later: by its content if `isRead`, otherwise by size and time. A link that has taken a file's place is known
 * as itself, whatever it leads to.
 */
async function markAt(file: string, isRead: boolean): Promise<string | null> {
  const stats = await lstat(file).catch(() => undefined)
  if (stats?.isSymbolicLink() || (stats?.isFile() && !isRead)) return statHash(stats)
  return (stats && (await rememberedHash(file))) ?? null
}

/** What a chat has put at a place. `found`: the hash of what it found there, null if nothing; undefined if that isn't known. */
type Claim = { chatId: ChatId; at: number; found: string | null | undefined; isMoved: boolean }
/** By place, the earliest first. Programs of other chats may run in the same folders. */
const claims = new Map<string, Claim[]>()
const MOST_CLAIMS: number = MOST_KEPT.files

function claim(place: string, of: Omit<Claim, 'at'>): void {
  const before = claims.get(place) ?? []
  const last = before.at(-1)
  // A program can write thousands of times.
  const isSame = last?.chatId === of.chatId && last.isMoved === of.isMoved && last.found === undefined && of.found === undefined
  claims.delete(place)
  claims.set(place, [...(isSame ? before.slice(0, -1) : before), { ...of, at: Date.now() }])
  const [oldest] = claims.keys()
  if (claims.size > MOST_CLAIMS && oldest !== undefined) claims.delete(oldest)
}

/** What other chats have put at a place since a moment. */
const claimedByOthers = (place: string, chatId: ChatId, since = Infinity): Claim[] =>
  claims.get(place)?.filter((claimed) => claimed.chatId !== chatId && claimed.at >= since) ?? []

type Original = {
  sessionId: SessionId
  /** Absent if there was no file, or it can't be read. */
  content?: OldContent | undefined
  hostPath: string
  step?: StepAt | undefined
}

/**
 * Notes how a turn finds a place before its first write there. Returns whether the turn can take more copies. Never makes the write fail,
 * unless `mustKeep` asks for it.
 */
export async function keepOriginal({ sessionId, step: given = {}, ...of }: Original): Promise<boolean> {
  const turn = turns.get(sessionId)
  if (!turn) return false
  try {
    for (const { content, hostPath, step } of afterRemoval(turn, { ...of, step: given })) {
      const own = withoutOthers(turn, realPathOfEntry(hostPath), { content, hostPath, step })
      if (own) await noteStep(turn, { content, hostPath, step: { ...own, isUnsure: !isSure(turn, hostPath, step) } })
    }
  } catch (error) {
    if (given.mustKeep) throw error
    captureFor('file-versions')(error)
  }
  return takesMore(turn.held.own)
}

type FoundAt = Pick<Original, 'content' | 'hostPath'> & { step: StepAt }

/**
 * A program can change a file and then remove it. The file comes back from the trash, and then needs its earlier content. What has taken
 * its place since is new.
 */
function afterRemoval({ trashed }: TurnOriginals, found: FoundAt): FoundAt[] {
  const { isUnsure = false, moves, since = Infinity, was } = found.step
  if (was !== 'file' || moves) return [found]
  const place = realPathOfEntry(found.hostPath)
  const from = foldersAround(place).find((each) => (trashed.get(each)?.at ?? 0) >= since)
  if (from === undefined) return [found]
  const hostPath = trashed.get(from)?.to + place.slice(from.length)
  const removed = isAsItWas(hostPath, found.content) ? [] : [{ ...found, hostPath }]
  return existsSync(place) ? [...removed, { hostPath: from, step: { isUnsure, since, was: 'nothing' } }] : removed
}

/** Whether a large file was removed without being changed, so that the trash has all of it. */
function isAsItWas(place: string, content: OldContent | undefined): boolean {
  if (!content || !('file' in content)) return false
  const [before, now] = [content.file, place].map((each) => statSync(each, { throwIfNoEntry: false }))
  return now?.size === before?.size && now?.mtimeMs === before?.mtimeMs
}

/** Leaves out of a program's changes what other chats have made, and what the shell has announced already. The rest is claimed. */
function withoutOthers({ chatId, places }: TurnOriginals, place: string, { content, step }: FoundAt): StepAt | undefined {
  const { isUnsure = false, moves, since, was } = step
  const found = content ? hashOfContent(content) : was === 'nothing' || !(was || existsSync(place)) ? null : undefined
  const [first] = was === 'file' && found && !moves ? claimedByOthers(place, chatId, since) : []
  // The program had changed the file before another chat wrote there, which so never saw this content.
  if (first?.found !== undefined && first.found !== found) return { ...step, left: first.found && '' }
  const isOwn = (each: string) => {
    // Writing to a file doesn't move it.
    const others = foldersAround(each).flatMap((around) => claimedByOthers(around, chatId, since))
    return !was || (!others.some(({ isMoved }) => isMoved || !moves) && !(isUnsure && places.isTold(each) && !places.isOthers(each)))
  }
  const own = moves?.filter(({ to }) => isOwn(realPathOfEntry(to)))
  if (own ? !own.length : !isOwn(place)) return undefined
  // What may be somebody else's doing is left for them to claim.
  if (!isUnsure && was !== 'part') {
    const isMoved = own !== undefined
    for (const { from } of own ?? []) claim(realPathOfEntry(from), { chatId, found: undefined, isMoved })
    for (const each of own?.map(({ to }) => realPathOfEntry(to)) ?? [place]) {
      claim(each, { chatId, found: each === place ? found : undefined, isMoved })
      if (!was || existsSync(each)) for (const other of turns.values()) if (other.chatId !== chatId) other.places.putByOthers(each)
    }
  }
  return own ? { ...step, moves: own } : step
}

/** Whether a change is the turn's own. What is in the chat's folder is, and what appears in a folder that the turn has created. */
function isSure({ isOwn, places, unsure, written }: TurnOriginals, hostPath: string, { isUnsure, was }: StepAt): boolean {
  const folder = path.dirname(realPathOfEntry(hostPath))
  if (!isUnsure || isOwn(folder) || (written.has(hostPath) && !unsure.has(hostPath))) return true
  return was === 'nothing' && places.isMade(folder) && !places.isMadeUnsure(folder)
}

/** Notes that the turn has put things of the person's into the trash. For Undo, these are moves. */
export async function noteTrashed(sessionId: SessionId, trashed: readonly { from: string; to: string }[]): Promise<void> {
  const turn = turns.get(sessionId)
  if (!turn) return
  const { chatId, files, onlyMoved, places, written } = turn
  for (const { from } of trashed) claim(from, { chatId, found: undefined, isMoved: true })
  const moves = trashed.filter(({ from, to }) => {
    const isMade = places.isMade(from)
    if (isMade) places.makeAgain(from)
    return !isMade && (!places.isNew(to) || places.isOthers(from))
  })
  for (const { from, to } of moves) turn.trashed.set(from, { to, at: Date.now() })
  for (const file of await places.move(moves, { isDone: true, files, onlyMoved, written })) written.add(file)
}

/** Returns the files that a turn has deleted without a copy, each only once. */
export async function newlyDeletedForGood(sessionId: SessionId): Promise<string[]> {
  const { files = [], toldGone = new Set<OwnVersion>() } = turns.get(sessionId) ?? {}
  const found = await fewAtOnce(files, LOOKED_AT_ONCE, async (file) => {
    if (file.copy !== undefined || toldGone.has(file)) return []
    const isGone = await lstat(file.hostPath).then(
      () => false,
      (error: unknown) => codeOf(error) === 'ENOENT',
    )
    if (!isGone) return []
    toldGone.add(file)
    return [file.hostPath]
  })
  return Array.from(new Set(found.flat()))
}
const LOOKED_AT_ONCE = 8

/** Beyond these limits, changed files are noted without a copy. */
const takesMore = ({ bytes, copies }: Held) => copies < MOST_KEPT.files && bytes < MOST_KEPT.bytes

async function noteStep(turn: TurnOriginals, { content, hostPath, step }: FoundAt): Promise<void> {
  const { isUnsure = false, left, mode, moves, mustKeep, was } = step
  const { places } = turn
  const place = realPathOfEntry(hostPath)
  if (was === 'part') return places.unseen(place)
  if (!moves || was === undefined) {
    // The shell announces its own steps before it takes them, and knows more about them. It can't know what somebody else wrote since.
    if (was && places.isTold(place) && (left !== undefined || !places.isOthers(place))) return
    if (!was) places.tell(place)
    const isWritten = turn.written.has(hostPath)
    if (left === undefined) turn.written.add(hostPath)
    if (isUnsure) turn.unsure.add(hostPath)
    else turn.unsure.delete(hostPath)
    for (const file of turn.onlyMoved) if (file.hostPath === hostPath) turn.onlyMoved.delete(file)
    if (!isUnsure) turn.wrote.add(hostPath)
    // Moving something to a free place creates nothing new.
    if (!moves || lstatSync(place, { throwIfNoEntry: false }))
      await noteFound(turn, { content, hostPath, isUnsure, isWritten, left, mode, mustKeep, place, was })
  }
  if (!moves) return
  const moved = moves.map(({ from, to }) => ({ from: realPathOfEntry(from), to: realPathOfEntry(to) }))
  const own = await fewAtOnce(moved, 1, async (move) => ((await isOpen(turn, move.from)) && (await isOpen(turn, move.to)) ? [move] : []))
  const { files, onlyMoved, written } = turn
  for (const file of await places.move(own.flat(), { isDone: was !== undefined, isUnsure, files, onlyMoved, written })) written.add(file)
}

/** Whatever a call claims, the chat can't have changed a place where it may not write. */
const isOpen = async ({ placeOf }: TurnOriginals, place: string) => (await placeOf(place)) !== undefined

type Found = Pick<StepAt, 'left' | 'mode' | 'was'> & {
  mustKeep: boolean | undefined
  content: OldContent | undefined
  hostPath: string
  isUnsure: boolean
  /** The turn's running calls have written there before. */
  isWritten: boolean
  place: string
}

async function noteFound(
  turn: TurnOriginals,
  { content, hostPath, isUnsure, isWritten, left, mode, mustKeep, place, was }: Found,
): Promise<void> {
  const { chatId, places } = turn
  const stats = was ? undefined : await lstat(place).catch(() => undefined)
  const hash = content && hashOfContent(content)
  const made = places.leftAsMade(place)
  if (places.isOthers(place) || (hash && made && ![hash, stats && statHash(stats)].includes(made))) places.forget(place)
  const isMade = places.isMade(place)
  if (isMade && (!content || places.isMadeUnsure(place) === isUnsure)) return places.makeAgain(place)
  if (isMade) places.forget(place)
  if (was === 'nothing' || (!was && !stats && !content)) {
    if (await isOpen(turn, place)) places.make(place, { isDone: was === 'nothing', isUnsure })
    return
  }
  const found = places.asFound(place)
  const entries = turn.found.get(found) ?? []
  turn.found.set(found, entries)
  const before = entries.findLast((entry) => entry.hostPath === hostPath)
  // Anything that somebody else has written there since the turn's last step is theirs, and this is its only copy.
  const isChanged = !isWritten && hash !== undefined && before?.left !== undefined && before.left !== hash
  const isOthers = isChanged || places.isOthers(place) || (before !== undefined && (before.isUnsure ?? false) !== isUnsure)
  if (places.isNoted(place) && !isOthers) return
  places.note(place, left !== undefined)
  if ((stats && !stats.isFile()) || (turn.isOwn(place) && !isOthers)) return
  const held = isUnsure ? turn.held.unsure : turn.held.own
  const isLarge = content !== undefined && 'file' in content
  const size = isLarge ? (await stat(content.file)).size : (content?.length ?? stats?.size ?? 0)
  const bytes = isLarge ? undefined : content?.length
  // Copies of large files only have to fit on the disk. But if another program works on one, each command would find it changed.
  const isKeptLarge = isLarge && (!isUnsure || (before?.copy === undefined && (await takeSpareRoom(size))))
  const isKept = content !== undefined && (bytes === undefined ? isKeptLarge : takesMore(held) && held.bytes + bytes <= MOST_KEPT.bytes)
  // Reserve the space now: several files are kept at the same time.
  const reserved = isKept && bytes !== undefined ? { bytes, copies: 1 } : { bytes: 0, copies: 0 }
  held.bytes += reserved.bytes
  held.copies += reserved.copies
  // Somebody else may have deleted it for good, and large ones take the room of others.
  const isForADay = isUnsure && was === 'file' && (isLarge || (left === undefined && !existsSync(place)))
  const kept = { file: hostPath, isForADay, mode: mode ?? stats?.mode }
  const copy = isKept
    ? await keepCopy(content, path.join(workDir(chatId), VERSIONS_FOLDER), kept).catch((error: unknown) => {
        held.bytes -= reserved.bytes
        held.copies -= reserved.copies
        if (mustKeep) throw error
        captureFor('file-versions')(error)
      })
    : undefined
  if (copy !== undefined) turn.copies.add(copy)
  const isTrashed = Array.from(turn.trashed.values()).some(({ to }) => isAtOrIn(to, place))
  const real = isTrashed ? place : await turn.placeOf(hostPath)
  const entry: OwnVersion = {
    hash: hash ?? (was ? undefined : await currentHash(place)) ?? '',
    size,
    ...(copy !== undefined && { copy }),
    hostPath,
    path: path.basename(hostPath),
    ...(left !== undefined && { left }),
    ...(real !== undefined && { real }),
    ...(found !== place && { found }),
    ...(isUnsure && { isUnsure }),
    ...(isMade && { isMade }),
  }
  // How the turn had left the file before somebody else wrote there is no longer known.
  if (before && isOthers) before.left ??= ''
  turn.files.push(entry)
  entries.push(entry)
  turn.note([entry])
}
