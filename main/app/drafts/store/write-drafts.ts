import { noteRefusal } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { ulid } from 'ulid'
import type { Draft } from '../../../../src/shared/drafts.ts'
import { draftFileOf, folderKeyOf, isEmptyDraft, textOf } from '../draft-forms.ts'
import { apart, newRecord, type OnDisk } from '../draft-record.ts'
import type { DraftServices } from './services.ts'

export type DraftWriter = ReturnType<typeof createDraftWriter>

/** Writes drafts as windows show them. `retryLater` is called when the disk refuses one. */
export function createDraftWriter(services: DraftServices, retryLater: () => void) {
  const { changes, dataDir, disk, draftPlace, keepProjectId, logger, notes, records, rootDir, timeZone } = services
  const { put, recordOf } = records

  /** Keeps a version of a draft that another one replaces as a draft of its own. */
  async function keepApart(draft: Draft) {
    const id = ulid()
    put({ ...newRecord(id), shown: apart(draft, id), touchedIn: changes.next() })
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
      retryLater()
      throw new Error(`Could not write draft ${id}: ${error instanceof Error ? error.message : ''}`, { cause: error })
    }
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
    put({ ...recordOf(draft.id), onDisk: made, shown: placed, touchedIn: changes.next() })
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

  return { formIn, keepApart, write, writeOrThrow }
}
