import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { withLockFile } from '@tesselwick/shared/processes/lock-file.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { z } from 'zod'
import { FileIdentitySchema } from '../../../base/files/identity.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { pathKey } from '../folder-checks/path-key.ts'

/** The local id of the workspace that opens when nothing else is chosen. */
export const DEFAULT_WORKSPACE_ID = 'default'

/** Changes take milliseconds, except for creating a whole workspace. */
const LOCK_WAIT_MS = 5000
const LOCK_PAUSE_MS = 10

const EntrySchema = z.looseObject({
  /** Must be a plain name, because folders are named after it. */
  id: z.string().regex(/^(?!\.{1,2}$)[^/\\\0]+$/),
  path: z.string().min(1),
  workspaceId: z.string().optional(),
  lastOpenedAt: z.number().optional(),
  /** What identifies the folder if it gets another place or name, noted whenever it is opened. */
  onDisk: z
    .object({
      /** Where its disk appears. Empty where that can't be told, as for the computer's own disk on some systems. */
      disk: z.string(),
      /** Absent where the disk gives its files other numbers whenever it is connected. */
      identity: FileIdentitySchema.optional(),
    })
    .optional()
    .catch(undefined),
  pendingMove: z.looseObject({ from: z.string().min(1) }).optional(),
  /** The originals that a move has copied to another disk. They go to the trash once the copy has opened. */
  copiedFrom: z.string().min(1).optional(),
  /** What moves couldn't bring over from earlier folders. Each launch tries again. */
  unmoved: z
    .array(
      z.object({
        from: z.string().min(1),
        at: z.string(),
        reason: z.string(),
        isCostly: z.boolean().optional(),
        bytes: z.number().optional(),
        /** Whether everything beside the data folder was to stay with the person. */
        isDataOnly: z.boolean().optional(),
      }),
    )
    .optional()
    .catch(undefined),
  /** Whether the person asked for another attempt with all of it. */
  isRetryAsked: z.boolean().optional().catch(undefined),
  /** The folder that this computer knew before the person said that they had moved it. */
  movedFrom: z.string().optional().catch(undefined),
  /**
   * Set if the workspace was moved out of the app's data before everything from earlier versions had been upgraded. The upgrade continues
   * in the new folder.
   */
  oldLayoutOf: z.string().optional().catch(undefined),
  /** Whether the folder had contents before this computer knew it. Its permissions and programs then don't apply here. */
  isFromElsewhere: z.boolean().optional().catch(undefined),
})
const StoredSchema = z.looseObject({ active: z.string().optional(), workspaces: z.array(z.unknown()).default([]) })

/** A workspace as this computer knows it. `id` also names its machine folder, and `workspaceId` is the same on every computer. */
export type RegistryEntry = z.infer<typeof EntrySchema>
export type Registry = { active?: string; workspaces: RegistryEntry[] }

export const registryPath = (userDataDir: string) => path.join(userDataDir, 'workspaces.json')
/** The folder for workspaces that the app creates, with one subfolder per local id. */
export const createdWorkspacesDir = (userDataDir: string) => path.join(userDataDir, 'workspaces')
export const defaultWorkspacePath = (userDataDir: string) => path.join(createdWorkspacesDir(userDataDir), DEFAULT_WORKSPACE_ID)

/** The registry before its last change. Without it, a damaged registry would look like a first start, and the sign-ins would be set aside. */
const formerPath = (userDataDir: string) => `${registryPath(userDataDir)}.former`

type RegistryRead = {
  registry: Registry
  /** Entries that this build can't read. They are written back unchanged. */
  strange: unknown[]
  /** Whether the file itself could be read, and not only its former state. */
  isWhole: boolean
}

/** Makes the paths absolute, and looks at none of them. What can't be read in the registry is taken from its former state. */
function readAsStored(userDataDir: string): RegistryRead {
  const now = readStored(registryPath(userDataDir))
  const isSound = now !== undefined && now.strange.length === 0
  const former = isSound ? undefined : readStored(formerPath(userDataDir))
  const { strange = [], ...stored } = now ?? former ?? { workspaces: [] }
  const lost = (former?.workspaces ?? []).filter(({ id }) => strange.some((entry) => isRecord(entry) && entry.id === id))
  const known = { ...stored, workspaces: [...stored.workspaces, ...lost] }
  return { registry: mapPaths(known, (spelled) => path.resolve(userDataDir, spelled)), strange, isWhole: now !== undefined }
}

function readRegistryFile(userDataDir: string): RegistryRead {
  const read = readAsStored(userDataDir)
  return { ...read, registry: normalize(read.registry, userDataDir) }
}

