import { copyFileSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { withLockFile } from '@tesselwick/shared/processes/lock-file.ts'
import { z } from 'zod'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { pathKey } from '../folder-checks/path-key.ts'

/** The local id of the workspace that opens when nothing else is chosen. */
export const DEFAULT_WORKSPACE_ID = 'default'

/** A change takes milliseconds; only one that makes a whole workspace takes longer. */
const LOCK_WAIT_MS = 5000
const LOCK_PAUSE_MS = 10

const EntrySchema = z.looseObject({
  /** It names folders, so it is one plain name. */
  id: z.string().regex(/^(?!\.{1,2}$)[^/\\\0]+$/),
  path: z.string().min(1),
  workspaceId: z.string().optional(),
  lastOpenedAt: z.number().optional(),
  pendingMove: z.looseObject({ from: z.string().min(1) }).optional(),
  /** What a move to another disk copied. It goes to the Trash once the copy has opened. */
  copiedFrom: z.string().min(1).optional(),
  /** The workspace that left the app's data before all that earlier versions kept in it was brought over. That goes on in its new folder. */
  oldLayoutOf: z.string().optional().catch(undefined),
  /** The folder held something before this computer knew it: what it says of rights and programs is not this computer's. */
  isFromElsewhere: z.boolean().optional().catch(undefined),
})
const StoredSchema = z.looseObject({ active: z.string().optional(), workspaces: z.array(z.unknown()).default([]) })

/** One workspace as this computer knows it: `id` also names its machine folder, `workspaceId` is its own id everywhere. */
export type RegistryEntry = z.infer<typeof EntrySchema>
export type Registry = { active?: string; workspaces: RegistryEntry[] }

export const registryPath = (userDataDir: string) => path.join(userDataDir, 'workspaces.json')
/** The workspaces that the app makes, a folder for each local id. */
export const madeWorkspacesDir = (userDataDir: string) => path.join(userDataDir, 'workspaces')
export const defaultWorkspacePath = (userDataDir: string) => path.join(madeWorkspacesDir(userDataDir), DEFAULT_WORKSPACE_ID)

/**
 * The registry as stored, paths made absolute. `unreadable`: something of the file could not be taken
 * in. What could is there, since a workspace that is missing here would lose its keys with its entry.
 */
export function readRegistryFile(userDataDir: string): { registry: Registry; unreadable: boolean } {
  const file = registryPath(userDataDir)
  let stored: unknown
  try {
    stored = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // No file, or none that can be read: the difference is whether one is there.
    const unreadable = statSync(file, { throwIfNoEntry: false }) !== undefined
    return { registry: normalize({ workspaces: [] }, userDataDir), unreadable }
  }
  const { success, data = { workspaces: [] } } = StoredSchema.safeParse(stored)
  const entries = data.workspaces.map((entry) => EntrySchema.safeParse(entry))
  const registry = { ...data, workspaces: entries.flatMap((entry) => (entry.success ? [entry.data] : [])) }
  const absolute = mapPaths(registry, (spelled) => path.resolve(userDataDir, spelled))
  return { registry: normalize(absolute, userDataDir), unreadable: !success || entries.some((entry) => !entry.success) }
}

export const readRegistry = (userDataDir: string): Registry => readRegistryFile(userDataDir).registry

/** The default workspace first, and every folder once. */
function normalize(registry: Registry, userDataDir: string): Registry {
  const isDefault = ({ id }: RegistryEntry) => id === DEFAULT_WORKSPACE_ID
  const first = registry.workspaces.find(isDefault) ?? { id: DEFAULT_WORKSPACE_ID, path: defaultWorkspacePath(userDataDir) }
  const seen = new Set<string>()
  const workspaces = [first, ...registry.workspaces.filter((entry) => !isDefault(entry))].filter((entry) => {
    const key = pathKey(entry.path)
    return !seen.has(key) && seen.add(key)
  })
  return { ...registry, workspaces }
}

type RegistryChange = (registry: Registry) => Registry

/** Changes the registry: the one way for whoever does not hold its lock. */
export function updateRegistry({ userDataDir, change }: { userDataDir: string; change: RegistryChange }): Registry {
  return withRegistryLock(userDataDir, () => changeRegistry(userDataDir, change))
}

/** The same for a caller that holds the lock. */
export function changeRegistry(userDataDir: string, change: RegistryChange): Registry {
  const file = registryPath(userDataDir)
  const { registry, unreadable } = readRegistryFile(userDataDir)
  if (unreadable) copyFileSync(file, `${file}.unreadable-${Date.now()}`)
  const changed = normalize(change(registry), userDataDir)
  // A copied user-data folder opens its own workspaces, not those of the folder that it was copied from.
  const stored = mapPaths(changed, (absolute) => {
    const below = hostPathWithin(userDataDir, absolute)
    return below === null ? absolute : path.join('.', below.slice(1))
  })
  writeWholeFile(file, JSON.stringify(stored, null, 2))
  return changed
}

/**
 * Runs with the registry held against the other processes of this user-data folder. A launch is
 * never held up for good: past the wait it goes on without the lock.
 */
export function withRegistryLock<Answer>(userDataDir: string, run: () => Answer): Answer {
  mkdirSync(userDataDir, { recursive: true })
  return withLockFile(`${registryPath(userDataDir)}.lock`, { waitMs: LOCK_WAIT_MS, lookEveryMs: LOCK_PAUSE_MS }, run)
}

/** A new local id for a folder, made of its name. */
export function idForPath(registry: Registry, workspacePath: string): string {
  const base = path
    .basename(workspacePath)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 32)
    .replace(/^-|-$/g, '')
  return freeId(base || 'workspace', (id) => registry.workspaces.some((entry) => entry.id === id))
}

/** The id itself, or the first of "-2", "-3" and so on behind it that is free. */
export function freeId(base: string, isTaken: (id: string) => boolean): string {
  let id = base
  for (let count = 2; isTaken(id); count++) id = `${base}-${count}`
  return id
}

/** The registry with this entry in place of the one of its id, or at the end. */
export function withEntry(registry: Registry, entry: RegistryEntry): Registry {
  const isKnown = registry.workspaces.some(({ id }) => id === entry.id)
  const workspaces = isKnown ? registry.workspaces.map((old) => (old.id === entry.id ? entry : old)) : [...registry.workspaces, entry]
  return { ...registry, workspaces }
}

function mapPaths(registry: Registry, map: (spelled: string) => string): Registry {
  const workspaces = registry.workspaces.map((entry) => ({
    ...entry,
    path: map(entry.path),
    ...(entry.pendingMove && { pendingMove: { ...entry.pendingMove, from: map(entry.pendingMove.from) } }),
    ...(entry.copiedFrom !== undefined && { copiedFrom: map(entry.copiedFrom) }),
  }))
  return { ...registry, workspaces }
}
