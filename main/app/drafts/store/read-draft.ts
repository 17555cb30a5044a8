import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { DraftPath } from '../../../../src/shared/drafts.ts'
import type { DraftFile } from '../../../draft-files/draft-file.ts'
import { draftOf, folderKeyOf, textOf } from '../draft-forms.ts'
import type { Found } from '../draft-reader.ts'
import { afterReading, isSent, isWrittenOver, textAfterReading, type DraftRecord } from '../draft-record.ts'
import type { DraftServices } from './services.ts'
import type { DraftWriter } from './write-drafts.ts'

export type DraftIntake = ReturnType<typeof createDraftIntake>

/** Takes in what the files of single drafts say, from whomever it comes. */
export function createDraftIntake(services: DraftServices, { keepApart }: Pick<DraftWriter, 'keepApart'>) {
  const {
    device: thisDevice,
    devicesDir,
    disk,
    draftPlace,
    isDiskThere,
    isThere,
    logger,
    notes,
    pasted,
    reader,
    records,
    rootDir,
  } = services
  const { put, recordOf } = records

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
    const isOver = thisDevice !== undefined && form.box === thisDevice && isWrittenOver(record, read)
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
    return device && thisDevice && device !== thisDevice ? disk.do('computerName', { device, devicesDir }) : undefined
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

  return { isFoundSent, pick, refresh, takeIn }
}
