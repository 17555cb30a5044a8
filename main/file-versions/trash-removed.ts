import { existsSync, lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { atPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { trashThing } from '../files/actions/trash/trash-thing.ts'
import { heldBelow, reachOf } from '../permissions/rules/reach.ts'
import type { Layout } from '../shell/contracts.ts'
import type { Removal } from '../shell/launch/removals.ts'
import { sessionLayout } from '../shell/paths/session-layout.ts'
import { noteTrashed } from './originals.ts'
import { realPathOfEntry } from './places/on-disk.ts'

/**
 * Puts something that an agent removes into the trash, from which the reply's Undo brings it back. What is in the chat's own folders, what
 * the chat may not change, and what no trash takes is left to whoever removes it.
 */
export function trashRemovedBy(of: OfSession): (hostPaths: readonly string[], wereAt?: ReadonlyMap<string, string>) => Promise<Removal[]> {
  let known: Promise<Layout> | undefined
  return async (hostPaths, wereAt = new Map()) => {
    const layout = await (known ??= sessionLayout(of))
    const trashed: Trashed[] = []
    const removals = await fewAtOnce(hostPaths, REMOVED_AT_ONCE, (each) => remove(realPathOfEntry(each), { layout, trashed }))
    // Each note looks at all earlier ones, so thousands of things are noted together.
    const before = new Map(Array.from(wereAt, ([at, from]) => [realPathOfEntry(at), realPathOfEntry(from)]))
    await noteTrashed(
      of.sessionId,
      trashed.map(({ from, to }) => ({ from: before.get(from) ?? from, to })),
    )
    return removals
  }
}

const REMOVED_AT_ONCE = 8

type Trashed = { from: string; to: string }
type Removing = { layout: Layout; trashed: Trashed[] }

async function remove(place: string, removing: Removing): Promise<Removal> {
  const { layout, trashed } = removing
  const { rules } = layout
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem) return 'left'
  if (isOwn(layout, place)) {
    const isAround = layout.folders.some(({ hostRoot }) => existsSync(hostRoot) && isAtOrIn(place, realPathOfEntry(hostRoot)))
    return isAround ? removeInside(place, removing) : 'left'
  }
  if (reachOf(rules, place, 'write').level !== 'allow') return 'left'
  const stats = lstatSync(place, { throwIfNoEntry: false })
  if (!stats) return place.includes(NOT_TEXT) ? 'failed' : 'left'
  if (heldBelow(rules, place).some(({ at }) => existsSync(at))) return 'kept'
  // Programs hold on to a folder that was opened to them, and would go on writing to it in the trash.
  if (stats.isDirectory() && rules.rules.some((rule) => realPathOfEntry(rule.path) === place)) return removeInside(place, removing)
  try {
    const judge = (real: string) => {
      if (real !== place) throw withCode('ELOOP', `${place} is elsewhere by now`)
    }
    const { trashed: to } = await atPlace(place, { follow: false, judge }, (thing) =>
      trashThing(thing, {
        by: 'agent',
        environment: process.env,
        home: os.homedir(),
        moveToTrash: trashItem,
        platform: process.platform,
        userId: process.getuid?.() ?? null,
      }),
    )
    if (to !== null) trashed.push({ from: place, to })
    return 'trashed'
  } catch (error) {
    // The command may name a thing twice, or the folder around it too.
    if (!lstatSync(place, { throwIfNoEntry: false })) return 'left'
    // A full disk has a trash, and only the person may decide to do without it.
    return noTrashIn(error) && !isDiskFull(error) ? 'left' : 'failed'
  }
}

async function removeInside(folder: string, removing: Removing): Promise<Removal> {
  const inside = new Set<Removal>()
  for (const name of await readdir(folder)) inside.add(await remove(path.join(folder, name), removing))
  return inside.has('failed') ? 'failed' : inside.has('kept') ? 'kept' : 'left'
}

/** Stands in a path for bytes that aren't UTF-8. The app can't open such a path. */
const NOT_TEXT = '\uFFFD'

/** Whether something is the chat's, or only there for a while. A folder that was opened to the chat may lie in one for such things. */
function isOwn({ chat, folders, ownTemp, temp, tools }: Layout, place: string): boolean {
  const own = [chat, ...temp].map(({ hostRoot }) => hostRoot).concat(Object.values(tools ?? {}), ownTemp ?? [])
  const innermost = (all: readonly string[]) => Math.max(0, ...all.filter((folder) => isAtOrIn(folder, place)).map(({ length }) => length))
  return innermost(own) > innermost(folders.map(({ hostRoot }) => hostRoot))
}
