import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { noteRefusal } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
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
import { DRAFT_FILE_NAME, parseDraftFile, renderDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { haveSameWords } from '../../draft-files/sent-words.ts'
import { clearDraftFolder } from '../../draft-files/throw-away.ts'
import { createDraftDisk, type DoWork } from './draft-disk.ts'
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
  isWrittenHere,
  isWrittenOver,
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
import { createDraftRecords } from './draft-records.ts'
import { draftOfLoneFolder, followLoneFolders, type LoneFolder } from './lone-folders.ts'
import { createPastedData } from './pasted-data.ts'
import { pastedName } from './pasted-name.ts'
import { followRefusedDrafts, type Refuge } from './refused-drafts.ts'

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
  device?: DraftPlace['device']
  /** After this time, a draft that couldn't be written is tried again, even without another change. */
  retryAfterMs?: number
  /** How long a sync service may take to bring the draft file to its other files. Then they are shown without it. */
  loneAfterMs?: number
  /** The same for files that came too late for a message which this computer sent for another device. They become a reply to its chat. */
  lateAfterMs?: number
  /** Does the work on the disk, in the order of the calls. */
  doWork?: DoWork
  refuge?: Refuge
  /** Called with the project of every draft that is written. */
  keepProjectId?: (projectId: string | undefined) => void
}

/** A function is for ops that depend on what the drafts are when it is their turn. */
type GivenBatch = DraftBatch | ((drafts: readonly Draft[]) => DraftBatch | undefined)

export type DraftStore = ReturnType<typeof createDraftStore>

const RETRY_AFTER_MS = 5000
const LONE_AFTER_MS = 60_000
const LATE_AFTER_MS = 10_000
/** A disk that sleeps needs some seconds, for which a message can wait. */
const CLAIMS_WITHIN_MS = 15_000

/**
 * The drafts of a workspace. When `apply` resolves, a window's batch has been written to the files, or is safe in the refuge. File managers,
 * sync services and other devices change the same files, and `reconcile` reads their changes.
 */
