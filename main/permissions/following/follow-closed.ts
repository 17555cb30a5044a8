import { AsyncLocalStorage } from 'node:async_hooks'
import path from 'node:path'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { findByIdentity } from '../../base/files/found-by-identity.ts'
import { identityOf } from '../../base/files/identity.ts'
import { statsAt } from '../places/host-paths.ts'
import { permissionSettingsOf, readPermissionsFile, UnreadablePermissionsError } from '../settings.ts'
import { closedThingsIn, isNoted, isWhereSeen, lostThings, type ClosedThing } from './closed-things.ts'
import { changePermissions } from './follow-moves.ts'
import { permissionsAfter } from './permissions-after.ts'

/** Set while a change is made, which looks at the rules before and after it. */
const following = new AsyncLocalStorage<true>()

/**
 * Closes folders under their new names too, if another program has renamed them or a folder around them. Wait for this before rules are made.
 * The old name stays closed, and what was allowed doesn't follow.
 */
export async function followClosedThings(): Promise<void> {
  if (following.getStore() || isSettled()) return
  await inTurn('closed things', () => following.run(true, followNow))
}

async function followNow(): Promise<void> {
  const lost = lostThings(closedThingsIn(current().record)).map((thing) => ({ thing, state: stateAround(thing) }))
  const found: { from: string; to: string }[] = []
  for (const { thing } of lost) {
    const to = await findThing(thing)
    if (to !== undefined) found.push({ from: thing.path, to })
  }
  const now = current()
  if (found.length || !isNoted(now.record, now.settings))
    await changePermissions(
      (settings) => found.reduce((now, move) => permissionsAfter(now, { ...move, kind: 'copied', by: 'agent' }), { ...settings }),
      found.length > 0,
    )
  for (const { state, thing } of lost) searched.set(keyOf(thing), state)
}

/** The paths of closed folders that were moved, renamed or deleted, and not found again. */
export async function lostClosedPaths(): Promise<string[]> {
  await followClosedThings()
  return lostThings(closedThingsIn(current().record)).map((thing) => thing.path)
}

function isSettled(): boolean {
  const { record, settings } = current()
  return isNoted(record, settings) && lostThings(closedThingsIn(record)).every(isSearchedFor)
}

/** Nothing is noted in a file that can't be read. Until the person resets it, everything is closed. */
function current(): ReturnType<typeof readPermissionsFile> {
  try {
    return readPermissionsFile()
  } catch (error) {
    if (error instanceof UnreadablePermissionsError) return { record: {}, settings: permissionSettingsOf({}) }
    throw error
  }
}

/** The folders in which things were looked for, as they were then. No name in them can change without changing them. */
const searched = new Map<string, string>()
const keyOf = ({ at, identity }: ClosedThing) => `${identity.ino} ${at}`
const isSearchedFor = (thing: ClosedThing) => searched.get(keyOf(thing)) === stateAround(thing)

function stateAround({ at }: ClosedThing): string {
  const holder = nearestFolder(at)
  return `${holder} ${statsAt(holder)?.ctimeMs}`
}

async function findThing(thing: ClosedThing): Promise<string | undefined> {
  const { at, identity } = thing
  // A link that led there was renamed or changed.
  if (isWhereSeen(thing)) return at
  // The disk may have another number now.
  const { dev = identity.dev } = (await identityOf(nearestFolder(at)).catch(() => null)) ?? {}
  return findByIdentity({ ...identity, dev }, { was: at })
}

function nearestFolder(place: string): string {
  const folder = path.dirname(place)
  return folder === place || statsAt(folder) ? folder : nearestFolder(folder)
}
