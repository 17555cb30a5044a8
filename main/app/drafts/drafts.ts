import { mkdirSync } from 'node:fs'
import { unwrap } from '@tesselwick/shared/result.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DraftBatchSchema, NO_DRAFTS, type DraftOp, type DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { getDesktop } from '../desktop.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { getResolvedWorkspace } from '../workspaces/run.ts'
import { createDraftStore, type DraftStore } from './draft-store.ts'

const logger = appLogger.scope('drafts')

/** Sync services and file managers write in bursts; one reading serves them all. */
const SETTLE_MS = 100
/** No window's: those are ULIDs. */
const MAIN_CLIENT = 'main'

let store: DraftStore | undefined
let bridge: WindowBridge | undefined
let lastSeq = 0
const listeners = new Set<(snapshot: DraftsSnapshot) => void>()

/** Opens the drafts of the placed workspace; later calls do nothing. Windows get them once their folder has been read. */
export function openDrafts(): void {
  if (store) return
  const rootDir = getResolvedWorkspace().path
  const opened = createDraftStore({
    rootDir,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    moveToTrash,
    onChange: tell,
    logger,
  })
  store = opened
  const read = () => opened.reconcile().catch((error: unknown) => logger.error('Could not read the drafts folder', error))
  void read()
  // A disk that was away, and some network folders, tell of no changes.
  bridge?.onFocus(() => void read())
  watchFolder(workspaceLayout(rootDir).draftsDir, () => void read()).catch((error: unknown) =>
    logger.error('The drafts folder is not watched', error),
  )
}

/** Words that the disk doesn't take are in the open windows alone. */
export const hasUnsavedDrafts = (): boolean => store?.hasUnsaved() ?? false

/** Before the app ends: what a full disk, say, kept from being written is tried once more. */
export const finishDrafts = async (): Promise<void> => store?.reconcile()

/** Registers with the bridge, once, before there is any window. */
export function serveDrafts(windows: WindowBridge): void {
  bridge = windows
  windows.provide('drafts', () => store?.snapshot() ?? NO_DRAFTS)
  windows.hear('drafts.apply', (value) => {
    const batch = DraftBatchSchema.safeParse(value)
    if (!batch.success) throw new Error('Not a batch of draft changes')
    opened().apply(batch.data)
  })
  windows.hear('drafts.stage', (request) => opened().stage(request))
  windows.hear('drafts.trash', (request) => opened().trash(request))
}

/** Changes drafts for the main process itself, exactly as a window's batch does. Throws when they could not be written. */
export function applyDraftOpsInMain(ops: DraftOp[]): void {
  opened().apply({ client: MAIN_CLIENT, ops, seq: ++lastSeq })
}

/** Drafts of a project that goes stay, under none. */
export function leaveProject(project: string): void {
  const filed = store?.snapshot().drafts.filter(({ projectId }) => projectId === project) ?? []
  const ops = filed.map(({ id }): DraftOp => ({ type: 'update', id, set: {}, unset: ['projectId', 'projectSource'] }))
  if (ops.length) applyDraftOpsInMain(ops)
}

/** Hears every snapshot that windows are told, until the answered function is called. */
export function watchDrafts(listener: (snapshot: DraftsSnapshot) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function opened(): DraftStore {
  if (!store) throw new Error('The drafts were changed before the workspace opened')
  return store
}

function tell(snapshot: DraftsSnapshot) {
  bridge?.tell('drafts', snapshot)
  for (const listener of Array.from(listeners)) listener(snapshot)
}

async function moveToTrash(path: string): Promise<void> {
  const { system } = getDesktop().capabilities
  if (!system) throw new Error('There is no trash here')
  unwrap(await system.trash([path]))
}

/** Reports changes of the drafts' folders and of what lies directly in them, and once when it begins to hear them. */
async function watchFolder(folder: string, onChange: () => void) {
  // Not needed for the first window, which should not wait for it.
  const { watch } = await import('chokidar')
  let settle: NodeJS.Timeout | undefined
  const soon = () => {
    settle ??= setTimeout(() => {
      settle = undefined
      onChange()
    }, SETTLE_MS).unref()
  }
  mkdirSync(folder, { recursive: true })
  watch(folder, {
    depth: 1,
    ignoreInitial: true,
    followSymlinks: false,
    persistent: false,
    ignored: (name) => /[\\/]\.~[^\\/]*$/.test(name),
  })
    .on('all', soon)
    .on('ready', soon)
    .on('error', (error) => logger.warn('The drafts folder is not watched', error))
}
