import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { withReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { startWatching } from '@tesselwick/workspace/lib/records/arrivals/start-watching.ts'
import {
  DraftBatchSchema,
  NO_DRAFTS,
  NO_TRASH,
  type Draft,
  type DraftContext,
  type DraftOp,
  type DraftsSnapshot,
} from '../../../src/shared/drafts.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { formerDevices, notedIn } from '../../base/noted-here.ts'
import { getDesktop } from '../desktop.ts'
import { getMachineState } from '../start/machine-state.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { getResolvedWorkspace, getWorkspaceRun, hasWorkspaceRun, workspaceMachineDir } from '../workspaces/run.ts'
import type { DoWork } from './draft-disk.ts'
import { createDraftNotes } from './draft-notes.ts'
import { createDraftStore, type DraftStore } from './draft-store.ts'
import { startDraftThread } from './draft-thread.ts'
import { createEarlyDrafts, type EarlyDrafts } from './early-drafts.ts'

const logger = appLogger.scope('drafts')

const AGAIN_MS = 5000
/** Can't be a window's id, because those are ULIDs. */
const MAIN_CLIENT = 'main'

let store: DraftStore | undefined
/** Has the drafts until the workspace's own store is open, and later those that the workspace's disk refuses. */
let early: EarlyDrafts | undefined
/** Where windows write. */
let current: DraftStore | EarlyDrafts | undefined
let opening: Promise<void> | undefined
let thread: Promise<DoWork> | undefined
let bridge: WindowBridge | undefined
let lastSeq = 0
const listeners = new Set<(snapshot: DraftsSnapshot) => void>()

/** Opens the workspace's drafts. Later calls do nothing. Windows get the drafts once the folder has been read. */
export const openDrafts = (device: DeviceId): Promise<void> => (opening ??= open(device))

async function open(device: DeviceId): Promise<void> {
  const { machineDir, path: rootDir } = getResolvedWorkspace()
  const notesOf = (id: DeviceId) => notedIn(machineDir, id, 'drafts.json')
  // A second process has an id for itself alone: the first one has its replies in its own boxes.
  const isOnlyProcess = getMachineState().all().deviceId === device
  const notes = createDraftNotes(notesOf(device), isOnlyProcess ? formerDevices(machineDir, device).map(notesOf) : [])
  const opened = createDraftStore({
    ...storeOptions(),
    notes,
    device,
    refuge: { keep: async (draft, former) => (await early?.keep(draft, former)) ?? false, drop },
    rootDir,
    doWork: await (thread ??= startThread()),
    onChange: (snapshot) => store === opened && tell(snapshot),
  })
  await takeInEarly(opened)
  current = opened
  store = opened
  tell(opened.snapshot())
  clearEarly()
  const read = () => opened.reconcile().catch((error: unknown) => logger.error('Could not read the drafts folder', error))
  void read()
  // Read again when the app gets the focus: some network folders, and disks that were disconnected, don't report changes.
  bridge?.onFocus(() => void read())
  startWatching(workspaceLayout(rootDir).draftsDir, { depth: 1 }, () => void read())
}

const startThread = () => startDraftThread(workspaceLayout(getResolvedWorkspace().path).dataDir)
const storeOptions = () => ({ timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone, moveToTrash, logger })

/** What can't be read yet comes as soon as it can. The workspace must open nevertheless. */
async function takeInEarly(opened: DraftStore, hasFailed = false): Promise<void> {
  try {
    await early?.carryInto(opened, () => (current = opened))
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
export const hasUnsavedDrafts = async (): Promise<boolean> =>
  store ? (await store.hasUnsaved()) && !store.isAllSafe() : ((await early?.hasUnsaved()) ?? false)

/** Tries once more, before the app ends, to write what couldn't be written, for example because the disk was full. */
export async function finishDrafts(): Promise<void> {
  await current?.hasUnsaved()
  clearEarly()
}

/** Registers with the bridge. Call it once, when the process knows its workspace and before there is any window. */
export function serveDrafts(windows: WindowBridge): void {
  bridge = windows
  if (hasWorkspaceRun() && !store) {
    const rootDir = path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.earlyDrafts)
    early = createEarlyDrafts({ ...storeOptions(), rootDir, onChange: (snapshot) => store || windows.tell('drafts', snapshot) })
    current = early
    // Its start takes a while. Before the first setup, there is no folder for it yet.
    if (getWorkspaceRun().kind !== 'unplaced') thread ??= startThread()
    early.reconcile().catch((error: unknown) => logger.error('Could not read what was written before the workspace opened', error))
  }
  windows.provide('drafts', () => (store ?? early)?.snapshot() ?? NO_DRAFTS)
  windows.hear('drafts.apply', (value) => {
    const batch = DraftBatchSchema.safeParse(value)
    if (!batch.success) throw new Error('Not a batch of draft changes')
    return writable().apply(batch.data)
  })
  windows.hear('drafts.stage', (request) => writable().stage(request))
  windows.hear('drafts.trash', (request) => writable().trash(request))
}

/** Changes drafts for the main process, just as a window's batch does. Rejects if they couldn't be written. */
export const applyDraftOpsInMain = async (ops: DraftOp[]): Promise<void> => writable().apply({ client: MAIN_CLIENT, ops, seq: ++lastSeq })

/** Changes each draft as it is when nothing else is changing them. */
const changeEach = async (opsOf: (draft: Draft) => DraftOp[]): Promise<void> =>
  current?.apply((drafts) => {
    const ops = drafts.flatMap(opsOf)
    return ops.length ? { client: MAIN_CLIENT, ops, seq: ++lastSeq } : undefined
  })

/** Moves a project's drafts to another project, or out of any with null. */
export const moveProjectDrafts = (from: string, to: string | null): Promise<void> =>
  changeEach(({ id, projectId }) => {
    if (projectId !== from) return []
    return to === null
      ? [{ type: 'update', id, set: { formerProjectId: from }, unset: ['projectId', 'projectSource'] }]
      : [{ type: 'update', id, set: { projectId: to } }]
  })

/** Files the drafts of a deleted project that was put back under it again, except those for which something else was chosen since. */
export const returnProjectDrafts = (project: string): Promise<void> =>
  changeEach(({ formerProjectId, id, projectId, projectSource }) => {
    if (formerProjectId !== project) return []
    const isFree = projectSource === 'suggested' || (projectId === undefined && projectSource === undefined)
    const set = isFree ? ({ projectId: project, projectSource: 'chosen' } as const) : {}
    return [{ type: 'update', id, set, unset: ['formerProjectId'] }]
  })

/** Updates the files and folders that drafts refer to after something has moved. */
export function followMoveInDrafts(move: Places): void {
  const moved = <Item extends DraftContext>(items: readonly Item[] | undefined): Item[] | undefined => {
    const now = items?.map((item) => ('path' in item ? { ...item, path: movedPath(item.path, move) } : item))
    return isDeepStrictEqual(now, items) ? undefined : now
  }
  changeEach(({ attached, context, id }) => {
    const set = { attached: moved(attached), context: moved(context) }
    return set.attached || set.context ? [{ type: 'update', id, set }] : []
  }).catch((error: unknown) => logger.error('Drafts may refer to files where they were', error))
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

function writable(): DraftStore | EarlyDrafts {
  if (!current) throw new Error('The drafts were changed before the workspace was known')
  return current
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
