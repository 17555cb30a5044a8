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
import { noteInTurn } from '../base/turns/notes-under-way.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { MOST_KEPT, type OldContent, type StepAt } from '../shell/file-system/original-keeping-fs.ts'
import { currentHash, hashOfContent, keepCopy, rememberedHash, statHash } from './keep-version.ts'
import type { OwnVersion, TurnPlaces } from './noted-versions.ts'
import { foldersAround, realPathOfEntry } from './places/on-disk.ts'
import { placesOfChat } from './read-by-rules.ts'
import { removeCopy, takeSpareRoom, VERSIONS_FOLDER } from './trim-versions.ts'
import { type Claimed, MOST_READ, TurnJournal } from './turn-journal.ts'

// Tracks how a running turn finds the files that it changes and how it leaves them. Undo needs both.

type RunningTurn = OfSession & {
  /** What the copies take up. What may be somebody else's doing leaves room for the turn's own. */
  held: { own: Held; unsure: Held }
  journal: TurnJournal
  placeOf: ReturnType<typeof placesOfChat>
  unfollow: () => void
}
type Held = { copies: number; bytes: number }
const turns = new Map<SessionId, RunningTurn>()

/**
 * `handedOver`: the files in the chat's own folder that earlier replies handed over, as they are now. Changes to other files in that folder are
 * not the person's concern.
 */
