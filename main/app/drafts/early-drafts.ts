import { existsSync, mkdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DraftOp, DraftPath, DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { draftFilesIn } from '../../draft-files/draft-folders.ts'
import { apart } from './draft-record.ts'
import { createDraftStore, type DraftStore } from './draft-store.ts'

/** Windows send large files in pieces. The next piece must still find those before it. */
const BETWEEN_PIECES_MS = 500
const LOOK_EVERY_MS = 50
const CLIENT = 'early'

const capture = captureFor('drafts')

export type EarlyDrafts = Pick<DraftStore, 'apply' | 'hasUnsaved' | 'reconcile' | 'snapshot' | 'stage' | 'trash'> & {
  /**
   * Copies everything to the workspace's drafts. From then on, windows must write there, even if this throws because something couldn't be
   * read. Call it again then: it adds only what was missing.
   */
  carryInto: (opened: DraftStore) => Promise<void>
  /**
   * Deletes what was copied, and returns whether that worked. Call this once both disks have everything, and again until it has worked.
   * Otherwise, the next start would bring it again.
   */
  clear: () => boolean
}

/**
 * Keeps what is written before the workspace opens, in a folder of the computer's own (`rootDir`). If the workspace doesn't open in this
 * run, it is taken in by a later one.
 */
export function createEarlyDrafts({ onChange, ...options }: Parameters<typeof createDraftStore>[0]): EarlyDrafts {
  const { rootDir } = options
  // The workspace's own drafts are still to come.
  const asEarly = (snapshot: DraftsSnapshot): DraftsSnapshot => ({ ...snapshot, areAllHere: false })
  const store = createDraftStore({ ...options, onChange: (snapshot) => onChange(asEarly(snapshot)) })
  let receiving = 0
  let receivedAt = -Infinity
  /** By their paths in this folder. A file that has grown since is copied again. */
  const copied = new Map<string, { draftId: string; size: number; to?: string }>()
  /** The drafts that the workspace has. The person may have sent them from there since. */
  const carried = new Set<string>()

  function makeFolder() {
    try {
      mkdirSync(workspaceLayout(rootDir).dataDir, { recursive: true, mode: 0o700 })
    } catch {
      // The store then can't write either, keeps the words in memory and says so.
    }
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
        applyTo(opened, [{ type: 'create', draft: apart(draft, draft.id) }])
        const staged = await opened.stage({ draftId: draft.id, itemId: file, name: path.basename(file), copyOf: file })
        copied.set(file, { draftId: draft.id, size, to: staged.path })
      } catch (error) {
        // The draft then refers to the file where it is.
        capture(error)
      }
    }
    await opened.reconcile().catch(capture)
  }

  const isReceiving = () => receiving > 0 || performance.now() < receivedAt + BETWEEN_PIECES_MS
  const placed = (item: DraftPath): DraftPath => ({ ...item, path: copied.get(item.path)?.to ?? item.path })

  return {
    snapshot: () => asEarly(store.snapshot()),
    reconcile: store.reconcile,
    trash: store.trash,
    apply(batch) {
      makeFolder()
      const ops = batch.ops.filter(({ type }) => type !== 'claim')
      store.apply({ ...batch, ops })
      if (ops.length < batch.ops.length) throw new Error('Nothing can be sent before the workspace opens')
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
    hasUnsaved() {
      if (!store.hasUnsaved()) return false
      makeFolder()
      return store.hasUnsaved()
    },
    async carryInto(opened) {
      let unread: { cause: unknown } | undefined
      const read = () =>
        store.reconcile().then(
          () => (unread = undefined),
          (cause: unknown) => (unread = { cause }),
        )
      await read()
      while (isReceiving() || filesLeft().length) {
        await (isReceiving() ? wait(LOOK_EVERY_MS) : copyFiles(opened))
        await read()
      }
      // Windows may have written until now. Nothing below may wait.
      const drafts = store.snapshot().drafts.filter(({ id }) => !carried.has(id))
      for (const draft of drafts) {
        const { id, ...set } = apart(draft, draft.id)
        const attached = draft.attached?.map(placed)
        applyTo(opened, [{ type: 'create', draft: { id, ...set } }])
        // An interrupted start may have created it already, and the person may have written there since.
        const isOutdated = opened.snapshot().drafts.some((there) => there.id === id && there.updatedAt > draft.updatedAt)
        if (!isOutdated) applyTo(opened, [{ type: 'update', id, set: { ...set, ...(attached && { attached }) } }])
      }
      for (const [file, { draftId, to }] of copied) {
        if (carried.has(draftId)) continue
        if (to !== undefined && !existsSync(file)) rmSync(to, { force: true })
        if (!drafts.some(({ id }) => id === draftId)) applyTo(opened, [{ type: 'remove', id: draftId }])
      }
      for (const { id } of drafts) carried.add(id)
      if (unread) throw new Error('Some early drafts could not be read', unread)
    },
    clear() {
      try {
        for (const { file } of draftFilesIn(rootDir)) rmSync(file, { force: true })
        const files = store.snapshot().drafts.flatMap(({ inFolder = [] }) => inFolder)
        if (files.every((file) => copied.get(file.path)?.to !== undefined)) rmSync(rootDir, { recursive: true, force: true })
        return true
      } catch {
        // Another program, such as a virus scanner, has a file open. The workspace must open nevertheless.
        return false
      }
    },
  }
}

function applyTo(opened: DraftStore, ops: DraftOp[]) {
  try {
    opened.apply({ client: CLIENT, ops, seq: 0 })
  } catch {
    // The disk doesn't accept it yet. The store has it, has logged this, and tries again.
  }
}