/** Every folder at which a launch may look, and those that it needs if no other workspace is asked for. Looks at none of them. */
export function knownFolders(userDataDir: string): { all: string[]; needed: string[] } {
  const { active = DEFAULT_WORKSPACE_ID, workspaces } = readAsStored(userDataDir).registry
  const all: unknown[] = workspaces.flatMap(({ copiedFrom, path: folder, pendingMove, unmoved = [] }) =>
    [folder, copiedFrom, pendingMove?.from, pendingMove?.to].concat(unmoved.map(({ from }) => from)),
  )
  const needed: unknown[] = workspaces.flatMap(({ id, path: folder, pendingMove }) => (id === active ? [folder, pendingMove?.to] : []))
  const [known, opened] = [all, needed].map((folders) => folders.filter((each) => typeof each === 'string'))
  return { all: known, needed: opened }
}

/** Returns undefined if there is no such file, or if it is damaged. */
function readStored(file: string): (Registry & { strange: unknown[] }) | undefined {
  try {
    const stored = StoredSchema.parse(JSON.parse(readFileSync(file, 'utf8')))
    const [known, strange] = [true, false].map((isKnown) =>
      stored.workspaces.filter((entry) => EntrySchema.safeParse(entry).success === isKnown),
    )
    return { ...stored, workspaces: known.map((entry) => EntrySchema.parse(entry)), strange }
  } catch {
    return undefined
  }
}

export const readRegistry = (userDataDir: string): Registry => readRegistryFile(userDataDir).registry

/** Puts the default workspace first and removes duplicate folders. */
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

/** Changes the registry under its lock. Use `changeRegistry` if you already hold the lock. */
export function updateRegistry({ userDataDir, change }: { userDataDir: string; change: RegistryChange }): Registry {
  return withRegistryLock(userDataDir, () => changeRegistry(userDataDir, change))
}

/** Like `updateRegistry`, for callers that hold the lock. */
export function changeRegistry(userDataDir: string, change: RegistryChange): Registry {
  const file = registryPath(userDataDir)
  const { isWhole, registry, strange } = readRegistryFile(userDataDir)
  const changed = normalize(change(registry), userDataDir)
  // Stored as relative paths, so that a copied user-data folder opens its own workspaces and not those of the original.
  const stored = mapPaths(changed, (absolute) => {
    const below = hostPathWithin(userDataDir, absolute)
    return below === null ? absolute : path.join('.', below.slice(1))
  })
  const ids = new Set<unknown>(stored.workspaces.map(({ id }) => id))
  const others = strange.filter((entry) => !isRecord(entry) || !ids.has(entry.id))
  const text = JSON.stringify({ ...stored, workspaces: [...stored.workspaces, ...others] }, null, 2)
  const keptAs = isWhole ? formerPath(userDataDir) : `${file}.unreadable-${Date.now()}`
  writeWholeFile(file, text, existsSync(file) ? keptAs : undefined)
  return changed
}

/**
 * Runs a function while no other process with this user-data folder can change the registry. If the lock isn't free in time, continues
 * without it, so that a launch is never blocked.
 */
export function withRegistryLock<Answer>(userDataDir: string, run: () => Answer): Answer {
  mkdirSync(userDataDir, { recursive: true })
  return withLockFile(`${registryPath(userDataDir)}.lock`, { waitMs: LOCK_WAIT_MS, lookEveryMs: LOCK_PAUSE_MS }, run)
}

/** Returns a new local id based on a folder's name. */
export function idForPath(registry: Registry, workspacePath: string): string {
  const base = path
    .basename(workspacePath)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 32)
    .replace(/^-|-$/g, '')
  return freeId(base || 'workspace', (id) => registry.workspaces.some((entry) => entry.id === id))
}

/** Returns the id itself, or the first free one with "-2", "-3" and so on. */
export function freeId(base: string, isTaken: (id: string) => boolean): string {
  let id = base
  for (let count = 2; isTaken(id); count++) id = `${base}-${count}`
  return id
}

/**
 * Returns the registry with this entry replacing the one with the same id, or added at the end. If it moves to where another workspace was,
 * that one gets its former place: two in one place would cost one of them its keys, and disks of the same name swap their places.
 */
export function withEntry(registry: Registry, entry: RegistryEntry): Registry {
  const before = registry.workspaces.find(({ id }) => id === entry.id)
  if (!before) return { ...registry, workspaces: [...registry.workspaces, entry] }
  const key = pathKey(entry.path)
  const hasMoved = key !== pathKey(before.path)
  const workspaces = registry.workspaces.map((old) => {
    if (old.id === entry.id) return entry
    return hasMoved && pathKey(old.path) === key ? { ...old, path: before.path } : old
  })
  return { ...registry, workspaces }
}

function mapPaths(registry: Registry, map: (spelled: string) => string): Registry {
  const workspaces = registry.workspaces.map((entry) => ({
    ...entry,
    path: map(entry.path),
    ...(entry.pendingMove && { pendingMove: { ...entry.pendingMove, from: map(entry.pendingMove.from) } }),
    ...(entry.copiedFrom !== undefined && { copiedFrom: map(entry.copiedFrom) }),
    ...(entry.unmoved && { unmoved: entry.unmoved.map((each) => ({ ...each, from: map(each.from) })) }),
  }))
  return { ...registry, workspaces }
}
