import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { readDeviceNameSync } from '@tesselwick/workspace/lib/files/device-file.ts'
import { withReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { DraftBatchSchema, NO_DRAFTS, NO_TRASH, type DraftContext, type DraftOp, type DraftsSnapshot } from '../../../src/shared/drafts.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { notedIn } from '../../base/noted-here.ts'
import { getDesktop } from '../desktop.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { getResolvedWorkspace, hasWorkspaceRun, workspaceMachineDir } from '../workspaces/run.ts'
import { createDraftNotes } from './draft-notes.ts'
import { createDraftStore, type DraftStore } from './draft-store.ts'
import { createEarlyDrafts, type EarlyDrafts } from './early-drafts.ts'

const logger = appLogger.scope('drafts')

/** Sync services and file managers make many changes at once. This wait lets one reading cover them all. */
const SETTLE_MS = 100
const AGAIN_MS = 5000
/** Can't be a window's id, because those are ULIDs. */
const MAIN_CLIENT = 'main'

let store: DraftStore | undefined
/** Has the drafts until the workspace's own store is open, and later those that the workspace's disk refuses. */
let early: EarlyDrafts | undefined
let opening: Promise<void> | undefined
let bridge: WindowBridge | undefined
let lastSeq = 0
const listeners = new Set<(snapshot: DraftsSnapshot) => void>()

/** Opens the workspace's drafts. Later calls do nothing. Windows get the drafts once the folder has been read. */
export const openDrafts = (device: DeviceId): Promise<void> => (opening ??= open(device))

async function open(device: DeviceId): Promise<void> {
  const { machineDir, path: rootDir } = getResolvedWorkspace()
  const notes = createDraftNotes(notedIn(machineDir, device, 'drafts.json'))
  const opened = createDraftStore({
    ...storeOptions(),
    notes,
    computers: { here: device, nameOf: (other) => readDeviceNameSync({ device: other, devicesDir: workspaceLayout(rootDir).devicesDir }) },
    refuge: { keep: (draft, former) => early?.keep(draft, former) ?? false, drop },
    rootDir,
    onChange: (snapshot) => store === opened && tell(snapshot),
  })
  await takeInEarly(opened)
  store = opened
  tell(opened.snapshot())
  clearEarly()
  const read = () => opened.reconcile().catch((error: unknown) => logger.error('Could not read the drafts folder', error))
  void read()
  // Read again when the app gets the focus: some network folders, and disks that were disconnected, don't report changes.
  bridge?.onFocus(() => void read())
  watchFolder(workspaceLayout(rootDir).draftsDir, () => void read()).catch((error: unknown) =>
    logger.error('The drafts folder is not watched', error),
  )
}

const storeOptions = () => ({ timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone, moveToTrash, logger })

/** What can't be read yet comes as soon as it can. The workspace must open nevertheless. */
async function takeInEarly(opened: DraftStore, hasFailed = false): Promise<void> {
  try {
    await early?.carryInto(opened)
  } catch (error) {
    if (!hasFailed) logger.error('Could not take in all that was written before the workspace opened', error)
    setTimeout(() => void takeInEarly(opened, true), AGAIN_MS).unref()
  }
}

/** What the workspace has must not come back with the next start. */
function clearEarly() {
  if (early && !early.clear()) setTimeout(clearEarly, AGAIN_MS).unref()
}

function drop(id: string) {
  early?.drop(id)
  clearEarly()
}

/** Whether any words exist only in the open windows because no disk accepted them. */
export const hasUnsavedDrafts = (): boolean => (store ? store.hasUnsaved() && !store.isAllSafe() : (early?.hasUnsaved() ?? false))

/** Tries once more, before the app ends, to write what couldn't be written, for example because the disk was full. */
export async function finishDrafts(): Promise<void> {
  await (store ?? early)?.reconcile()
  clearEarly()
}

/** Registers with the bridge. Call it once, when the process knows its workspace and before there is any window. */
export function serveDrafts(windows: WindowBridge): void {
  bridge = windows
  if (hasWorkspaceRun() && !store) {
    const rootDir = path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.earlyDrafts)
    early = createEarlyDrafts({ ...storeOptions(), rootDir, onChange: (snapshot) => store || windows.tell('drafts', snapshot) })
    early.reconcile().catch((error: unknown) => logger.error('Could not read what was written before the workspace opened', error))
  }
  windows.provide('drafts', () => (store ?? early)?.snapshot() ?? NO_DRAFTS)
  windows.hear('drafts.apply', (value) => {
    const batch = DraftBatchSchema.safeParse(value)
    if (!batch.success) throw new Error('Not a batch of draft changes')
    current().apply(batch.data)
  })
  windows.hear('drafts.stage', (request) => current().stage(request))
  windows.hear('drafts.trash', (request) => current().trash(request))
}

/** Changes drafts for the main process, just as a window's batch does. Throws if they couldn't be written. */
export function applyDraftOpsInMain(ops: DraftOp[]): void {
  current().apply({ client: MAIN_CLIENT, ops, seq: ++lastSeq })
}

/** Moves a project's drafts to another project, or out of any with null. */
export function moveProjectDrafts(from: string, to: string | null): void {
  const filed = (store ?? early)?.snapshot().drafts.filter(({ projectId }) => projectId === from) ?? []
  const ops = filed.map(({ id }): DraftOp =>
    to === null ? { type: 'update', id, set: {}, unset: ['projectId', 'projectSource'] } : { type: 'update', id, set: { projectId: to } },
  )
  if (ops.length) applyDraftOpsInMain(ops)
}

/** Updates the files and folders that drafts refer to after something has moved. */
export function followMoveInDrafts(move: Places): void {
  const moved = <Item extends DraftContext>(items: readonly Item[] | undefined): Item[] | undefined => {
    const now = items?.map((item) => ('path' in item ? { ...item, path: movedPath(item.path, move) } : item))
    return isDeepStrictEqual(now, items) ? undefined : now
  }
  const ops = ((store ?? early)?.snapshot().drafts ?? []).flatMap(({ attached, context, id }): DraftOp[] => {
    const set = { attached: moved(attached), context: moved(context) }
    return set.attached || set.context ? [{ type: 'update', id, set }] : []
  })
  if (ops.length) applyDraftOpsInMain(ops)
}

/**
 * Calls the listener with every snapshot of the workspace's drafts, until the returned function is called. If they have been read, the first
 * call is immediate.
 */
export function watchDrafts(listener: (snapshot: DraftsSnapshot) => void): () => void {
  listeners.add(listener)
  const now = store?.snapshot()
  if (now?.areAllHere) listener(now)
  return () => void listeners.delete(listener)
}

function current(): DraftStore | EarlyDrafts {
  const drafts = store ?? early
  if (!drafts) throw new Error('The drafts were changed before the workspace was known')
  return drafts
}

function tell(snapshot: DraftsSnapshot) {
  bridge?.tell('drafts', snapshot)
  for (const listener of Array.from(listeners)) listener(snapshot)
}

async function moveToTrash(path: string): Promise<void> {
  const { system } = getDesktop().capabilities
  if (!system) throw new Error('There is no trash here')
  // The trash first writes a note about it.
  await withReserve(path, async () => unwrap(await system.trash([path]))).catch((error: unknown) => {
    throw noTrashIn(error) ? new Error(`${NO_TRASH}${path}`, { cause: error }) : error
  })
}

/** Reports changes to the drafts' folders and the files directly in them. Also reports once when it starts to watch. */
async function watchFolder(folder: string, onChange: () => void) {
  // Loaded late, so that the first window doesn't have to wait for it.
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
