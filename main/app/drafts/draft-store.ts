import { constants, readFileSync, rmSync, statSync } from 'node:fs'
import { open, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Logger } from '@tesselwick/shared/logger.ts'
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
  /** Names a new draft's folder by its day. */
  timeZone: string
  moveToTrash: (path: string) => Promise<void>
  onChange: (snapshot: DraftsSnapshot) => void
  logger: Pick<Logger, 'error'>
  /** A draft that could not be written is written after this, with or without another change. */
  retryAfterMs?: number
  /** Hears the project of every draft that is written. */
  keepProjectId?: (projectId: string | undefined) => void
}

export type DraftStore = ReturnType<typeof createDraftStore>

/** What lies on disk of a draft, as last written or read: the texts tell whether either side has changed since. */
type OnDisk = { dir: string; file: string; folder: string; text: string }
type Found = FoundDraftFile & { form: DraftFile; namesNoId: boolean }
/** What a reading found, with a stamp of the file and its folder; none while they may change again within the clock's resolution. */
type Looked = Found & { stamp?: string }
const QUIET_AFTER_MS = 2000
const RETRY_AFTER_MS = 5000

/**
 * The drafts of a workspace. Each batch of a window is in the files when `apply` answers; file managers, sync services and other
 * devices change the same files, and `reconcile` takes that in.
 */
export function createDraftStore(options: DraftStoreOptions) {
  const { rootDir, timeZone, moveToTrash, onChange, logger, retryAfterMs = RETRY_AFTER_MS, keepProjectId = () => {} } = options
  let drafts: Draft[] = []
  let acks: Acks = {}
  let areAllHere = false
  const onDisk = new Map<string, OnDisk>()
  /** Claimed for a chat, and neither sent nor released. */
  const sending = new Set<string>()
  /** Sent in this run: a sync service may bring their files back. */
  const sent = new Set<string>()
  const staged = new Map<string, string>()
  const seen = new Map<string, string[]>()
  const unwritten = new Set<string>()
  /** When a batch last touched a draft, counted in changes: what a reading found before that is old. */
  const touched = new Map<string, number>()
  let changes = 0
  /** Files that name no id get one, which must stay the same until it is written. */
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
  /** A disk that was pulled out takes no draft away: its files come back with it. */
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
        const parsed = parse(found, await readFile(found.file, 'utf8'), stats[0].mtime)
        return parsed && { ...parsed, ...(isQuiet && { stamp }) }
      } catch {
        // Gone meanwhile, or held by another program: the next reading may have it.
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
      return parse({ dir, file }, readFileSync(file, 'utf8'), statSync(file).mtime)
    } catch {
      return undefined
    }
  }

  /** Of several files with one draft, such as a sync service's copies, the one written last; the known one when in doubt. */
  function pick(id: string, files: Found[]): Found {
    const known = onDisk.get(id)?.file
    return files.reduce((best, next) => {
      const later = next.form.updated.getTime() - best.form.updated.getTime()
      return later > 0 || (later === 0 && next.file === known) ? next : best
    })
  }

  /** Answers whether anything changed. */
  function takeIn(found: Found): boolean {
    const { dir, file, form, namesNoId } = found
    const { id } = form
    // First, so that the folder is known to be this draft's.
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
      // Read before a batch wrote or removed it. The files that the batch made are read next time.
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
      // Words that could not be written are nowhere else.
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

  /** Nothing of it changed since it was taken in: most drafts, at most readings. */
  function isSettled(id: string, files: Looked[]) {
    return files.every((each) => settled.get(each.file) === each) && files.some(({ file }) => file === onDisk.get(id)?.file)
  }

  /** The known file is there and yet was not found: it was written, or brought back, after the listing. */
  function isKnownElsewhere(id: string, files: Found[]) {
    const known = onDisk.get(id)
    return known !== undefined && files.every(({ file }) => file !== known.file) && isThere(known.file)
  }

  /** Takes in what changed in the drafts folder. A call during a reading has another one follow. */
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

  /** Brings a draft up to date with its file, so that a batch changes what is there now. */
  function refresh(id: string) {
    const known = onDisk.get(id)
    if (sent.has(id) || (!known && areAllHere)) return
    const found = known && lookNow(known)
    if (found?.form.id === id) return void takeIn(found)
    // Its folder was renamed, or the first reading has not come to it.
    const elsewhere = draftFilesIn(rootDir).flatMap((each) => lookNow(each) ?? [])
    const files = elsewhere.filter(({ form }) => form.id === id)
    if (files.length) takeIn(pick(id, files))
    // Taken away under the person's hands: what they go on writing is written there again.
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
    // Nobody may rely on a claim that is not on the disk.
    if (failures.length)
      for (const op of batch.ops) {
        if (op.type !== 'claim' || !unwritten.has(op.id)) continue
        sending.delete(op.id)
        drafts = applyDraftOps(drafts, [{ type: 'release', id: op.id }])
      }
    acks = acknowledge(acks, batch)
    onChange(snapshot())
    // The words stay in every window and are written with the next change; the sender must know that they are not yet.
    if (failures.length) throw failures[0]
  }

  function follow(op: DraftOp) {
    if (op.type === 'claim' && draftWith(op.id)) sending.add(op.id)
    if (op.type === 'sent') sent.add(op.id)
    if (op.type === 'sent' || op.type === 'release' || op.type === 'remove') sending.delete(op.id)
  }

  /** Answers what is now on the disk of a draft: nothing for one that is empty, unless it is `forced`. */
  function writeOrThrow(id: string, { forced = false } = {}): OnDisk | undefined {
    const draft = draftWith(id)
    if (!draft) return undefined
    try {
      const written = onDisk.has(id) ? save(draft) : make(draft, forced)
      unwritten.delete(id)
      return written
    } catch (error) {
      // Tried again for as long as the disk is full, and told once.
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

  /** Tries once more to write what the disk didn't take, and answers whether it still doesn't. */
  function hasUnsaved(): boolean {
    const before = drafts
    for (const id of Array.from(unwritten)) write(id)
    // They have a folder now.
    if (drafts !== before) onChange(snapshot())
    return unwritten.size > 0
  }

  function write(id: string) {
    try {
      return writeOrThrow(id)
    } catch {
      // Logged above; the next change or reading tries again.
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

  // Taking away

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

  /** Writes pasted bytes into the draft's folder. */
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
    // Another program may have put a link in the file's place. One that went before it was whole does not come back in part.
    const begin = from === undefined ? constants.O_CREAT | constants.O_TRUNC : constants.O_APPEND
    const handle = await open(file, constants.O_WRONLY | begin | (constants.O_NOFOLLOW ?? 0))
    try {
      await handle.writeFile(bytes)
    } catch (error) {
      // A part of it would go with the message, beside the whole that the composer still holds.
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

  /** Moves an item of a draft's folder to the trash: the person may have no other copy of it. The next reading takes that in. */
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
/** What other programs keep in the file says nothing about the draft. */
const textOf = ({ others: _others, ...form }: DraftFile) => renderDraftFile(form)
const folderKeyOf = (items: DraftPath[]) => JSON.stringify(items)
const isThere = (file: string) => statSync(file, { throwIfNoEntry: false }) !== undefined
