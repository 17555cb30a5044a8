import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { keepLatest } from '../../../../src/shared/keep-latest.ts'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import { pathModuleFor, THIS_SYSTEM, type PathSystem } from '../../../permissions/places/host-paths.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { accessAmongPlaces, accessByRules, heldPlaces, type Access, type HeldPlace } from '../held-places.ts'
import { lookAtDisk, proofHolds, recordingDisk, thisDisk, type DiskView, type LookAt, type Proof } from './recording-disk.ts'
import type { MxcPolicy } from './request.ts'

/** What a policy depends on besides a reach. */
type PolicyInputs = {
  /** Folders of installed programs, which all programs may read. */
  programs: readonly string[]
  platform: NodeJS.Platform
}

/** Windows itself, programs installed for all users, and the app. */
function installedPrograms(environment: Record<string, string | undefined> = process.env, app: string = process.execPath): string[] {
  const folders = ['SystemRoot', 'ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432', 'ProgramData'].flatMap(
    (name) => environment[name] ?? [],
  )
  return [...new Set([...folders, path.win32.dirname(app)])]
}

/**
 * The launcher's lists of paths for a reach. It isn't known how the launcher treats an open folder inside a closed one, or a read-only
 * folder inside a writable one. So if this matters for a folder, its entries are opened one by one, and anything created there later stays
 * closed.
 */
export function mxcPolicy(reach: NativeReach, disk: DiskView, { platform, programs }: PolicyInputs): MxcPolicy {
  const system: PathSystem = { platform, canonical: disk.real, linksOn: THIS_SYSTEM.linksOn }
  for (const folder of reach.readWrite) if (!disk.exists(folder)) disk.makeFolder(folder)
  const { home } = reach.rules
  const held = heldPlaces(
    { ...reach, readOnly: [...programs, ...reach.readOnly] },
    { system, list: (folder) => disk.list(folder).map((name) => ({ name })) },
  )
  // Every chat may look around in the home folder, even if no rule says so.
  const isHeld = held.some((place) => isSame(place.path, home))
  const places = isHeld ? held : byDepth([...held, { path: disk.real(home) ?? home, access: accessByRules(reach.rules, home, system) }])

  const lists: Record<'closed' | 'read' | 'write' | 'names', Set<string>> = {
    closed: new Set(),
    read: new Set(),
    write: new Set(),
    names: new Set(),
  }
  const isIn = (folder: string, place: string) => !isSame(folder, place) && isAtOrIn(folder, place, platform)
  const outermost = (inside: readonly HeldPlace[]) => inside.filter(({ path: at }) => !inside.some((other) => isIn(other.path, at)))
  const mayList = (folder: string) => reachOf(reach.rules, folder, 'list', system).level === 'allow'

  function open(folder: string, access: Access) {
    const inside = places.filter((place) => isIn(folder, place.path))
    if (access === 'closed') {
      const isWhole = inside.every((place) => place.access === 'closed')
      if (isWhole) lists.closed.add(folder)
      else {
        if (mayList(folder)) lists.names.add(folder)
        for (const place of outermost(inside)) open(place.path, place.access)
      }
      return
    }
    if (!disk.exists(folder)) return
    const closed = inside.filter((place) => place.access === 'closed')
    const isNarrower = access === 'write' && inside.some((place) => place.access === 'read')
    const isBroken = inside.some((place) => place.access !== 'closed' && closed.some((other) => isIn(other.path, place.path)))
    if (!isNarrower && !isBroken) {
      lists[access].add(folder)
      for (const place of outermost(inside)) open(place.path, place.access)
      return
    }
    lists.names.add(folder)
    for (const name of namesIn(folder)) {
      const entry = pathModuleFor(platform).join(folder, name)
      open(entry, accessAmongPlaces(places, entry, access, platform))
    }
  }
  function namesIn(folder: string) {
    try {
      return disk.list(folder)
    } catch {
      // A folder that can't be listed isn't opened.
      return []
    }
  }
  for (const place of outermost(places)) open(place.path, place.access)
  return {
    readwritePaths: [...lists.write],
    readonlyPaths: [...lists.read].filter((folder) => !lists.write.has(folder)),
    deniedPaths: [...lists.closed],
    enumeratePaths: [...lists.names],
  }

  function isSame(one: string, other: string) {
    return isAtOrIn(one, other, platform) && isAtOrIn(other, one, platform)
  }
  function byDepth(all: HeldPlace[]) {
    return all.toSorted((one, other) => one.path.length - other.path.length)
  }
}

/** Enough for the chats whose programs run at the same time, each with its own grants. */
const POLICIES_KEPT = 32
/** The most recently used is last. */
const kept = new Map<string, { policy: MxcPolicy; proof: Proof }>()

type PolicyOptions = { disk?: DiskView; lookAt?: LookAt; now?: number; inputs?: PolicyInputs }

/** The policy for a reach. It is reused as long as the parts of the disk that it depends on are unchanged. */
export function mxcPolicyFor(
  reach: NativeReach,
  {
    disk = thisDisk,
    inputs = { programs: installedPrograms(), platform: process.platform },
    lookAt = lookAtDisk,
    now = Date.now(),
  }: PolicyOptions = {},
): MxcPolicy {
  const { changeable, dangerouslyAllowEveryFolder, home, rules } = reach.rules
  const key = JSON.stringify([
    reach.readOnly,
    reach.readWrite,
    reach.unlessLinked,
    home,
    rules,
    dangerouslyAllowEveryFolder,
    changeable,
    inputs,
  ])
  const known = kept.get(key)
  kept.delete(key)
  if (known && proofHolds(known.proof, lookAt)) {
    kept.set(key, known)
    return known.policy
  }
  const recording = recordingDisk({ disk, lookAt, paths: pathModuleFor(inputs.platform), startedAt: now })
  const policy = mxcPolicy(reach, recording.disk, inputs)
  const proof = recording.proof()
  if (proof) keepLatest(kept, key, { policy, proof }, POLICIES_KEPT)
  return policy
}
