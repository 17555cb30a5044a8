import { constants, rmSync, statSync } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { readWhole, readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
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
import { parseDraftFile, renderDraftFile, writeDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import {
  draftFilesIn,
  draftFolderItemAt,
  draftFolderItems,
  makeDraftFolder,
  pastedIntoOthers,
  type FoundDraftFile,
} from '../../draft-files/draft-folders.ts'
import { throwDraftAway } from '../../draft-files/throw-away.ts'
import { draftFileOf, draftOf, isEmptyDraft, withFolderOf } from './draft-forms.ts'
import { freeNameIn, pastedName } from './free-name.ts'

type DraftStoreOptions = {
  /** The workspace's folder. */
  rootDir: string
  /** Used to name a new draft's folder by its date. */
  timeZone: string
  moveToTrash: (path: string) => Promise<void>
  onChange: (snapshot: DraftsSnapshot) => void
  logger: Pick<Logger, 'error'>
  /** After this time, a draft that couldn't be written is tried again, even without another change. */
  retryAfterMs?: number
  /** Called with the project of every draft that is written. */
  keepProjectId?: (projectId: string | undefined) => void
}

export type DraftStore = ReturnType<typeof createDraftStore>

/** What is on the disk for a draft, as last written or read. The texts show whether either side has changed since. */
type OnDisk = { dir: string; file: string; folder: string; text: string }
type Found = FoundDraftFile & { form: DraftFile; namesNoId: boolean }
/**
 * A draft file that was read, with a stamp of the file and its folder. The stamp is missing if they may change again within the clock's
 * resolution.
 */
type Looked = Found & { stamp?: string }
const QUIET_AFTER_MS = 2000
const RETRY_AFTER_MS = 5000

/**
 * The drafts of a workspace. When `apply` returns, a window's batch has been written to the files. File managers, sync services and other
 * devices change the same files, and `reconcile` reads their changes.
 */
export function createDraftStore(options: DraftStoreOptions) {
  const { rootDir, timeZone, moveToTrash, onChange, logger, retryAfterMs = RETRY_AFTER_MS, keepProjectId = () => {} } = options
  let drafts: Draft[] = []
  let acks: Acks = {}
  let areAllHere = false
  const onDisk = new Map<string, OnDisk>()
  /** Drafts that are claimed for a chat but neither sent nor released yet. */
  const sending = new Set<string>()
  /** Drafts that were sent in this run. A sync service may bring back their files. */
  const sent = new Set<string>()
  const staged = new Map<string, string>()
  const seen = new Map<string, string[]>()
  const unwritten = new Set<string>()
  /** The number of the change in which a batch last touched each draft. Anything that was read before that is outdated. */
  const touched = new Map<string, number>()
  let changes = 0
  /** New ids for files without one. An id must stay the same until it is written to its file. */
  const newIds = new Map<string, string>()
  const settled = new Map<string, Looked>()
  let retry: NodeJS.Timeout | undefined
  let reading: Promise<void> | undefined
  let isReadingAgain = false

  const snapshot = (): DraftsSnapshot => ({ acks: { ...acks }, areAllHere, drafts })
  const draftWith = (id: string) => drafts.find((draft) => draft.id === id)
  const replace = (next: Draft) => {
    drafts = drafts.map((draft) => (draft.id === next.id ? next : draft))
  }
  const touch = (id: string) => touched.set(id, ++changes)
  /** If the disk was unplugged, drafts are kept, because their files will come back with it. */
  const isDiskThere = () => isThere(workspaceLayout(rootDir).dataDir)

  // Reading

  function parse(found: FoundDraftFile, text: string, mtime: Date): Found | undefined {
    const named = parseDraftFile(text, mtime)
    if (named) return { ...found, form: named, namesNoId: false }
    const id = newIds.get(found.file) ?? ulid()
    const form = parseDraftFile(text, mtime, id)
    if (!form) return undefined
    newIds.set(found.file, id)
    return { ...found, form, namesNoId: true }
  }

  async function look(): Promise<Map<string, Looked[]>> {
    const read = draftFilesIn(rootDir).map(async (found): Promise<Looked | undefined> => {
      try {
        const stats = await Promise.all([found.file, found.dir].map((each) => stat(each)))
        const stamp = stats.map(({ ino, mtimeMs, size }) => `${ino} ${mtimeMs} ${size}`).join()
        const before = settled.get(found.file)
        if (before?.stamp === stamp) return before
        const isQuiet = stats.every(({ mtimeMs }) => Date.now() - mtimeMs > QUIET_AFTER_MS)
        const parsed = parse(found, (await readWhole(found.file)).toString(), stats[0].mtime)
        return parsed && { ...parsed, ...(isQuiet && { stamp }) }
      } catch {
        // The file is gone, or another program has locked it. The next reading may get it.
        return undefined
      }
    })
    return Map.groupBy(
      (await Promise.all(read)).filter((found) => found !== undefined),
      ({ form }) => form.id,
    )
  }

  function lookNow({ file, dir }: FoundDraftFile): Found | undefined {
    try {
      return parse({ dir, file }, readWholeNow(file).toString(), statSync(file).mtime)
    } catch {
      return undefined
    }
  }

  /** If several files hold the same draft, for example copies by a sync service, picks the latest. In doubt, picks the known one. */
  function pick(id: string, files: Found[]): Found {
    const known = onDisk.get(id)?.file
    return files.reduce((best, next) => {
      const later = next.form.updated.getTime() - best.form.updated.getTime()
      return later > 0 || (later === 0 && next.file === known) ? next : best
    })
  }

  /** Returns whether anything changed. */
  function takeIn(found: Found): boolean {
    const { dir, file, form, namesNoId } = found
    const { id } = form
    // Write the id first, so that the folder is known to belong to this draft.
    if (namesNoId) writeId(file, form)
    const items = draftFolderItems(dir, form, rootDir)
    const next: OnDisk = { dir, file, folder: folderKeyOf(items), text: textOf(form) }
    const known = onDisk.get(id)
    if (isDeepStrictEqual(known, next)) return false
    onDisk.set(id, next)
    const held = draftWith(id)
    const read = draftOf({ dir, form, items }, rootDir)
    if (!held) {
      drafts = [...drafts, read]
      return true
    }
    const isSameText = known?.file === file && known.text === next.text
    const taken = isSameText ? withFolderOf(held, read) : read
    replace(sending.has(id) && held.sendingTo ? { ...taken, sendingTo: held.sendingTo } : taken)
    return true
  }

  function writeId(file: string, form: DraftFile) {
    try {
      writeDraftFile(file, form)
      newIds.delete(file)
    } catch (error) {
      logger.error(`Could not write draft ${form.id}`, error)
    }
  }

  async function readFolder() {
    const begun = changes
    const found = await look()
    const before = drafts
    const isOld = (id: string) => (touched.get(id) ?? 0) > begun
    for (const [id, files] of found) {
      // A batch has written or removed the draft since this was read. The next reading will see the new files.
      if (isOld(id) && !sent.has(id)) continue
      seen.set(
        id,
        files.map(({ file }) => file),
      )
      if (sent.has(id)) await Promise.all(files.map(takeAwaySent))
      else if (!isSettled(id, files) && !isKnownElsewhere(id, files)) {
        takeIn(pick(id, files))
        for (const each of files) if (each.stamp) settled.set(each.file, each)
      }
    }
    for (const [id, { file }] of isDiskThere() ? Array.from(onDisk) : []) {
      // Keep drafts that couldn't be written, because their words exist nowhere else.
      if (found.has(id) || isOld(id) || unwritten.has(id) || isThere(file)) continue
      onDisk.delete(id)
      sending.delete(id)
      seen.delete(id)
      drafts = drafts.filter((draft) => draft.id !== id)
    }
    const failed = Array.from(unwritten).filter((id) => !isOld(id))
    for (const id of failed) write(id)
    if (drafts !== before || !areAllHere) {
      areAllHere = true
      onChange(snapshot())
    }
  }

  /** Whether a draft's files are unchanged since they were last read, as they mostly are. */
  function isSettled(id: string, files: Looked[]) {
    return files.every((each) => settled.get(each.file) === each) && files.some(({ file }) => file === onDisk.get(id)?.file)
  }

  /** Whether the known file exists although it wasn't found. It was then written or restored after the folder was listed. */
  function isKnownElsewhere(id: string, files: Found[]) {
    const known = onDisk.get(id)
    return known !== undefined && files.every(({ file }) => file !== known.file) && isThere(known.file)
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
    const known = onDisk.get(id)
    if (sent.has(id) || (!known && areAllHere)) return
    const found = known && lookNow(known)
    if (found?.form.id === id) return void takeIn(found)
    // The draft's folder was renamed, or the first reading hasn't reached it yet.
    const elsewhere = draftFilesIn(rootDir).flatMap((each) => lookNow(each) ?? [])
    const files = elsewhere.filter(({ form }) => form.id === id)
    if (files.length) takeIn(pick(id, files))
    // The file was deleted while the person was writing, so what they write next is saved there again.
    else if (known && isDiskThere() && !isThere(known.file)) onDisk.set(id, { ...known, text: '' })
  }

  // Writing

  function apply(batch: DraftBatch): void {
    const ids = new Set(batch.ops.map(idOf))
    ids.forEach(refresh)
    const before = drafts
    drafts = applyDraftOps(drafts, batch.ops)
    batch.ops.forEach(follow)
    const failures: unknown[] = []
    const attempt = (work: () => void) => {
      try {
        work()
      } catch (error) {
        failures.push(error)
      }
    }
    for (const id of ids) {
      const [held, now] = [before.find((draft) => draft.id === id), draftWith(id)]
      if (held === now) continue
      touch(id)
      if (now) attempt(() => writeOrThrow(id))
      else if (held) attempt(() => forget(held))
    }
    // Release drafts whose claim couldn't be written, because nobody may rely on it.
    if (failures.length)
      for (const op of batch.ops) {
        if (op.type !== 'claim' || !unwritten.has(op.id)) continue
        sending.delete(op.id)
        drafts = applyDraftOps(drafts, [{ type: 'release', id: op.id }])
      }
    acks = acknowledge(acks, batch)
    onChange(snapshot())
    // Tell the sender. The words stay in every window and are written with the next change.
    if (failures.length) throw failures[0]
  }

  function follow(op: DraftOp) {
    if (op.type === 'claim' && draftWith(op.id)) sending.add(op.id)
    if (op.type === 'sent') sent.add(op.id)
    if (op.type === 'sent' || op.type === 'release' || op.type === 'remove') sending.delete(op.id)
  }

  /** Writes a draft and returns what is now on the disk. An empty draft is not written unless `forced`. */
  function writeOrThrow(id: string, { forced = false } = {}): OnDisk | undefined {
    const draft = draftWith(id)
    if (!draft) return undefined
    try {
      const written = onDisk.has(id) ? save(draft) : make(draft, forced)
      unwritten.delete(id)
      return written
    } catch (error) {
      // Retry for as long as the disk is full, but log it only once.
      if (!unwritten.has(id)) logger.error(`Could not write draft ${id}`, error)
      unwritten.add(id)
      retry ??= setTimeout(retryWriting, retryAfterMs).unref()
      throw new Error(`Could not write draft ${id}: ${error instanceof Error ? error.message : ''}`, { cause: error })
    }
  }
  function retryWriting() {
    retry = undefined
    hasUnsaved()
  }

  /** Tries again to write what the disk didn't accept. Returns whether anything is still unwritten. */
  function hasUnsaved(): boolean {
    const before = drafts
    for (const id of Array.from(unwritten)) write(id)
    if (drafts !== before) onChange(snapshot())
    return unwritten.size > 0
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
    const form = draftFileOf(rest, rootDir)
    if (!forced && !draft.holdsMore && isEmptyDraft(form)) return undefined
    const { folder, file } = makeDraftFolder({ draft: form, root: rootDir, timeZone })
    const made: OnDisk = { dir: folder, file, folder: folderKeyOf([]), text: textOf(form) }
    onDisk.set(draft.id, made)
    touch(draft.id)
    const placed = { ...draft, folder }
    replace(placed)
    return save(placed)
  }

  function save(draft: Draft): OnDisk | undefined {
    const known = onDisk.get(draft.id)
    if (!known) return undefined
    const form = draftFileOf({ ...draft, folder: known.dir }, rootDir)
    const text = textOf(form)
    if (text !== known.text) writeDraftFile(known.file, form)
    keepProjectId(form.project)
    const saved = { ...known, text }
    onDisk.set(draft.id, saved)
    return saved
  }

  // Removing

  function forget(draft: Draft) {
    const { id } = draft
    const known = onDisk.get(id)
    const files = (seen.get(id) ?? []).filter((file) => file !== known?.file)
    onDisk.delete(id)
    seen.delete(id)
    unwritten.delete(id)
    for (const key of staged.keys()) if (key.startsWith(`${id}/`)) staged.delete(key)
    const copies = files.flatMap((file) => lookNow({ dir: path.dirname(file), file }) ?? []).filter(({ form }) => form.id === id)
    const own = known ? [{ dir: known.dir, file: known.file, form: draftFileOf({ ...draft, folder: known.dir }, rootDir) }] : []
    try {
      for (const each of [...copies, ...own]) void throwAway(each)
    } catch (error) {
      logger.error(`Could not take away draft ${id}`, error)
      throw new Error(`Could not take away draft ${id}`, { cause: error })
    }
  }

  const throwAway = ({ dir, file, form }: Omit<Found, 'namesNoId'>) =>
    throwDraftAway({
      dir,
      draft: form,
      file,
      moveToTrash,
      onLeft: (_place, error) => logger.error(`Could not take away draft ${form.id}`, error),
      root: rootDir,
    })

  async function takeAwaySent(found: Found) {
    try {
      await throwAway(found)
    } catch (error) {
      logger.error(`Could not take away sent draft ${found.form.id}`, error)
    }
  }

  /** Writes a piece of pasted data into the draft's folder. */
  async function stage(request: unknown): Promise<StagedItem> {
    const { draftId, itemId, name, content, from } = StageRequestSchema.parse(request)
    const wanted = pastedName(name)
    if (wanted === undefined) throw new Error('What was pasted has no name to keep it by')
    refresh(draftId)
    if (!draftWith(draftId)) throw new Error(`No draft ${draftId} to paste into`)
    const { dir } = placeFor(draftId)
    const key = `${draftId}/${itemId}`
    const before = staged.get(key)
    const file = before !== undefined && path.dirname(before) === dir ? before : path.join(dir, freeNameIn(dir, wanted))
    staged.set(key, file)
    const bytes = Buffer.from(content, 'base64')
    // Don't follow links, because another program may have put one in the file's place. Only the first piece may create the file, so that a
    // deleted one doesn't come back incomplete.
    const begin = from === undefined ? constants.O_CREAT | constants.O_TRUNC : constants.O_APPEND
    const handle = await open(file, constants.O_WRONLY | begin | (constants.O_NOFOLLOW ?? 0))
    try {
      await handle.writeFile(bytes)
    } catch (error) {
      // Otherwise an incomplete file would be sent with the message. The composer still has all of it.
      rmSync(file, { force: true })
      throw error
    } finally {
      await handle.close()
    }
    return { path: file, size: (from ?? 0) + bytes.length }
  }

  function placeFor(id: string): OnDisk {
    const known = onDisk.get(id)
    if (known && isThere(known.dir)) return known
    try {
      const made = writeOrThrow(id, { forced: true })
      if (made) {
        onChange(snapshot())
        return made
      }
    } catch (error) {
      throw new Error(`Could not make a folder for draft ${id}`, { cause: error })
    }
    throw new Error(`Could not make a folder for draft ${id}`)
  }

  /** Moves an item from a draft's folder to the trash, because the person may have no other copy. The next reading notices the change. */
  async function trash(request: unknown): Promise<void> {
    const { draftId, path: target } = TrashRequestSchema.parse(request)
    const known = onDisk.get(draftId)
    const item = known && draftFolderItemAt(known.dir, target)
    if (!item || pastedIntoOthers(path.dirname(item), draftId, rootDir).has(item)) return
    await moveToTrash(item)
  }

  return { load: reconcile, reconcile, snapshot, apply, stage, trash, hasUnsaved }
}

const idOf = (op: DraftOp) => (op.type === 'create' ? op.draft.id : op.id)
/** Ignores what other programs store in the file. */
const textOf = ({ others: _others, ...form }: DraftFile) => renderDraftFile(form)
const folderKeyOf = (items: DraftPath[]) => JSON.stringify(items)
const isThere = (file: string) => statSync(file, { throwIfNoEntry: false }) !== undefined