export function beginTurnFileVersions({ chatId, sessionId }: OfSession, handedOver: readonly OwnVersion[] = []): void {
  turns.get(sessionId)?.unfollow()
  // Only this chat has its work folder, and what its programs know as `/tmp`.
  const own = [workDir(chatId), chatTempDir(chatId)].map(realPathOfEntry)
  const journal = new TurnJournal((place) => own.some((folder) => isAtOrIn(folder, place)))
  for (const version of handedOver) {
    const place = realPathOfEntry(version.hostPath)
    journal.note(place)
    journal.at(place).files.push({ isHandedOver: true, place, version: { ...version, left: version.hash } })
  }
  turns.set(sessionId, {
    chatId,
    held: { own: { bytes: 0, copies: 0 }, unsure: { bytes: 0, copies: 0 } },
    journal,
    placeOf: placesOfChat({ chatId }),
    sessionId,
    unfollow: followPerson((place) => journal.putByOthers(place)),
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

type Taken = { originals: OwnVersion[]; places: TurnPlaces; hasWritten: (file: string) => boolean }

/** Ends a turn's tracking. Returns the originals of the files that it changed, and a check for whether it surely wrote a file. */
export async function takeOriginals(sessionId: SessionId): Promise<Taken> {
  await noteWhatIsLeft(sessionId)
  const turn = turns.get(sessionId)
  turns.delete(sessionId)
  if (!turn) return { originals: [], places: {}, hasWritten: () => false }
  const { chatId, journal, unfollow } = turn
  unfollow()
  const { files } = journal
  // A command may have left a file alone that it seemed to overwrite.
  for (const { isHandedOver, version } of files)
    if (version.left === version.hash && version.copy !== undefined && !isHandedOver) await removeCopy(workDir(chatId), version.copy)
  return {
    originals: files.flatMap(({ version }) => (version.left === version.hash ? [] : [version])),
    places: journal.places(),
    hasWritten: (file) => journal.at(realPathOfEntry(file)).isWritten ?? false,
  }
}

/**
 * Notes how a turn's calls leave the files that they wrote. Also updates the chat's other turns, since a chat and its tasks work on the
 * same files. This is how a later change by somebody else is detected, even one made while the turn still runs.
 */
export async function noteWhatIsLeft(sessionId: SessionId): Promise<void> {
  const writer = turns.get(sessionId)
  if (!writer) return
  const { calls, isNews } = await writer.journal.endCalls()
  const look = async (turn: RunningTurn) => {
    const { journal } = turn
    // A turn may have moved a changed file onto another one. Both then have the same path.
    const latest = new Map(journal.files.map((file) => [`${file.place}\0${file.version.found}`, file])).values()
    const looked = Array.from(latest).filter(({ isHandedOver, isOnlyMoved, place, version }) => {
      const { isUnsure = false, isWritten } = calls.get(place) ?? {}
      if (!(isWritten || isHandedOver) || (turn === writer && isOnlyMoved)) return false
      // What somebody else wrote is never taken for what the turn left. A turn that is still writing a file checks it itself.
      return isUnsure === (version.isUnsure ?? false) && !journal.at(place).calls?.isWritten
    })
    const changed = await fewAtOnce(looked.entries(), LOOKED_AT_ONCE, async ([index, { place, version }]) => {
      // What the turn has moved there is another file, and this one is gone.
      const isReplaced = journal.asFound(place) !== (version.found ?? place)
      // If somebody else has written there since, how the turn left it is no longer known.
      const left = isReplaced ? null : journal.isOthers(place) ? '' : await markAt(place, index < MOST_READ)
      const isChanged = version.left !== left
      version.left = left
      return isChanged ? [{ entry: version }] : []
    })
    const lines = [...changed.flat(), ...(turn === writer && isNews ? [{ places: journal.places() }] : [])]
    if (lines.length) noteInTurn('files', turn, lines)
  }
  const ofChat = Array.from(turns.values()).filter(({ chatId }) => chatId === writer.chatId)
  await Promise.all(ofChat.map(look))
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
export async function keepOriginal({ content, hostPath, sessionId, step = {} }: Original): Promise<boolean> {
  const turn = turns.get(sessionId)
  if (!turn) return false
  try {
    const moves = step.moves?.map(({ from, to }) => ({ from: realPathOfEntry(from), to: realPathOfEntry(to) }))
    const at = { content, hostPath, place: realPathOfEntry(hostPath), step: { ...step, ...(moves && { moves }) } }
    for (const found of afterRemoval(turn, at)) {
      const own = withoutOthers(turn, found)
      if (own) await noteStep(turn, { ...found, step: { ...own, isUnsure: !isSure(turn, found) } })
    }
  } catch (error) {
    if (step.mustKeep) throw error
    captureFor('file-versions')(error)
  }
  return takesMore(turn.held.own)
}

/** What was found at a place. All but `hostPath` are real paths. */
type FoundAt = Pick<Original, 'content' | 'hostPath'> & { isTrashed?: boolean; place: string; step: StepAt }

/**
 * A program can change a file and then remove it. The file comes back from the trash, and then needs its earlier content. What has taken
 * its place since is new.
 */
function afterRemoval({ journal }: RunningTurn, found: FoundAt): FoundAt[] {
  const { isUnsure = false, moves, since = Infinity, was } = found.step
  if (was !== 'file' || moves) return [found]
  const trashed = foldersAround(found.place).flatMap((each) => journal.at(each).trashed ?? [])
  const removal = trashed.find(({ at }) => at >= since)
  if (!removal) return [found]
  const { from, to } = removal
  const place = to + found.place.slice(from.length)
  const changed = isAsItWas(place, found.content) ? [] : [{ ...found, hostPath: place, isTrashed: true, place }]
  return existsSync(found.place) ? [...changed, { hostPath: from, place: from, step: { isUnsure, since, was: 'nothing' } }] : changed
}

/** Whether a large file was removed without being changed, so that the trash has all of it. */
function isAsItWas(place: string, content: OldContent | undefined): boolean {
  if (!content || !('file' in content)) return false
  const [before, now] = [content.file, place].map((each) => statSync(each, { throwIfNoEntry: false }))
  return now?.size === before?.size && now?.mtimeMs === before?.mtimeMs
}

/** Leaves out of a program's changes what other chats have made, and what the shell has announced already. The rest is claimed. */
function withoutOthers({ chatId, journal }: RunningTurn, { content, place, step }: FoundAt): StepAt | undefined {
  const { isUnsure = false, moves, now, since, was } = step
  /** Others name a moved file by where it is when they write there. */
  const places = now === undefined ? [place] : [place, realPathOfEntry(now)]
  const found = content ? hashOfContent(content) : was === 'nothing' || !(was || existsSync(place)) ? null : undefined
  const [first] = was === 'file' && found && !moves ? places.flatMap((each) => journal.claims(each, since)) : []
  // The program had changed the file before another chat wrote there, which so never saw this content.
  if (first?.found !== undefined && first.found !== found) return { ...step, left: first.found && '' }
  const isOwn = (each: string) => {
    // Writing to a file doesn't move it.
    const isClaimed = foldersAround(each).some((around) => journal.claims(around, since).some(({ isMoved }) => isMoved || !moves))
    return !was || (!isClaimed && !(isUnsure && journal.isTold(each) && !journal.isOthers(each)))
  }
  const own = moves?.filter(({ to }) => isOwn(to))
  if (own ? !own.length : !places.every(isOwn)) return undefined
  // What may be somebody else's doing is left for them to claim.
  if (!isUnsure && was !== 'part') {
    const isMoved = own !== undefined
    for (const { from } of own ?? []) claim(chatId, from, { found: undefined, isMoved })
    for (const each of own?.map(({ to }) => to) ?? places)
      claim(chatId, each, { found: each === place ? found : undefined, isMoved, isThere: !was || existsSync(each) })
  }
  return own ? { ...step, moves: own } : step
}

/** Tells the turns of other chats, whose programs may run in the same folders. */
function claim(chatId: ChatId, place: string, claimed: Claimed): void {
  for (const turn of turns.values()) if (turn.chatId !== chatId) turn.journal.claim(place, claimed)
}

/** Whether a change is the turn's own. What is in the chat's folder is, and what appears in a folder that the turn has created. */
function isSure({ journal }: RunningTurn, { place, step: { isUnsure, was } }: FoundAt): boolean {
  const folder = path.dirname(place)
  const { calls } = journal.at(place)
  if (!isUnsure || journal.isOwn(folder) || (calls?.isWritten && !calls.isUnsure)) return true
  const made = was === 'nothing' && journal.made(folder)
  return made ? !made.isUnsure : false
}

/** Notes that the turn has put things of the person's into the trash. */
export async function noteTrashed(sessionId: SessionId, trashed: readonly { from: string; to: string }[]): Promise<void> {
  const turn = turns.get(sessionId)
  if (!turn) return
  for (const { from } of trashed) claim(turn.chatId, from, { found: undefined, isMoved: true })
  await turn.journal.trash(trashed)
}

/** Returns the files that a turn has deleted without a copy, each only once. */
export async function newlyDeletedForGood(sessionId: SessionId): Promise<string[]> {
  const found = await fewAtOnce(turns.get(sessionId)?.journal.files ?? [], LOOKED_AT_ONCE, async (file) => {
    const { copy, hostPath } = file.version
    if (copy !== undefined || file.isToldGone) return []
    const isGone = await lstat(hostPath).then(
      () => false,
      (error: unknown) => codeOf(error) === 'ENOENT',
    )
    if (!isGone) return []
    file.isToldGone = true
    return [hostPath]
  })
  return Array.from(new Set(found.flat()))
}
const LOOKED_AT_ONCE = 8

/** Beyond these limits, changed files are noted without a copy. */
const takesMore = ({ bytes, copies }: Held) => copies < MOST_KEPT.files && bytes < MOST_KEPT.bytes

async function noteStep(turn: RunningTurn, found: FoundAt): Promise<void> {
  const { place, step } = found
  const { isUnsure = false, left, moves, was } = step
  const { journal } = turn
  if (was === 'part') return journal.unseen(place)
  if (!moves || was === undefined) {
    // The shell announces its own steps before it takes them, and knows more about them. It can't know what somebody else wrote since.
    if (was && journal.isTold(place) && (left !== undefined || !journal.isOthers(place))) return
    const isWritten = journal.write(place, { isOver: left !== undefined, isTold: !was, isUnsure })
    // Moving something to a free place creates nothing new.
    if (!moves || lstatSync(place, { throwIfNoEntry: false })) await noteFound(turn, found, isWritten)
  }
  if (!moves) return
  const own = await fewAtOnce(moves, 1, async (move) => ((await isOpen(turn, move.from)) && (await isOpen(turn, move.to)) ? [move] : []))
  await journal.move(own.flat(), { isDone: was !== undefined, isUnsure })
}

/** Whatever a call claims, the chat can't have changed a place where it may not write. */
const isOpen = async ({ placeOf }: RunningTurn, place: string) => (await placeOf(place)) !== undefined

/** `isWritten`: the turn's running calls have written there before. */
async function noteFound(turn: RunningTurn, { content, hostPath, isTrashed, place, step }: FoundAt, isWritten: boolean): Promise<void> {
  const { chatId, journal } = turn
  const { isUnsure = false, left, mode, mustKeep, was } = step
  const stats = was ? undefined : await lstat(place).catch(() => undefined)
  const hash = content && hashOfContent(content)
  const thing = journal.thing(place)
  const isKnown = !hash || !thing.made?.left || [hash, stats && statHash(stats)].includes(thing.made.left)
  // Somebody else has written there since.
  if (journal.isOthers(place) || !isKnown) thing.made = undefined
  const made = journal.made(place)
  if (made && (!content || (made.isUnsure ?? false) === isUnsure)) return void (thing.isAgain = true)
  if (made) thing.made = undefined
  if (was === 'nothing' || (!was && !stats && !content)) {
    if (await isOpen(turn, place)) journal.make(place, { isDone: was === 'nothing', isUnsure })
    return
  }
  const found = journal.asFound(place)
  const { files } = journal.at(found)
  const before = files.findLast((file) => file.place === place)?.version
  // Anything that somebody else has written there since the turn's last step is theirs, and this is its only copy.
  const isChanged = !isWritten && hash !== undefined && before?.left !== undefined && before.left !== hash
  const isOthers = isChanged || journal.isOthers(place) || (before !== undefined && (before.isUnsure ?? false) !== isUnsure)
  if (thing.noted !== undefined && !isOthers) return
  journal.note(place, left !== undefined)
  if ((stats && !stats.isFile()) || (journal.isOwn(place) && !isOthers)) return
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
  const real = isTrashed ? place : await turn.placeOf(hostPath)
  const version: OwnVersion = {
    hash: hash ?? (was ? undefined : await currentHash(place)) ?? '',
    size,
    ...(copy !== undefined && { copy }),
    hostPath,
    path: path.basename(hostPath),
    ...(left !== undefined && { left }),
    ...(real !== undefined && { real }),
    ...(found !== place && { found }),
    ...(isUnsure && { isUnsure }),
    ...(made && { isMade: true }),
  }
  // How the turn had left the file before somebody else wrote there is no longer known.
  if (before && isOthers) before.left ??= ''
  files.push({ place, version })
  noteInTurn('files', turn, [{ entry: version }])
}