export function createDraftStore(options: DraftStoreOptions) {
  const { rootDir, timeZone, moveToTrash, onChange, logger, notes, refuge, keepProjectId = () => {} } = options
  const { lateAfterMs = LATE_AFTER_MS, loneAfterMs = LONE_AFTER_MS, retryAfterMs = RETRY_AFTER_MS } = options
  const draftPlace: DraftPlace = { root: rootDir, device: options.device }
  const records = createDraftRecords(onChange)
  const { put, recordOf, shown, snapshot, tell, tellNews } = records
  const { dataDir, devicesDir } = workspaceLayout(rootDir)
  const disk = createDraftDisk(dataDir, options.doWork)
  const reader = createDraftReader(rootDir, disk, (file) => logger.error(`${file} is damaged or no draft`))
  const loneFolders = followLoneFolders(rootDir, disk)
  /** Folders that are being taken away. Their draft files go first. */
  const leaving = new Set<string>()
  const pasted = createPastedData(disk)
  /** Files that are being pasted. */
  const arriving = new Set<string>()
  let changes = 0
  let reading: Promise<void> | undefined
  let isReadingAgain = false
  let nextLook: NodeJS.Timeout | undefined

  /** All changes to the records are made one after the other, because each waits for the disk. */
  const exclusively = <Answer>(change: () => Promise<Answer>): Promise<Answer> =>
    inTurn(`drafts of ${rootDir}`, async () => {
      try {
        return await change()
      } finally {
        await refused.settle()
      }
    })
  const refused = followRefusedDrafts({ exclusively, logger, pasted, records, refuge, retryAfterMs, rootDir, writeAgain })
  const isThere = (place: string) => disk.do('isThere', place)
  /** If the disk was unplugged, drafts are kept, because their files will come back with it. */
  const isDiskThere = () => isThere(dataDir).catch(() => false)

  // Reading

  async function takeIn({ dir, file, form, hasNewId, isLone }: Found) {
    // Write the id first, so that the folder is known to belong to this draft.
    if (hasNewId) await writeId(file, form)
    const items = await itemsOf(dir, form)
    const computer = await computerOf(form)
    const record = recordOf(form.id)
    const text = isLone ? '' : textOf(form)
    const read = {
      draft: draftOf({ computer, dir, form, items, isFromElsewhere: isFromElsewhere(record, text) }, draftPlace),
      onDisk: { dir, file, folder: folderKeyOf(items), text, ...(isLone && { isLone }) },
    }
    const isOver = options.device !== undefined && form.box === options.device && isWrittenOver(record, read)
    put(afterReading(record, isOver ? { ...read, draft: { ...read.draft, elsewhere: {} } } : read))
    const isKept = isOver ? !record.shown?.elsewhere : textAfterReading(record, read) === 'both'
    if (record.shown && isKept) await keepApart(record.shown)
  }

  function isFromElsewhere({ id, onDisk: known, shown: held, tried }: DraftRecord, text: string) {
    if (known && held) return held.isFromElsewhere || (known.text !== text && tried !== text)
    return tried !== text && notes && !notes.isOwn(id, text)
  }

  const isFoundSent = async (record: DraftRecord, { dir, form, isLone }: Found) =>
    !isLone && record.sent.length > 0 && isSent(record, draftOf({ dir, form, items: await itemsOf(dir, form) }, draftPlace))

  /** The name of the other computer in whose box a reply is. */
  async function computerOf({ box }: DraftFile): Promise<string | undefined> {
    const device = DeviceIdSchema.safeParse(box).data
    return device && options.device && device !== options.device ? disk.do('computerName', { device, devicesDir }) : undefined
  }

  async function itemsOf(dir: string, { context, id }: DraftFile): Promise<DraftPath[]> {
    const there = await disk.do('items', dir, { context, id }, rootDir)
    return [...there, ...pasted.waitingIn(dir).filter((item) => !there.some((each) => each.path === item.path))]
  }

  async function writeId(file: string, { others: _inFile, ...form }: DraftFile) {
    try {
      await disk.do('write', file, form)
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
    const begun = changes
    const lone = (await loneFolders()).filter(({ dir }) => !leaving.has(dir))
    const found = await reader.all()
    for (const each of await lateAmong(lone)) found.set(each.form.id, [each])
    const read = new Set(Array.from(found.values()).flatMap((files) => files.map(({ file }) => file)))
    // A batch has changed the draft since this was read. The next reading will see the new files.
    const isOutdated = (id: string) => recordOf(id).touchedIn > begun
    /** Returns those that were sent. */
    async function takeInAll(id: string, all: readonly Found[]): Promise<Found[]> {
      const sent: Found[] = []
      for (const each of all) if (await isFoundSent(recordOf(id), each)) sent.push(each)
      const files = all.filter((each) => !sent.includes(each))
      if (!files.length || isOutdated(id)) return sent
      put({ ...recordOf(id), files: files.map(({ file }) => file), missingSince: undefined })
      if (isSettled(id, files) || (await isKnownElsewhere(id, read))) return sent
      await takeIn(pick(id, files))
      reader.settle(files)
      return sent
    }
    // One by one, so that what the person writes meanwhile needn't wait for all.
    for (const [id, all] of found) for (const each of await exclusively(() => takeInAll(id, all))) await takeAwaySent(each)
    await exclusively(async () => {
      for (const record of (await isDiskThere()) ? records.all() : []) {
        const { id, isUnwritten, onDisk } = record
        if (!onDisk || found.has(id) || isOutdated(id) || isUnwritten) continue
        const isHere = isInBoxHere(record)
        // Another draft may have taken the place of a reply's file.
        if ((await isThere(onDisk.file)) && !onDisk.isLone && !(isHere && read.has(onDisk.file))) continue
        put(isHere ? afterMissing(record) : withoutDraft(record))
      }
      for (const { id, isUnwritten } of records.all()) if (isUnwritten && !isOutdated(id)) await writeAgain(id).catch(() => {})
      if (!records.areAllHere()) await bringBackReplies()
      records.noteAllHere()
      tellNews()
    })
    await noteOwn()
  }

  /** Whether the draft is a reply that was last written in this computer's box. */
  const isInBoxHere = (record: DraftRecord) =>
    options.device !== undefined &&
    record.shown?.chatId !== undefined &&
    !record.claimed &&
    !record.shown.elsewhere &&
    isWrittenHere(record)

  /**
   * Another computer has sent the reply, or emptied an older version's box that showed it, too. The chat tells which, once a message has had
   * time to arrive.
   */
  function afterMissing(record: DraftRecord): DraftRecord {
    const { missingSince = Date.now(), shown: draft } = record
    if (draft && Date.now() - missingSince >= lateAfterMs)
      return { ...record, missingSince: undefined, onDisk: undefined, shown: { ...draft, mayBeSent: true } }
    lookLater()
    return { ...record, missingSince }
  }

  /** Replies whose files went while the app was closed are treated as if it had been open. */
  async function bringBackReplies() {
    for (const [id, former] of (await isDiskThere()) ? (notes?.replies() ?? []) : []) {
      const [record, form] = [recordOf(id), parseDraftFile(former.text, new Date())]
      if (form?.id !== id || record.shown || record.sent.length || record.touchedIn) continue
      const onDisk = onDiskFrom(former, rootDir)
      put(afterMissing({ ...record, onDisk, shown: draftOf({ dir: onDisk.dir, form, items: [] }, draftPlace) }))
    }
  }

  /** Returns the drafts of folders whose draft files haven't arrived in time. */
  async function lateAmong(lone: readonly LoneFolder[]): Promise<Found[]> {
    const late: Found[] = []
    let isEarly = false
    for (const folder of lone) {
      if (await isThere(path.join(folder.dir, DRAFT_FILE_NAME))) continue
      const found = await draftOfLoneFolder(folder, { disk, lateAfterMs, loneAfterMs, notes, rootDir })
      if (found) late.push(found)
      else isEarly = true
    }
    // Time alone changes the others.
    if (isEarly) lookLater()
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
    if (!(await isDiskThere())) return
    const own = records
      .all()
      .flatMap(({ id, onDisk, shown: draft }): [string, string][] => (onDisk && draft && !draft.isFromElsewhere ? [[id, onDisk.text]] : []))
    const replies = records
      .all()
      .flatMap((record): [string, FormerVersion][] =>
        record.onDisk && record.shown?.words.trim() && isInBoxHere(record) ? [[record.id, formerVersion(record.onDisk, rootDir)]] : [],
      )
    await notes
      ?.keepOwn(new Map(own), new Map(replies))
      .catch((error: unknown) => logger.error('Could not note which drafts began here', error))
  }

  /** Whether a draft's files are unchanged since they were last read, as they mostly are. */
  const isSettled = (id: string, files: readonly Found[]) =>
    reader.isSettled(files) && files.some(({ file }) => file === recordOf(id).onDisk?.file)

  /** Whether the known file exists although it wasn't read. It was then written or restored after the folder was listed. */
  async function isKnownElsewhere(id: string, read: ReadonlySet<string>) {
    const { onDisk: known } = recordOf(id)
    return known !== undefined && !read.has(known.file) && (await isThere(known.file))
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
      } catch (error) {
        if (!disk.isSilent()) throw error
        lookLater()
      } finally {
        reading = undefined
      }
    })()
    return reading
  }

  /** Reads a draft's file again, so that a batch changes the current version. */
  async function refresh(id: string) {
    const { onDisk: known, sent, shown: held, tried } = recordOf(id)
    if ((sent.length > 0 && !held) || (!known && records.areAllHere() && tried === undefined)) return
    const found = known && (await reader.now(known))
    if (found?.form.id === id) return takeIn(found)
    // The draft's folder was renamed, or the first reading hasn't reached it yet.
    const files = await reader.filesOf(id)
    if (files.length) await takeIn(pick(id, files))
    // Another draft has taken the file's place, and must not be overwritten.
    else if (found) put({ ...recordOf(id), onDisk: undefined })
    // The file was deleted while the person was writing, so what they write next is saved there again.
    else if (known && (await isDiskThere()) && !(await isThere(known.file))) put({ ...recordOf(id), onDisk: { ...known, text: '' } })
  }

  // Writing

  async function apply(given: GivenBatch): Promise<void> {
    const waiting = await exclusively(async () => {
      const batch = typeof given === 'function' ? given(shown()) : given
      return batch ? applyNow(batch) : []
    })
    if (!waiting.length) return
    await disk.whenAnswered(CLAIMS_WITHIN_MS)
    await exclusively(async () => {
      const failures: unknown[] = []
      for (const { id } of waiting) {
        const claim = writeOrThrow(id).then(() => requirePasted(recordOf(id)))
        await claim.catch((error: unknown) => failures.push(error))
      }
      if (!failures.length) return tellNews()
      waiting.forEach(releaseUnwritten)
      tell()
      throw failures[0]
    })
  }

  /** Returns the claims that the disk hasn't answered yet. */
  async function applyNow(batch: DraftBatch): Promise<DraftClaim[]> {
    const ids = new Set(batch.ops.map(idOf))
    const seen = new Map(Array.from(ids, (id) => [id, recordOf(id).shown]))
    // What can't be read now is compared once the disk takes what is written.
    for (const id of ids) await refresh(id).catch(() => {})
    const ops: DraftOp[] = []
    for (const op of batch.ops) ops.push(...(await withoutLoss(op, seen)))
    const before = shown()
    const after = applyDraftOps(before, ops)
    const failures: { error: unknown; id?: string }[] = []
    const attempt = (work: Promise<unknown>, id?: string) => work.catch((error: unknown) => failures.push({ error, id }))
    const changed = Array.from(ids, (id) => [before, after].map((drafts) => drafts.find((draft) => draft.id === id))).filter(
      ([held, now]) => held !== now,
    )
    for (const [held, now] of changed) put({ ...recordOf((now ?? held)?.id ?? ''), shown: now, touchedIn: ++changes })
    for (const op of ops) put(afterOp(recordOf(idOf(op)), op))
    for (const [held, now] of changed) {
      if (now) await attempt(writeOrThrow(now.id), now.id)
      else if (held) await attempt(forget(held))
    }
    const claims = ops.filter((op) => op.type === 'claim')
    for (const { id } of claims) await attempt(requirePasted(recordOf(id)))
    await refused.settle()
    records.noteBatch(batch)
    // A message may only be sent from a draft that this disk has.
    const unsafe = failures.filter(({ id }) => id === undefined || !refused.isInRefuge(id) || claims.some((claim) => claim.id === id))
    const isWaiting = disk.isHeldUp() && claims.length > 0
    // Nobody may rely on a claim that couldn't be written.
    if (unsafe.length && !isWaiting) claims.forEach(releaseUnwritten)
    tell()
    if (isWaiting) return claims
    // Tell the sender. The words stay in every window and are written with the next change.
    if (unsafe.length) throw unsafe[0].error
    return []
  }

  function releaseUnwritten({ id }: DraftClaim) {
    const record = recordOf(id)
    if (!record.shown || !(record.isUnwritten || isPastedWaiting(record))) return
    const release: DraftOp = { type: 'release', id }
    put({ ...afterOp(record, release), shown: applyDraftOps([record.shown], [release])[0] })
  }

  const isPastedWaiting = ({ onDisk }: DraftRecord) => onDisk !== undefined && pasted.waitingIn(onDisk.dir).length > 0
  /** A message can't take along what isn't on the disk. */
  async function requirePasted(record: DraftRecord) {
    if (isPastedWaiting(record) && !(await pasted.flush()) && isPastedWaiting(record))
      throw new Error(`ENOSPC: what was pasted into draft ${record.id} is still waiting for room`)
  }

  /** Changes an op so that it loses no words which arrived from another computer and which its sender didn't know. */
  async function withoutLoss(op: DraftOp, known: Map<string, Draft | undefined>): Promise<DraftOp[]> {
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
    await keepApart(now)
    // The batch's next ops can't take these words away any more.
    known.set(record.id, now)
    return [op]
  }

  /** Another computer has just taken the reply into its box. What was written here at that moment becomes a draft of its own. */
  async function keepWritten(op: DraftOp, { now, seen }: { now: Draft; seen: Draft }): Promise<DraftOp[]> {
    if (op.type === 'remove') return []
    if (op.type !== 'update' || op.set.words === undefined || haveSameWords(op.set.words, now.words)) return [op]
    await keepApart({ ...seen, words: op.set.words, updatedAt: op.at ?? seen.updatedAt })
    return []
  }

  /** Keeps a version of a draft that another one replaces as a draft of its own. */
  async function keepApart(draft: Draft) {
    const id = ulid()
    put({ ...newRecord(id), shown: apart(draft, id), touchedIn: ++changes })
    await write(id)
  }

  /** Writes a draft and returns what is now on the disk. An empty draft is not written unless `forced`. */
  async function writeOrThrow(id: string, { forced = false } = {}): Promise<OnDisk | undefined> {
    const { isUnwritten, onDisk, shown: draft } = recordOf(id)
    if (!draft) return undefined
    try {
      const written = await (onDisk ? save(draft, onDisk) : make(draft, forced))
      put({ ...recordOf(id), isUnwritten: false })
      return written
    } catch (error) {
      // A disk that is only slow isn't worth telling. One that stays silent is noticed in any case.
      if (!disk.isSilent()) noteRefusal(dataDir, error)
      // Retry for as long as the disk refuses, but log it only once.
      if (!isUnwritten) logger.error(`Could not write draft ${id}`, error)
      put({ ...recordOf(id), isUnwritten: true })
      refused.retryLater()
      throw new Error(`Could not write draft ${id}: ${error instanceof Error ? error.message : ''}`, { cause: error })
    }
  }

  /**
   * Writes what the disk refused before. Meanwhile, the draft may have been changed or sent on another computer. Then only words that were
   * written here since are still to come.
   */
  async function writeAgain(id: string): Promise<void> {
    if (disk.isSilent()) return refused.retryLater()
    const record = recordOf(id)
    const { onDisk: known, shown: draft } = record
    if (draft && known?.text && (await isDiskThere()) && !(await isThere(known.file)) && !(await reader.filesOf(id)).length) {
      if (!hasNewWords(draft, known)) return put(withoutDraft(record))
      put({ ...record, onDisk: undefined, shown: { ...draft, ...(draft.chatId && { mayBeSent: true }) } })
    }
    await refresh(id)
    await write(id)
  }

  const write = (id: string) => writeOrThrow(id).catch(() => undefined)

  async function make(draft: Draft, forced: boolean): Promise<OnDisk | undefined> {
    const { folder: _none, ...rest } = draft
    const form = draftFileOf(rest, draftPlace)
    if (!forced && !draft.holdsMore && isEmptyDraft(form)) return undefined
    put({ ...recordOf(draft.id), tried: textOf(form) })
    // Late files of a message that was sent from there would go along with this one.
    const { folder, file } = await disk.do('makeFolder', { draft: form, reserved: notes?.sentFolders(), root: rootDir, timeZone })
    const made: OnDisk = { dir: folder, file, folder: folderKeyOf([]), text: textOf(form) }
    const placed = { ...draft, folder }
    put({ ...recordOf(draft.id), onDisk: made, shown: placed, touchedIn: ++changes })
    return save(placed, made)
  }

  async function save(draft: Draft, known: OnDisk): Promise<OnDisk> {
    const form = await formIn(known.dir, draft)
    const text = textOf(form)
    if (text !== known.text) {
      put({ ...recordOf(draft.id), tried: text })
      await disk.do('write', known.file, form)
      put({ ...recordOf(draft.id), written: text })
    }
    keepProjectId(form.project)
    const { isLone: _written, ...place } = known
    const onDisk = { ...place, text }
    put({ ...recordOf(draft.id), onDisk, tried: undefined })
    return onDisk
  }

  const formIn = async (dir: string, draft: Draft) =>
    draftFileOf({ ...draft, folder: dir }, draftPlace, (await disk.do('ownsFolder', dir, draft.id)) ? dir : undefined)

  // Removing

  const asFound = async (draft: Draft, { dir, file }: OnDisk) => ({ dir, file, form: await formIn(dir, draft) })

  /** Finds further files with the same text. The next reading shows those with other words. */
  async function copiesOf(record: DraftRecord, { words }: Draft): Promise<Found[]> {
    const copies: Found[] = []
    for (const file of record.files.filter((each) => each !== record.onDisk?.file)) {
      const found = await reader.now({ dir: path.dirname(file), file })
      if (found?.form.id === record.id && (haveSameWords(found.form.words, words) || (await isFoundSent(record, found)))) copies.push(found)
    }
    return copies
  }

  async function forget(draft: Draft) {
    const { id } = draft
    const record = recordOf(id)
    const { onDisk: known } = record
    for (const file of record.pasted.values()) pasted.drop(file)
    if (known && draft.sendOn !== undefined && draft.sendingTo)
      notes
        ?.keepSent(path.basename(known.dir), draft.sendingTo)
        .catch((error: unknown) => logger.error('Could not note a sent draft', error))
    put(withoutDraft(record))
    // If the app ends now, the next run must not miss it.
    void noteOwn()
    try {
      for (const each of [...(await copiesOf(record, draft)), ...(known ? [await asFound(draft, known)] : [])]) await throwAway(each)
    } catch (error) {
      logger.error(`Could not take away draft ${id}`, error)
      throw new Error(`Could not take away draft ${id}`, { cause: error })
    }
  }

  /** Deletes the draft's file. Nobody has to wait until its attachments are in the trash: `cleared` never rejects. */
  async function throwAway({ dir, file, form }: Omit<Found, 'hasNewId'>): Promise<{ cleared: Promise<void> }> {
    const deleted = Promise.withResolvers<readonly string[]>()
    const clear = async () =>
      clearDraftFolder({
        dir,
        items: await deleted.promise,
        moveToTrash,
        onLeft: (_place, error) => logger.error(`Could not take away draft ${form.id}`, error),
      })
    const cleared = untilGone(dir, clear()).catch(() => {}) // Thrown below.
    try {
      const { context, id, send } = form
      deleted.resolve(await disk.do('deleteFile', { dir, draft: { context, id, send }, file, root: rootDir }))
    } catch (error) {
      deleted.reject(error)
      throw error
    }
    return { cleared }
  }

  async function untilGone(dir: string, going: Promise<void>) {
    leaving.add(dir)
    try {
      await going
    } finally {
      leaving.delete(dir)
      // What couldn't be taken away is still there.
      if (await isThere(dir).catch(() => true)) lookLater()
    }
  }

  /** A sync service brought back a sent draft. Reads it again, because it may have changed since. */
  async function takeAwaySent(found: Found) {
    const now = await reader.now(found)
    if (now?.form.id !== found.form.id || !(await isFoundSent(recordOf(found.form.id), now))) return
    try {
      await (
        await throwAway(now)
      ).cleared
    } catch (error) {
      logger.error(`Could not take away sent draft ${found.form.id}`, error)
    }
  }

  /** Moves a whole draft to the trash, or deletes it. If somebody writes in it meanwhile, it stays. */
  async function discard(id: string, forGood = false): Promise<void> {
    const putAway = forGood ? (place: string) => rm(place, { force: true, recursive: true }) : moveToTrash
    const { before, found } = await exclusively(async () => {
      await refresh(id)
      // Only what is on the disk gets into the trash.
      const known = await writeOrThrow(id)
      const record = recordOf(id)
      const { shown: draft } = record
      return { before: record, found: draft && known ? [await asFound(draft, known), ...(await copiesOf(record, draft))] : [] }
    })
    if (!before.shown) return
    for (const { dir, file, form } of found) {
      // A copy in the same folder has already gone along.
      if (!(await isThere(file))) continue
      const { context, send } = form
      const places = await disk.do('placesOf', { dir, draft: { context, id, send }, file, root: rootDir })
      await untilGone(dir, moveAll(places, putAway))
    }
    await exclusively(async () => {
      const record = recordOf(id)
      if (record.touchedIn === before.touchedIn) {
        for (const file of record.pasted.values()) pasted.drop(file)
        put(withoutDraft(record))
      } else if (record.onDisk) {
        put({ ...record, onDisk: { ...record.onDisk, text: '' } })
        await write(id)
      }
      tellNews()
    })
  }

  /** Writes pasted data into the draft's folder, or a piece of it. */
  async function stage(request: unknown): Promise<StagedItem> {
    const { draftId, itemId, name, ...data } = StageRequestSchema.parse(request)
    const wanted = pastedName(name)
    if (wanted === undefined) throw new Error('What was pasted has no name to keep it by')
    const file = await exclusively(async () => {
      await refresh(draftId)
      if (!recordOf(draftId).shown) throw new Error(`No draft ${draftId} to paste into`)
      const { dir } = await placeFor(draftId)
      const record = recordOf(draftId)
      const before = record.pasted.get(itemId)
      const taken = [...arriving, ...pasted.waitingIn(dir).map((item) => item.path)]
      const place =
        before !== undefined && path.dirname(before) === dir ? before : path.join(dir, await disk.do('freeNameIn', dir, wanted, taken))
      put({ ...record, pasted: new Map([...record.pasted, [itemId, place]]) })
      arriving.add(place)
      return place
    })
    try {
      const size =
        'copyOf' in data ? await pasted.copy(file, data.copyOf) : await pasted.write(file, Buffer.from(data.content, 'base64'), data.from)
      if (pasted.waitingIn(path.dirname(file)).some((item) => item.path === file)) {
        // The folder doesn't have it, but the draft does.
        await exclusively(() => refresh(draftId))
        tellNews()
        refused.retryLater()
      }
      return { path: file, size }
    } finally {
      arriving.delete(file)
    }
  }

  async function placeFor(id: string): Promise<OnDisk> {
    const { onDisk: known } = recordOf(id)
    if (known && (await isThere(known.dir))) return known
    try {
      const made = await writeOrThrow(id, { forced: true })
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
    if (pasted.drop(target)) return exclusively(() => refresh(draftId))
    const { onDisk: known } = recordOf(draftId)
    const item = known && (await disk.do('itemAt', known.dir, target))
    if (!item || (await disk.do('pastedIntoOthers', path.dirname(item), draftId, rootDir)).has(item)) return
    await moveToTrash(item)
  }

  /** Takes in a version that was written in another place. `former` is what was here then. */
  const bring = (draft: Draft, former: FormerVersion | undefined): Promise<void> =>
    exclusively(async () => {
      const { id } = draft
      const onDisk = former && onDiskFrom(former, rootDir)
      put({ ...recordOf(id), isUnwritten: true, onDisk, shown: draft, touchedIn: ++changes })
      try {
        const files = await reader.filesOf(id)
        if (files.length) await takeIn(pick(id, files))
      } catch {
        // The disk gives no answer. What it has is compared once it does.
      }
      const record = recordOf(id)
      const { attached = [], inFolder = [] } = record.shown ?? {}
      const others = attached.filter((item) => !inFolder.some(({ path }) => path === item.path))
      // As when the folder is first read, all that lies there belongs to the draft.
      if (record.shown && inFolder.length) put({ ...record, shown: { ...record.shown, attached: [...inFolder, ...others] } })
      await writeAgain(id).catch(refused.retryLater)
      tellNews()
    })

  /** What the disk has of a draft, and whether it still refuses the version on show. */
  function writtenOf(id: string): { isBehind: boolean; version: FormerVersion | undefined } {
    const { isUnwritten, onDisk } = recordOf(id)
    return { isBehind: isUnwritten, version: onDisk && formerVersion(onDisk, rootDir) }
  }

  const { hasUnsaved, isAllSafe } = refused
  return { load: reconcile, reconcile, snapshot, apply, bring, stage, trash, hasUnsaved, isAllSafe, writtenOf }
}

type DraftClaim = Extract<DraftOp, { type: 'claim' }>

const idOf = (op: DraftOp) => (op.type === 'create' ? op.draft.id : op.id)
/** Ignores what other programs store in the file. */
const textOf = ({ others: _others, ...form }: DraftFile) => renderDraftFile(form)
const folderKeyOf = (items: DraftPath[]) => JSON.stringify(items)

async function moveAll(places: readonly string[], move: (place: string) => Promise<void>) {
  for (const place of places) await move(place)
}
