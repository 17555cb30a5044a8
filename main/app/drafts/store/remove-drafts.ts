import { rm } from 'node:fs/promises'
import path from 'node:path'
import { TrashRequestSchema, type Draft } from '../../../../src/shared/drafts.ts'
import { haveSameWords } from '../../../draft-files/sent-words.ts'
import { clearDraftFolder } from '../../../draft-files/throw-away.ts'
import type { Found } from '../draft-reader.ts'
import { withoutDraft, type DraftRecord, type OnDisk } from '../draft-record.ts'
import { noteOwnDrafts } from './own-drafts.ts'
import type { DraftIntake } from './read-draft.ts'
import type { DraftServices, Exclusively } from './services.ts'
import type { DraftWriter } from './write-drafts.ts'

type Parts = Pick<DraftIntake, 'isFoundSent' | 'refresh'> &
  Pick<DraftWriter, 'formIn' | 'write' | 'writeOrThrow'> & {
    exclusively: Exclusively
    /** Has the drafts folder read again in a while. */
    lookLater: () => void
  }

export type DraftRemoval = ReturnType<typeof createDraftRemoval>

/** Takes away the files of drafts that were sent or emptied, and moves what the person discards to the trash. */
export function createDraftRemoval(services: DraftServices, parts: Parts) {
  const { disk, isThere, logger, moveToTrash, notes, pasted, reader, records, rootDir } = services
  const { exclusively, formIn, isFoundSent, lookLater, refresh, write, writeOrThrow } = parts
  const { put, recordOf, tellNews } = records
  /** Folders that are being taken away. Their draft files go first. */
  const leaving = new Set<string>()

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
    void noteOwnDrafts(services)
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

  return { forget, isLeaving: (dir: string) => leaving.has(dir), takeAwaySent, trash }
}

async function moveAll(places: readonly string[], move: (place: string) => Promise<void>) {
  for (const place of places) await move(place)
}
