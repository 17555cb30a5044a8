import path from 'node:path'
import { DRAFT_FILE_NAME, parseDraftFile } from '../../../draft-files/draft-file.ts'
import { draftOf } from '../draft-forms.ts'
import type { Found } from '../draft-reader.ts'
import { onDiskFrom, withoutDraft, type DraftRecord } from '../draft-record.ts'
import { draftOfLoneFolder, followLoneFolders, type LoneFolder } from '../lone-folders.ts'
import { isInBoxHere, noteOwnDrafts } from './own-drafts.ts'
import type { DraftIntake } from './read-draft.ts'
import type { DraftRemoval } from './remove-drafts.ts'
import type { Exclusively, DraftServices } from './services.ts'

type Parts = Pick<DraftIntake, 'isFoundSent' | 'pick' | 'takeIn'> &
  Pick<DraftRemoval, 'isLeaving' | 'takeAwaySent'> & { exclusively: Exclusively; writeAgain: (id: string) => Promise<void> }

/** Reads the whole drafts folder, in which file managers, sync services and other devices change, add and remove drafts. */
export function followDraftsFolder(services: DraftServices, parts: Parts) {
  const { changes, disk, draftPlace, isDiskThere, isThere, lateAfterMs, logger, loneAfterMs, notes, reader, records } = services
  const { retryAfterMs, rootDir } = services
  const { exclusively, isFoundSent, isLeaving, pick, takeAwaySent, takeIn, writeAgain } = parts
  const { put, recordOf, tellNews } = records
  const loneFolders = followLoneFolders(rootDir, disk)
  let reading: Promise<void> | undefined
  let isReadingAgain = false
  let nextLook: NodeJS.Timeout | undefined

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

  async function readFolder() {
    const begun = changes.last()
    const lone = (await loneFolders()).filter(({ dir }) => !isLeaving(dir))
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
        const isHere = isInBoxHere(services, record)
        // Another draft may have taken the place of a reply's file.
        if ((await isThere(onDisk.file)) && !onDisk.isLone && !(isHere && read.has(onDisk.file))) continue
        put(isHere ? afterMissing(record) : withoutDraft(record))
      }
      for (const { id, isUnwritten } of records.all()) if (isUnwritten && !isOutdated(id)) await writeAgain(id).catch(() => {})
      if (!records.areAllHere()) await bringBackReplies()
      records.noteAllHere()
      tellNews()
    })
    await noteOwnDrafts(services)
  }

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

  /** Whether a draft's files are unchanged since they were last read, as they mostly are. */
  const isSettled = (id: string, files: readonly Found[]) =>
    reader.isSettled(files) && files.some(({ file }) => file === recordOf(id).onDisk?.file)

  /** Whether the known file exists although it wasn't read. It was then written or restored after the folder was listed. */
  async function isKnownElsewhere(id: string, read: ReadonlySet<string>) {
    const { onDisk: known } = recordOf(id)
    return known !== undefined && !read.has(known.file) && (await isThere(known.file))
  }

  return { lookLater, reconcile }
}
