import { existsSync, lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { trashThing } from '../files/actions/trash/trash-thing.ts'
import { heldBelow, reachOf } from '../permissions/rules/reach.ts'
import type { Layout } from '../shell/contracts.ts'
import type { Removal } from '../shell/launch/removals.ts'
import { sessionLayout } from '../shell/paths/session-layout.ts'
import { noteTrashed } from './originals.ts'
import { realPathOfEntry } from './places/turn-places.ts'

/**
 * Puts something that an agent removes into the trash, from which the reply's Undo brings it back. What is in the chat's own folders, what
 * the chat may not change, and what no trash takes is left to whoever removes it.
 */
export function trashRemovedBy(of: OfSession): (hostPath: string) => Promise<Removal> {
  let known: Promise<Layout> | undefined
  return async (hostPath) => {
    const layout = await (known ??= sessionLayout(of))
    return remove(realPathOfEntry(hostPath), { layout, of })
  }
}

async function remove(place: string, removing: { layout: Layout; of: OfSession }): Promise<Removal> {
  const { layout, of } = removing
  const { rules } = layout
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem || isOwn(layout, place)) return 'left'
  if (reachOf(rules, place, 'write').level !== 'allow' || !lstatSync(place, { throwIfNoEntry: false })) return 'left'
  if (heldBelow(rules, place).some(({ at }) => existsSync(at))) return 'kept'
  // Programs hold on to a folder that was opened to them, and would go on writing to it in the trash.
  if (rules.rules.some((rule) => realPathOfEntry(rule.path) === place) && lstatSync(place).isDirectory()) {
    const inside: Removal[] = []
    for (const name of await readdir(place)) inside.push(await remove(path.join(place, name), removing))
    return inside.includes('kept') ? 'kept' : 'left'
  }
  try {
    const { trashed } = await trashThing(place, {
      by: 'agent',
      environment: process.env,
      home: os.homedir(),
      moveToTrash: trashItem,
      platform: process.platform,
      userId: process.getuid?.() ?? null,
    })
    if (trashed !== null) await noteTrashed(of.sessionId, { from: place, to: trashed })
    return 'trashed'
  } catch (error) {
    if (noTrashIn(error)) return 'left'
    throw error
  }
}

/** Whether something is the chat's, or only there for a while. A folder that was opened to the chat may lie in one for such things. */
function isOwn({ chat, folders, ownTemp, temp, tools }: Layout, place: string): boolean {
  const own = [chat, ...temp].map(({ hostRoot }) => hostRoot).concat(Object.values(tools ?? {}), ownTemp ?? [])
  const innermost = (all: readonly string[]) => Math.max(0, ...all.filter((folder) => isAtOrIn(folder, place)).map(({ length }) => length))
  return innermost(own) > innermost(folders.map(({ hostRoot }) => hostRoot))
}
