import { statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { noteRefusal, refusingDisks } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ulid } from 'ulid'
import {
  applyDraftOps,
  StageRequestSchema,
  TrashRequestSchema,
  type Draft,
  type DraftBatch,
  type DraftOp,
  type DraftPath,
  type DraftsSnapshot,
  type StagedItem,
} from '../../../src/shared/drafts.ts'
import { acknowledge, type Acks } from '../../../src/shared/op-batches.ts'
import { DRAFT_FILE_NAME, renderDraftFile, writeDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { draftFolderItemAt, draftFolderItems, makeDraftFolder, pastedIntoOthers } from '../../draft-files/draft-folders.ts'
import { haveSameWords } from '../../draft-files/sent-words.ts'
import { moveDraftToTrash, throwDraftAway } from '../../draft-files/throw-away.ts'
import { draftFileOf, draftOf, isEmptyDraft, type DraftPlace } from './draft-forms.ts'
import type { DraftNotes } from './draft-notes.ts'
import { createDraftReader, type Found } from './draft-reader.ts'
import {
  afterOp,
  afterReading,
  apart,
  formerVersion,
  hasAllOf,
  hasNewWords,
  isSent,
  newRecord,
  onDiskFrom,
  takesAway,
  textAfterReading,
  thingsOf,
  withoutDraft,
  type DraftRecord,
  type FormerVersion,
  type OnDisk,
} from './draft-record.ts'
import { freeNameIn, pastedName } from './free-name.ts'
import { draftOfLoneFolder, followLoneFolders, type LoneFolder } from './lone-folders.ts'
import { createPastedData } from './pasted-data.ts'

type DraftStoreOptions = {
  /** The workspace's folder. */
  rootDir: string
  /** Used to name a new draft's folder by its date. */
  timeZone: string
  moveToTrash: (path: string) => Promise<void>
  onChange: (snapshot: DraftsSnapshot) => void
  logger: Pick<Logger, 'error'>
  /** Without them, every draft counts as this computer's own. */
  notes?: DraftNotes
  computers?: DraftPlace['computers']
  /** After this time, a draft that couldn't be written is tried again, even without another change. */
  retryAfterMs?: number
  /** How long a sync service may take to bring the draft file to its other files. Then they are shown without it. */
  loneAfterMs?: number
  /** The same for files that came too late for a message which this computer sent for another device. They become a reply to its chat. */
  lateAfterMs?: number
  /** Keeps what this disk refuses until it takes it. */
  refuge?: {
    /** Returns whether the version is safe there. */
    keep: (draft: Draft, former: FormerVersion | undefined) => boolean
    drop: (id: string) => void
  }
  /** Called with the project of every draft that is written. */
  keepProjectId?: (projectId: string | undefined) => void
}

export type DraftStore = ReturnType<typeof createDraftStore>

const RETRY_AFTER_MS = 5000
const LONE_AFTER_MS = 60_000
const LATE_AFTER_MS = 10_000

/**
 * The drafts of a workspace. When `apply` returns, a window's batch has been written to the files. File managers, sync services and other
 * devices change the same files, and `reconcile` reads their changes.
 */
export function createDraftStore(options: DraftStoreOptions) {
  const { rootDir, timeZone, moveToTrash, onChange, logger, notes, refuge, keepProjectId = () => {} } = options
  const { lateAfterMs = LATE_AFTER_MS, loneAfterMs = LONE_AFTER_MS, retryAfterMs = RETRY_AFTER_MS } = options
  const draftPlace: DraftPlace = { root: rootDir, computers: options.computers }
  const records = new Map<string, DraftRecord>()
  const reader = createDraftReader(rootDir, (file) => logger.error(`${file} is damaged or no draft`))
  const loneFolders = followLoneFolders(rootDir)
  /** Folders that are being taken away. Their draft files go first. */
  const leaving = new Set<string>()
  const pasted = createPastedData()
  /** The unwritten drafts that the refuge has. */
  const inRefuge = new Set<string>()
  let acks: Acks = {}
  let areAllHere = false
  let changes = 0
  /** Whether anything that windows show has changed since they were last told. */
  let hasNews = false
  let retry: NodeJS.Timeout | undefined
  let reading: Promise<void> | undefined
  let isReadingAgain = false
  let nextLook: NodeJS.Timeout | undefined

  const recordOf = (id: string) => records.get(id) ?? newRecord(id)
  const shown = () => Array.from(records.values()).flatMap((record) => record.shown ?? [])
  const snapshot = (): DraftsSnapshot => ({ acks: { ...acks }, areAllHere, drafts: shown() })
  function put(next: DraftRecord) {
    const before = records.get(next.id)
    // Drafts are in the order in which they appeared.
    if (!before?.shown) records.delete(next.id)
    records.set(next.id, next)
    hasNews ||= before?.shown !== next.shown
    if (!next.isUnwritten || !next.shown) leaveRefuge(next.id)
    else if (!before?.isUnwritten || before.shown !== next.shown) takeRefuge(next.shown, next.onDisk)
  }
  function takeRefuge(draft: Draft, known: OnDisk | undefined) {
    if (refuge?.keep(draft, known && !known.isLone ? formerVersion(known, rootDir) : undefined)) inRefuge.add(draft.id)
    else inRefuge.delete(draft.id)
  }
  function leaveRefuge(id: string) {
    if (inRefuge.delete(id)) refuge?.drop(id)
  }
  function tell() {
    hasNews = false
    onChange(snapshot())
  }
  const tellNews = () => {
    if (hasNews) tell()
  }
  const { dataDir } = workspaceLayout(rootDir)
  /** Touching a disk that doesn't answer would block the whole app. */
  const isSilent = () => refusingDisks.get().some(({ folder, why }) => why === 'silent' && folder === dataDir)
  /** If the disk was unplugged, drafts are kept, because their files will come back with it. */
  const isDiskThere = () => !isSilent() && isThere(dataDir)

  // Reading

  function takeIn({ dir, file, form, hasNewId, isLone }: Found) {
    // Write the id first, so that the folder is known to belong to this draft.
    if (hasNewId) writeId(file, form)
    const items = itemsOf(dir, form)
    const record = recordOf(form.id)
    const text = isLone ? '' : textOf(form)
    const read = {
      draft: draftOf({ dir, form, items, isFromElsewhere: isFromElsewhere(record, text) }, draftPlace),
      onDisk: { dir, file, folder: folderKeyOf(items), text, ...(isLone && { isLone }) },
    }
    put(afterReading(record, read))
    if (record.shown && textAfterReading(record, read) === 'both') keepApart(record.shown)
  }

  const isFromElsewhere = ({ id, onDisk: known, shown: held }: DraftRecord, text: string) =>
    known && held ? held.isFromElsewhere || known.text !== text : notes && !notes.isOwn(id, text)

  const isFoundSent = (record: DraftRecord, { dir, form, isLone }: Found) =>
    !isLone && record.sent.length > 0 && isSent(record, draftOf({ dir, form, items: itemsOf(dir, form) }, draftPlace))

  function itemsOf(dir: string, form: DraftFile): DraftPath[] {
    const there = draftFolderItems(dir, form, rootDir)
    return [...there, ...pasted.waitingIn(dir).filter((item) => !there.some((each) => each.path === item.path))]
  }

  function writeId(file: string, form: DraftFile) {
    try {
      writeDraftFile(file, form)
      reader.hasId(file)
    } catch (error) {
      logger.error(`Could not write draft ${form.id}`, error)
    }
  }

  /** If several files hold the same draft, for example in a copy of its folder, picks the latest. In doubt, picks the known one. */
  function pick(id: string, files: readonly Found[]): Found {
    const known = recordOf(id).onDisk?.file
    return files.reduce((best, next) => {
      const later = next.form.updated.getTime() - best.form.updated.getTime()
      return later > 0 || (later === 0 && next.file === known) ? next : best
    })
  }

  async function readFolder() {
    if (isSilent()) return lookLater()
    const begun = changes
    const lone = loneFolders().filter(({ dir }) => !leaving.has(dir))
    const found = await reader.all()
    for (const each of lateAmong(lone)) found.set(each.form.id, [each])
    const read = new Set(Array.from(found.values()).flatMap((files) => files.map(({ file }) => file)))
    // A batch has changed the draft since this was read. The next reading will see the new files.
    const isOutdated = (id: string) => recordOf(id).touchedIn > begun
    for (const [id, all] of found) {
      const done = all.filter((each) => isFoundSent(recordOf(id), each))
      for (const each of done) await takeAwaySent(each)
      const files = all.filter((each) => !done.includes(each))
      if (!files.length || isOutdated(id)) continue
      put({ ...recordOf(id), files: files.map(({ file }) => file) })
      if (isSettled(id, files) || isKnownElsewhere(id, read)) continue
      takeIn(pick(id, files))
      reader.settle(files)
    }
    for (const record of isDiskThere() ? Array.from(records.values()) : []) {
      const { id, isUnwritten, onDisk } = record
      if (!onDisk || found.has(id) || isOutdated(id) || isUnwritten || (isThere(onDisk.file) && !onDisk.isLone)) continue
      put(withoutDraft(record))
    }
    for (const { id, isUnwritten } of Array.from(records.values())) if (isUnwritten && !isOutdated(id)) writeAgain(id)
    if (!areAllHere) hasNews = true
    areAllHere = true
    tellNews()
    await noteOwn()
  }

  /** Returns the drafts of folders whose draft files haven't arrived in time. */
  function lateAmong(lone: readonly LoneFolder[]): Found[] {
    const folders = lone.filter(({ dir }) => !isThere(path.join(dir, DRAFT_FILE_NAME)))
    const late = folders.flatMap((folder) => draftOfLoneFolder(folder, { lateAfterMs, loneAfterMs, notes, rootDir }) ?? [])
    // Time alone changes the others.
    if (late.length < folders.length) lookLater()
    return late
  }
  function lookLater() {
    nextLook ??= setTimeout(() => {
      nextLook = undefined
      reconcile().catch((error: unknown) => logger.error('Could not read the drafts folder', error))
    }, retryAfterMs).unref()
  }

  /** Lets the next run tell which drafts only this computer has written. */
  async function noteOwn() {
    if (!isDiskThere()) return
    const own = Array.from(records.values()).flatMap(({ id, onDisk, shown: draft }): [string, string][] =>
      onDisk && draft && !draft.isFromElsewhere ? [[id, onDisk.text]] : [],
    )
    await notes?.keepOwn(new Map(own)).catch((error: unknown) => logger.error('Could not note which drafts began here', error))
  }

  /** Whether a draft's files are unchanged since they were last read, as they mostly are. */
  const isSettled = (id: string, files: readonly Found[]) =>
    reader.isSettled(files) && files.some(({ file }) => file === recordOf(id).onDisk?.file)

  /** Whether the known file exists although it wasn't read. It was then written or restored after the folder was listed. */
  function isKnownElsewhere(id: string, read: ReadonlySet<string>) {
    const { onDisk: known } = recordOf(id)
    return known !== undefined && !read.has(known.file) && isThere(known.file)
  }

  /** Reads what has changed in the drafts folder. If called during a reading, another one follows. */
  function reconcile(): Promise<void> {
    isReadingAgain = reading !== undefined
    reading ??= (async () => {
      try {
        do {
          isReadingAgain = false
          await readFolder()
        } while (isReadingAgain)
      } finally {
        reading = undefined
      }
    })()
    return reading
  }

  /** Reads a draft's file again, so that a batch changes the current version. */
  function refresh(id: string) {
    if (isSilent()) return
    const { onDisk: known, sent, shown: held } = recordOf(id)
    if ((sent.length > 0 && !held) || (!known && areAllHere)) return
    const found = known && reader.now(known)
    if (found?.form.id === id) return takeIn(found)
    // The draft's folder was renamed, or the first reading hasn't reached it yet.
    const files = reader.filesOf(id)
    if (files.length) takeIn(pick(id, files))
    // Another draft has taken the file's place, and must not be overwritten.
    else if (found) put({ ...recordOf(id), onDisk: undefined })
    // The file was deleted while the person was writing, so what they write next is saved there again.
    else if (known && isDiskThere() && !isThere(known.file)) put({ ...recordOf(id), onDisk: { ...known, text: '' } })
  }

  // Writing

  function apply(batch: DraftBatch): void {
    const ids = new Set(batch.ops.map(idOf))
    const seen = new Map(Array.from(ids, (id) => [id, recordOf(id).shown]))
    ids.forEach(refresh)
    const ops = batch.ops.flatMap((op) => withoutLoss(op, seen))
    const before = shown()
    const after = applyDraftOps(before, ops)
    const failures: unknown[] = []
    const attempt = (work: () => void, isSafe = () => false) => {
      try {
        work()
      } catch (error) {
        if (!isSafe()) failures.push(error)
      }
    }
    // A message may only be sent from a draft that this disk has.
    const claimed = new Set(ops.flatMap((op) => (op.type === 'claim' ? op.id : [])))
    const changed = Array.from(ids, (id) => [before, after].map((drafts) => drafts.find((draft) => draft.id === id))).filter(
      ([held, now]) => held !== now,
    )
    for (const [held, now] of changed) put({ ...recordOf((now ?? held)?.id ?? ''), shown: now, touchedIn: ++changes })
    for (const op of ops) put(afterOp(recordOf(idOf(op)), op))
    for (const [held, now] of changed) {
      if (now)
        attempt(
          () => writeOrThrow(now.id),
          () => inRefuge.has(now.id) && !claimed.has(now.id),
        )
      else if (held) attempt(() => forget(held))
    }
    for (const op of ops) if (op.type === 'claim') attempt(() => requirePasted(recordOf(op.id)))
    // Release drafts whose claim couldn't be written, because nobody may rely on it.
    for (const op of failures.length ? ops : []) {
      const record = recordOf(op.type === 'claim' ? op.id : '')
      if (!record.shown || !(record.isUnwritten || isPastedWaiting(record))) continue
      const release: DraftOp = { type: 'release', id: record.id }
      put({ ...afterOp(record, release), shown: applyDraftOps([record.shown], [release])[0] })
    }
    acks = acknowledge(acks, batch)
    tell()
    // Tell the sender. The words stay in every window and are written with the next change.
    if (failures.length) throw failures[0]
  }

  const isPastedWaiting = ({ onDisk }: DraftRecord) => onDisk !== undefined && pasted.waitingIn(onDisk.dir).length > 0
  /** A message can't take along what isn't on the disk. */
  function requirePasted(record: DraftRecord) {
    if (isPastedWaiting(record) && !pasted.flush() && isPastedWaiting(record))
      throw new Error(`ENOSPC: what was pasted into draft ${record.id} is still waiting for room`)
  }

  /** Changes an op so that it loses no words which arrived from another computer and which its sender didn't know. */
  function withoutLoss(op: DraftOp, known: Map<string, Draft | undefined>): DraftOp[] {
    const record = recordOf(idOf(op))
    const seen = known.get(record.id)
    const { claimed, shown: now } = record
    if (op.type === 'sent') {
      const sent = op.words === undefined ? claimed : { at: new Date(), words: op.words }
      const message = { things: seen && thingsOf(seen), ...(sent ?? { at: new Date(), words: seen?.words ?? '' }) }
      put({ ...record, sent: [...record.sent, message] })
      return !now || hasAllOf(now, message) ? [op] : [{ type: 'release', id: op.id }]
    }
    if (now?.elsewhere && seen && !seen.elsewhere) return keepWritten(op, { now, seen })
    if (!now || !takesAway(op, { now, seen })) return [op]
    if (op.type === 'remove') return []
    keepApart(now)
    // The batch's next ops can't take these words away any more.
    known.set(record.id, now)
    return [op]
  }

  /** Another computer has just taken the reply into its box. What was written here at that moment becomes a draft of its own. */
  function keepWritten(op: DraftOp, { now, seen }: { now: Draft; seen: Draft }): DraftOp[] {
    if (op.type === 'remove') return []
    if (op.type !== 'update' || op.set.words === undefined || haveSameWords(op.set.words, now.words)) return [op]
    keepApart({ ...seen, words: op.set.words, updatedAt: op.at ?? seen.updatedAt })
    return []
  }

  /** Keeps a version of a draft that another one replaces as a draft of its own. */
  function keepApart(draft: Draft) {
    const id = ulid()
    put({ ...newRecord(id), shown: apart(draft, id), touchedIn: ++changes })
    write(id)
  }

  /** Writes a draft and returns what is now on the disk. An empty draft is not written unless `forced`. */
  function writeOrThrow(id: string, { forced = false } = {}): OnDisk | undefined {
    const { isUnwritten, onDisk, shown: draft } = recordOf(id)
    if (!draft) return undefined
    try {
      if (isSilent()) throw withCode('ETIMEDOUT', 'the disk gives no answer')
      const written = onDisk ? save(draft, onDisk) : make(draft, forced)
      put({ ...recordOf(id), isUnwritten: false })
      return written
    } catch (error) {
      noteRefusal(dataDir, error)
      // Retry for as long as the disk refuses, but log it only once.
      if (!isUnwritten) logger.error(`Could not write draft ${id}`, error)
      put({ ...recordOf(id), isUnwritten: true })
      retryLater()
      throw new Error(`Could not write draft ${id}: ${error instanceof Error ? error.message : ''}`, { cause: error })
    }
  }
  function retryLater() {
    retry ??= setTimeout(() => {
      retry = undefined
      if (hasUnsaved()) retryLater()
    }, retryAfterMs).unref()
  }

  /**
   * Writes what the disk refused before. Meanwhile, the draft may have been changed or sent on another computer. Then only words that were
   * written here since are still to come.
   */
  function writeAgain(id: string) {
    const record = recordOf(id)
    const { onDisk: known, shown: draft } = record
    if (draft && known?.text && isDiskThere() && !isThere(known.file) && !reader.filesOf(id).length) {
      if (!hasNewWords(draft, known)) return put(withoutDraft(record))
      put({ ...record, onDisk: undefined, shown: { ...draft, ...(draft.chatId && { mayBeSent: true }) } })
    }
    refresh(id)
    write(id)
  }

  /** Whether anything unwritten exists only in memory. */
  const isAllSafe = () =>
    !pasted.isWaiting() && Array.from(records.values()).every(({ id, isUnwritten }) => !isUnwritten || inRefuge.has(id))

  /** Tries again to write what the disk didn't accept. Returns whether anything is still unwritten. */
  function hasUnsaved(): boolean {
    for (const { id, isUnwritten } of Array.from(records.values())) if (isUnwritten) writeAgain(id)
    tellNews()
    const isAllPasted = pasted.flush()
    return !isAllPasted || Array.from(records.values()).some(({ isUnwritten }) => isUnwritten)
  }

  function write(id: string) {
    try {
      return writeOrThrow(id)
    } catch {
      return undefined
    }
  }

  function make(draft: Draft, forced: boolean): OnDisk | undefined {
    const { folder: _none, ...rest } = draft
    const form = draftFileOf(rest, draftPlace)
    if (!forced && !draft.holdsMore && isEmptyDraft(form)) return undefined
    // Late files of a message that was sent from there would go along with this one.
    const isReserved = (name: string) => notes?.chatOf(name) !== undefined
    const { folder, file } = makeDraftFolder({ draft: form, isReserved, root: rootDir, timeZone })
    const made: OnDisk = { dir: folder, file, folder: folderKeyOf([]), text: textOf(form) }
    const placed = { ...draft, folder }
    put({ ...recordOf(draft.id), onDisk: made, shown: placed, touchedIn: ++changes })
    return save(placed, made)
  }

  function save(draft: Draft, known: OnDisk): OnDisk {
    const form = draftFileOf({ ...draft, folder: known.dir }, draftPlace)
    const text = textOf(form)
    if (text !== known.text) writeDraftFile(known.file, form)
    keepProjectId(form.project)
    const { isLone: _written, ...place } = known
    const onDisk = { ...place, text }
    put({ ...recordOf(draft.id), onDisk })
    return onDisk
  }

  // Removing

  const asFound = (draft: Draft, { dir, file }: OnDisk) => ({ dir, file, form: draftFileOf({ ...draft, folder: dir }, draftPlace) })

  /** Finds further files with the same text. The next reading shows those with other words. */
  function copiesOf(record: DraftRecord, { words }: Draft): Found[] {
    const others = record.files.filter((file) => file !== record.onDisk?.file)
    const found = others.flatMap((file) => reader.now({ dir: path.dirname(file), file }) ?? [])
    return found.filter((each) => each.form.id === record.id && (haveSameWords(each.form.words, words) || isFoundSent(record, each)))
  }

  function forget(draft: Draft) {
    const { id } = draft
    const record = recordOf(id)
    const { onDisk: known } = record
    for (const file of record.pasted.values()) pasted.drop(file)
    if (known && draft.sendOn !== undefined && draft.sendingTo)
      notes
        ?.keepSent(path.basename(known.dir), draft.sendingTo)
        .catch((error: unknown) => logger.error('Could not note a sent draft', error))
    put(withoutDraft(record))
    const copies = copiesOf(record, draft)
    try {
      for (const each of [...copies, ...(known ? [asFound(draft, known)] : [])]) void throwAway(each)
    } catch (error) {
      logger.error(`Could not take away draft ${id}`, error)
      throw new Error(`Could not take away draft ${id}`, { cause: error })
    }
  }

  const throwAway = ({ dir, file, form }: Omit<Found, 'hasNewId'>) =>
    untilGone(
      dir,
      throwDraftAway({
        dir,
        draft: form,
        file,
        moveToTrash,
        onLeft: (_place, error) => logger.error(`Could not take away draft ${form.id}`, error),
        root: rootDir,
      }),
    )

  async function untilGone(dir: string, going: Promise<void>) {
    leaving.add(dir)
    try {
      await going
    } finally {
      leaving.delete(dir)
      // What couldn't be taken away is still there.
      if (isThere(dir)) lookLater()
    }
  }

  /** A sync service brought back a sent draft. Reads it again, because it may have changed since. */
  async function takeAwaySent(found: Found) {
    const now = reader.now(found)
    if (now?.form.id !== found.form.id || !isFoundSent(recordOf(found.form.id), now)) return
    try {
      await throwAway(now)
    } catch (error) {
      logger.error(`Could not take away sent draft ${found.form.id}`, error)
    }
  }

  /** Moves a whole draft to the trash, or deletes it. If somebody writes in it meanwhile, it stays. */
  async function discard(id: string, forGood = false): Promise<void> {
    const putAway = forGood ? (place: string) => rm(place, { force: true, recursive: true }) : moveToTrash
    refresh(id)
    // Only what is on the disk gets into the trash.
    const known = writeOrThrow(id)
    const before = recordOf(id)
    const { shown: draft, touchedIn } = before
    if (!draft) return
    for (const { dir, file, form } of known ? [asFound(draft, known), ...copiesOf(before, draft)] : []) {
      // A copy in the same folder has already gone along.
      if (isThere(file)) await untilGone(dir, moveDraftToTrash({ dir, draft: form, file, moveToTrash: putAway, root: rootDir }))
    }
    const record = recordOf(id)
    if (record.touchedIn === touchedIn) {
      for (const file of record.pasted.values()) pasted.drop(file)
      put(withoutDraft(record))
    } else if (record.onDisk) {
      put({ ...record, onDisk: { ...record.onDisk, text: '' } })
      write(id)
    }
    tellNews()
  }

  /** Writes pasted data into the draft's folder, or a piece of it. */
  async function stage(request: unknown): Promise<StagedItem> {
    const { draftId, itemId, name, ...data } = StageRequestSchema.parse(request)
    const wanted = pastedName(name)
    if (wanted === undefined) throw new Error('What was pasted has no name to keep it by')
    refresh(draftId)
    if (!recordOf(draftId).shown) throw new Error(`No draft ${draftId} to paste into`)
    const { dir } = placeFor(draftId)
    const record = recordOf(draftId)
    const before = record.pasted.get(itemId)
    const isTaken = (file: string) => pasted.waitingIn(dir).some((item) => item.path === file)
    const file = before !== undefined && path.dirname(before) === dir ? before : path.join(dir, freeNameIn(dir, wanted, isTaken))
    put({ ...record, pasted: new Map([...record.pasted, [itemId, file]]) })
    const size =
      'copyOf' in data ? await pasted.copy(file, data.copyOf) : await pasted.write(file, Buffer.from(data.content, 'base64'), data.from)
    if (isTaken(file)) {
      // The folder doesn't have it, but the draft does.
      refresh(draftId)
      tellNews()
      retryLater()
    }
    return { path: file, size }
  }

  function placeFor(id: string): OnDisk {
    const { onDisk: known } = recordOf(id)
    if (known && isThere(known.dir)) return known
    try {
      const made = writeOrThrow(id, { forced: true })
      if (made) {
        tell()
        return made
      }
    } catch (error) {
      throw new Error(`Could not make a folder for draft ${id}`, { cause: error })
    }
    throw new Error(`Could not make a folder for draft ${id}`)
  }

  /**
   * Moves a draft that the person discards to the trash, or only an item from its folder, because the person may have no other copy. The next
   * reading notices that an item is gone.
   */
  async function trash(request: unknown): Promise<void> {
    const { draftId, forGood, path: target } = TrashRequestSchema.parse(request)
    if (target === undefined) return discard(draftId, forGood)
    if (pasted.drop(target)) return refresh(draftId)
    const { onDisk: known } = recordOf(draftId)
    const item = known && draftFolderItemAt(known.dir, target)
    if (!item || pastedIntoOthers(path.dirname(item), draftId, rootDir).has(item)) return
    await moveToTrash(item)
  }

  /** Takes in a version that was written in another place. `former` is what was here then. */
  function bring(draft: Draft, former: FormerVersion | undefined) {
    const { id } = draft
    const onDisk = former && onDiskFrom(former, rootDir)
    put({ ...recordOf(id), isUnwritten: true, onDisk, shown: draft, touchedIn: ++changes })
    const files = reader.filesOf(id)
    if (files.length) takeIn(pick(id, files))
    const record = recordOf(id)
    const { attached = [], inFolder = [] } = record.shown ?? {}
    const others = attached.filter((item) => !inFolder.some(({ path }) => path === item.path))
    // As when the folder is first read, all that lies there belongs to the draft.
    if (record.shown && inFolder.length) put({ ...record, shown: { ...record.shown, attached: [...inFolder, ...others] } })
    writeAgain(id)
    tellNews()
  }

  /** What the disk has of a draft, and whether it still refuses the version on show. */
  function writtenOf(id: string): { isBehind: boolean; version: FormerVersion | undefined } {
    const { isUnwritten, onDisk } = recordOf(id)
    return { isBehind: isUnwritten, version: onDisk && formerVersion(onDisk, rootDir) }
  }

  return { load: reconcile, reconcile, snapshot, apply, bring, stage, trash, hasUnsaved, isAllSafe, writtenOf }
}

const idOf = (op: DraftOp) => (op.type === 'create' ? op.draft.id : op.id)
/** Ignores what other programs store in the file. */
const textOf = ({ others: _others, ...form }: DraftFile) => renderDraftFile(form)
const folderKeyOf = (items: DraftPath[]) => JSON.stringify(items)
const isThere = (file: string) => statSync(file, { throwIfNoEntry: false }) !== undefined
