import { lstat } from 'node:fs/promises'
import { captureServerException } from '../../../base/capture-exception.ts'
import { whenDisksAnswer } from '../../disk/when-disk-answers.ts'
import type { FileJournal, JournalEntry } from '../journal.ts'
import { judgePlaces, refuseBusy } from '../kept-in-place.ts'
import { followMove } from '../path-followers.ts'
import type { FileActionServices } from '../services.ts'
import { trashedNotBack } from '../trash/trashed.ts'
import { takenAwayByUndo, undoEntry } from './undo-entry.ts'
import type { Undone } from './undo-placing.ts'
import { UndoRefusedError } from './undo-refused.ts'

export type UndoAnswer = {
  kind: JournalEntry['kind']
  journalId: string
  /** All that was taken back by it: what the person did to several things at once. */
  journalIds: string[]
  /** Where the thing is now that came back; null when something was removed. */
  path: string | null
  /** All that came back, where it is now. */
  paths: string[]
  isFolder: boolean
}

/** Why nothing was taken back. `CANNOT_UNDO` has a message when somebody knows why. */
export class NotUndoneError extends Error {
  override readonly name = 'NotUndoneError'
  readonly code: 'NOTHING_TO_UNDO' | 'CANNOT_UNDO'

  constructor(code: NotUndoneError['code'], message = '') {
    super(message)
    this.code = code
  }
}

export type UndoFiles = (asked?: { journalId?: string }) => Promise<UndoAnswer>

/** Takes back the newest action, or the one named. One undo at a time: a second press of the keys means the action before. */
export function createUndoFiles(services: FileActionServices): UndoFiles {
  let last: Promise<unknown> = Promise.resolve()
  return (asked = {}) => {
    const undone = last.then(() => (asked.journalId === undefined ? undoAct(services) : undoFiles(asked.journalId, services)))
    last = undone.catch(() => {}) // Told to whoever asked for it.
    return undone
  }
}

/** What one press did, one press takes back. */
async function undoAct(services: FileActionServices): Promise<UndoAnswer> {
  const { journal } = services
  const before = journal.entries()
  const undone = await undoFiles(undefined, services)
  const act = before.find(({ id }) => id === undone.journalId)?.act
  for (let next = journal.latest(); act !== undefined && next?.act === act; next = journal.latest()) {
    const { journalId, paths } = await undoFiles(next.id, services)
    undone.journalIds.push(journalId)
    undone.paths.push(...paths)
  }
  return undone
}

async function undoFiles(journalId: string | undefined, services: FileActionServices): Promise<UndoAnswer> {
  const { journal } = services
  for (;;) {
    const entry = journalId === undefined ? journal.latest() : journal.byId(journalId)
    if (!entry) throw new NotUndoneError('NOTHING_TO_UNDO')
    await whenDisksAnswer([...takenAwayByUndo(entry), ...placesOf(entry)], services.disk).catch(() => {
      throw new NotUndoneError('CANNOT_UNDO', 'The disk does not answer.')
    })
    refuseKept(entry, journal, services)
    refuseBusyNow(entry, services)
    const { already, path } = await takeBack(entry, services)
    journal.remove(entry.id)
    // Somebody had put it back by hand, and means the action before it.
    if (already && journalId === undefined) continue
    if (entry.kind === 'rename') await followMove(entry.to, entry.from)
    if (entry.kind === 'move') for (const { from, to } of entry.moved) await followMove(to, from)
    const isFolder = path !== null && (await lstat(path).catch(() => undefined))?.isDirectory() === true
    const paths = entry.kind === 'move' ? entry.moved.map(({ from }) => from) : path === null ? [] : [path]
    return { kind: entry.kind, journalId: entry.id, journalIds: [entry.id], path, paths, isFolder }
  }
}

/** Where things come back to. */
function placesOf(entry: JournalEntry): string[] {
  if (entry.kind === 'move') return entry.moved.map(({ from }) => from)
  return entry.kind === 'rename' || entry.kind === 'trash' ? [entry.from] : []
}

function refuseKept(entry: JournalEntry, journal: FileJournal, services: FileActionServices) {
  const { keptInPlace } = judgePlaces(services)
  for (const at of takenAwayByUndo(entry)) {
    const reason = keptInPlace(at)
    if (!reason) continue
    journal.remove(entry.id)
    throw new NotUndoneError('CANNOT_UNDO', reason)
  }
}

function refuseBusyNow(entry: JournalEntry, services: FileActionServices) {
  try {
    refuseBusy(takenAwayByUndo(entry), services)
  } catch (error) {
    throw new NotUndoneError('CANNOT_UNDO', error instanceof Error ? error.message : '')
  }
}

async function takeBack(entry: JournalEntry, { journal, leftovers, moveToTrash, platform }: FileActionServices): Promise<Undone> {
  try {
    return await undoEntry(entry, { leftovers, platform, trash: moveToTrash })
  } catch (error) {
    if (error instanceof UndoRefusedError) {
      if (error.permanent) journal.remove(entry.id)
      throw new NotUndoneError('CANNOT_UNDO', error.message)
    }
    captureServerException(error, { area: 'files' })
    throw new NotUndoneError('CANNOT_UNDO', entry.kind === 'trash' ? trashedNotBack(entry, platform) : '')
  }
}
