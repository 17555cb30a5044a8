import { isDeepStrictEqual } from 'node:util'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { z } from 'zod'
import { diskOf, keepsFileNumbers } from '../../base/disks/mounts.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { FileIdentitySchema, identityNow, isSameFileIdentity, isStillSameFile, type FileIdentity } from '../../base/files/identity.ts'
import { canonicalizeThroughMissing } from '../places/host-paths.ts'
import { placePaths } from '../places/places.ts'

// Rules name folders by their paths, and other programs rename folders. So the settings also note which folders the person closed.

const ClosedThingSchema = z.object({
  /** The path that the settings close. */
  path: z.string(),
  /** Where the folder was last seen, with links followed. */
  at: z.string(),
  identity: FileIdentitySchema,
  /** Where its disk is mounted. */
  disk: z.string().optional(),
})
export type ClosedThing = z.infer<typeof ClosedThingSchema>

/** A field of the settings file. */
const FIELD = 'closedThings'

export const closedThingsIn = (record: Record<string, unknown>): ClosedThing[] =>
  z
    .array(z.unknown())
    .catch([])
    .parse(record[FIELD])
    .flatMap((entry) => ClosedThingSchema.safeParse(entry).data ?? [])

/** The field to write with the settings: what lies at closed paths now, and what lay there and hasn't been found since. */
export function notedThings(record: Record<string, unknown>, settings: PermissionSettings): Record<string, unknown> {
  const known = closedThingsIn(record)
  const paths = closedPaths(settings)
  const there = paths.flatMap((closed) => thingAt(closed, known) ?? [])
  const isFound = ({ identity }: ClosedThing) => there.some((thing) => isStillSameFile(identity, thing.identity))
  const things = [...there, ...known.filter((thing) => paths.includes(thing.path) && !isFound(thing))]
  return withThings(things)
}

export const withThings = (things: readonly ClosedThing[]): Record<string, unknown> => ({ [FIELD]: things.length ? things : undefined })

export const isNoted = (record: Record<string, unknown>, settings: PermissionSettings): boolean =>
  isDeepStrictEqual(notedThings(record, settings)[FIELD] ?? [], closedThingsIn(record))

/** What its path doesn't lead to any more. A thing whose disk is away, doesn't answer or is hidden by another one isn't lost. */
export const lostThings = (things: readonly ClosedThing[]): ClosedThing[] =>
  things.filter((thing) => {
    if (isOnSilentDisk(thing.at)) return false
    if (isWhereSeen(thing)) return canonicalizeThroughMissing(thing.path) !== thing.at
    return seenAt(thing.at) !== undefined && diskOf(thing.at)?.at === thing.disk
  })

export const isWhereSeen = ({ at, identity }: ClosedThing): boolean => isStillSameFile(identity, seenAt(at) ?? null)

/** The folders that limit agents by the person's choice. */
function closedPaths({ folders, places }: PermissionSettings): string[] {
  const closed = folders.flatMap(({ isPassing, level, path }) => (level === 'allow' || isPassing ? [] : [path]))
  const isClosed = (id: string) => ['never', 'readOnly'].includes(places[id as keyof typeof places] ?? '')
  // Only then, because finding the places reads the disk.
  const ofPlaces = Object.keys(places).some(isClosed) ? placePaths().filter(({ id }) => isClosed(id)) : []
  return [...new Set([...closed, ...ofPlaces.flatMap(({ formerly = [], paths }) => [...paths, ...formerly])])]
}

function thingAt(closed: string, known: readonly ClosedThing[]): ClosedThing | undefined {
  const at = canonicalizeThroughMissing(closed)
  const identity = at !== null && !isOnSilentDisk(at) && seenAt(at)
  // Programs replace a file whenever they save it.
  if (!identity || identity.file) return undefined
  const same = known.find((thing) => thing.path === closed && thing.at === at && isSameFileIdentity(thing.identity, identity))
  if (same) return same
  const disk = diskOf(at)
  return keepsFileNumbers(disk) ? { path: closed, at, identity, ...(disk && { disk: disk.at }) } : undefined
}

/** Undefined if the app may not look there. */
function seenAt(at: string): FileIdentity | null | undefined {
  try {
    return identityNow(at)
  } catch {
    return undefined
  }
}
