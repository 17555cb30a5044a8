import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { rm } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { diskRefusalOf } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import type { Draft, DraftOp, DraftPath, DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { DRAFT_FILE_NAME } from '../../draft-files/draft-file.ts'
import { apart, FormerVersionSchema, hasNewWords, type FormerVersion } from './draft-record.ts'
import { createDraftStore, type DraftStore } from './draft-store.ts'

/** Windows send large files in pieces. The next piece must still find those before it. */
const BETWEEN_PIECES_MS = 500
const LOOK_EVERY_MS = 50
const CLIENT = 'early'
/** What a later version of a draft may lack. */
const REPLACED = ['attached', 'context', 'elsewhere', 'projectId', 'projectSource'] as const

const capture = captureFor('drafts')

export type EarlyDrafts = Pick<DraftStore, 'apply' | 'hasUnsaved' | 'reconcile' | 'snapshot' | 'stage' | 'trash'> & {
  /**
   * Copies everything to the workspace's drafts. Calls `takeOver` at the moment from which windows must write there, even if this then throws
   * because something couldn't be read. Call it again in that case: it adds only what was missing.
   */
  carryInto: (opened: DraftStore, takeOver?: () => void) => Promise<void>
  /** Keeps a version of a draft that the workspace's disk refuses, and returns whether that worked. `former` is what that disk has. */
  keep: (draft: Draft, former: FormerVersion | undefined) => Promise<boolean>
  /** Call this once the workspace's disk has the draft, or it is gone there, and then `clear`. */
  drop: (id: string) => void
  /**
   * Deletes what was dropped, and returns whether that worked. Otherwise, call it again: the next start would bring it back.
   */
  clear: () => boolean
}

/**
 * Keeps in a folder of the computer's own (`rootDir`) what is written before the workspace opens, and what its disk refuses later. If the
 * workspace can't take it in this run, it does so in a later one.
 */
export function createEarlyDrafts({ onChange, ...options }: Parameters<typeof createDraftStore>[0]): EarlyDrafts {
  const { rootDir } = options
  // The workspace's own drafts are still to come.
  const asEarly = (snapshot: DraftsSnapshot): DraftsSnapshot => ({ ...snapshot, areAllHere: false })
  const store = createDraftStore({ ...options, onChange: (snapshot) => onChange(asEarly(snapshot)) })
  let receiving = 0
  let receivedAt = -Infinity
  /** The changes that aren't written yet. */
  let applying = 0
  /** By their paths in this folder. A file that has grown since is copied again. */
  const copied = new Map<string, { draftId: string; size: number; to?: string }>()
  /** The drafts that the workspace's store has. The person may have sent them from there since. */
  const carried = new Set<string>()
  /** The drafts whose files here have to go. */
  const dropped = new Set<string>()
  /** Whether windows write in the workspace's store. */
  let isOpened = false
  const formerFile = path.join(rootDir, 'former.json')
  let former: Record<string, FormerVersion | undefined> | undefined

  function makeFolder() {
    try {
      mkdirSync(workspaceLayout(rootDir).dataDir, { recursive: true, mode: 0o700 })
    } catch {
      // The store then can't write either, keeps the words in memory and says so.
    }
  }

  function formerOf(id: string): FormerVersion | undefined {
    const read = former ? undefined : readJsonRecordSync(formerFile)
    former ??= z.record(z.string(), FormerVersionSchema.optional().catch(undefined)).parse(read?.kind === 'read' ? read.record : {})
    return former[id]
  }
  function noteFormer(id: string, version: FormerVersion | undefined) {
    if (isDeepStrictEqual(formerOf(id), version)) return
    updateJsonRecordSync(formerFile, () => ({ [id]: version }))
    former = { ...former, [id]: version }
  }

  const filesLeft = () =>
    store.snapshot().drafts.flatMap((draft) =>
      (carried.has(draft.id) ? [] : (draft.inFolder ?? [])).flatMap(({ path: file }) => {
        const size = statSync(file, { throwIfNoEntry: false })?.size
        return size === undefined || size === copied.get(file)?.size ? [] : [{ draft, file, size }]
      }),
    )

  async function copyFiles(opened: DraftStore) {
    for (const { draft, file, size } of filesLeft()) {
      copied.set(file, { draftId: draft.id, size })
      try {
        await applyTo(opened, [{ type: 'create', draft: apart(draft, draft.id) }])
        // The person may write on here meanwhile.
        const { isBehind, version } = opened.writtenOf(draft.id)
        if (version && !isBehind && !hasNewWords(draft, version)) noteFormer(draft.id, version)
        const staged = await opened.stage({ draftId: draft.id, itemId: file, name: path.basename(file), copyOf: file })
        copied.set(file, { draftId: draft.id, size, to: staged.path })
      } catch (error) {
        // The draft then refers to the file where it is.
        capture(error)
      }
    }
    await opened.reconcile().catch(capture)
  }

  function clear(): boolean {
    // It would take away what is just being written.
    if (applying) return false
    try {
      for (const id of dropped) {
        const { folder, inFolder = [] } = store.snapshot().drafts.find((draft) => draft.id === id) ?? {}
        if (folder !== undefined) {
          rmSync(path.join(folder, DRAFT_FILE_NAME), { force: true })
          if (inFolder.every((file) => copied.get(file.path)?.to !== undefined)) rmSync(folder, { recursive: true, force: true })
        }
        noteFormer(id, undefined)
        dropped.delete(id)
      }
      const { draftsDir } = workspaceLayout(rootDir)
      if (existsSync(rootDir) && !(existsSync(draftsDir) && readdirSync(draftsDir).length))
        rmSync(rootDir, { recursive: true, force: true })
      return true
    } catch {
      // Another program, such as a virus scanner, has a file open. The workspace must open nevertheless.
      return false
    }
  }

  const isReceiving = () => receiving > 0 || performance.now() < receivedAt + BETWEEN_PIECES_MS
  const placed = (item: DraftPath): DraftPath => ({ ...item, path: copied.get(item.path)?.to ?? item.path })

  return {
    snapshot: () => asEarly(store.snapshot()),
    reconcile: store.reconcile,
    trash: store.trash,
    async apply(given) {
      makeFolder()
      let hasClaims = false
      applying++
      try {
        await store.apply((drafts) => {
          const batch = typeof given === 'function' ? given(drafts) : given
          if (!batch) return undefined
          const ops = batch.ops.filter(({ type }) => type !== 'claim')
          hasClaims = ops.length < batch.ops.length
          return { ...batch, ops }
        })
      } finally {
        applying--
      }
      if (hasClaims) throw new Error('Nothing can be sent before the workspace opens')
    },
    async stage(request) {
      receiving++
      try {
        return await store.stage(request)
      } finally {
        receiving--
        receivedAt = performance.now()
      }
    },
    async hasUnsaved() {
      if (!(await store.hasUnsaved())) return false
      makeFolder()
      return store.hasUnsaved()
    },
    async carryInto(opened, takeOver = () => {}) {
      let unread: { cause: unknown } | undefined
      const read = () =>
        store.reconcile().then(
          () => (unread = undefined),
          (cause: unknown) => (unread = { cause }),
        )
      await read()
      while (applying || isReceiving() || filesLeft().length) {
        await (applying || isReceiving() ? wait(LOOK_EVERY_MS) : copyFiles(opened))
        await read()
      }
      // Windows may have written until now. What they write next comes after all that is begun here, so nothing may wait before `takeOver`.
      isOpened = true
      const drafts = store.snapshot().drafts.filter(({ id }) => !carried.has(id))
      const begun = drafts.map(async (draft) => {
        const { id } = draft
        const attached = draft.attached?.map(placed)
        carried.add(id)
        await opened.bring({ ...apart(draft, id), ...(attached && { attached }) }, formerOf(id))
        if (!opened.writtenOf(id).isBehind) dropped.add(id)
      })
      for (const [file, { draftId, to }] of copied) {
        if (carried.has(draftId)) continue
        if (to !== undefined && !existsSync(file)) begun.push(rm(to, { force: true }))
        if (!drafts.some(({ id }) => id === draftId)) begun.push(applyTo(opened, [{ type: 'remove', id: draftId }]))
      }
      takeOver()
      await Promise.all(begun)
      clear()
      if (unread) throw new Error('Some early drafts could not be read', unread)
    },
    async keep(draft, version) {
      if (!isOpened) return false
      const { id, ...set } = apart(draft, draft.id)
      const unset = REPLACED.filter((field) => set[field] === undefined)
      applying++
      try {
        makeFolder()
        noteFormer(id, version)
        const ops: DraftOp[] = [
          { type: 'create', draft: { id, ...set } },
          { type: 'update', id, set, unset },
        ]
        await store.apply({ client: CLIENT, ops, seq: 0 })
        carried.add(id)
        dropped.delete(id)
        return true
      } catch (error) {
        // This disk refuses, too. The words are in memory, and the person is told before they quit.
        if (!diskRefusalOf(error)) capture(error)
        return false
      } finally {
        applying--
      }
    },
    drop: (id) => void dropped.add(id),
    clear,
  }
}

async function applyTo(opened: DraftStore, ops: DraftOp[]) {
  try {
    await opened.apply({ client: CLIENT, ops, seq: 0 })
  } catch {
    // The disk doesn't accept it yet. The store has it, has logged this, and tries again.
  }
}
