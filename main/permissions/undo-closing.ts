import { isDeepStrictEqual } from 'node:util'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { givenPaths } from './grants/given.ts'
import { chatPermissionsIn } from './settings.ts'

/** The settings before and after the person closed a folder or a place. */
export type Closing = { before: PermissionSettings; after: PermissionSettings }

/** The folders and files that chats and projects lost by it. */
export function endedBy({ after, before }: Closing): string[] {
  const left = new Set(givenPaths(after))
  return [...new Set(givenPaths(before))].filter((given) => !left.has(given))
}

/** Takes only this change back. What the person has changed since stays. */
export function withoutClosing(now: PermissionSettings, { after, before }: Closing): PermissionSettings {
  const chats = Object.entries(before.chats).map(([id, { grants }]) => {
    const held = chatPermissionsIn(now, id)
    return [id, { ...held, grants: changedBack(held.grants, grants, chatPermissionsIn(after, id).grants, pathOf) }]
  })
  const projects = Object.entries(before.projects).map(([id, { folders }]) => [
    id,
    { folders: changedBack(now.projects[id]?.folders ?? [], folders, after.projects[id]?.folders ?? [], pathOf) },
  ])
  return {
    ...now,
    folders: changedBack(now.folders, before.folders, after.folders, pathOf),
    places: Object.fromEntries(
      changedBack(Object.entries(now.places), Object.entries(before.places), Object.entries(after.places), ([id]) => id),
    ),
    chats: { ...now.chats, ...Object.fromEntries(chats) },
    projects: { ...now.projects, ...Object.fromEntries(projects) },
  }
}

const pathOf = ({ path }: { path: string }) => path

/** `placeOf` tells which items are about the same place, of which there can be only one. */
function changedBack<Item>(now: readonly Item[], before: readonly Item[], after: readonly Item[], placeOf: (item: Item) => string): Item[] {
  const isIn = (list: readonly Item[], item: Item) => list.some((other) => isDeepStrictEqual(other, item))
  const left = now.filter((item) => isIn(before, item) || !isIn(after, item))
  const taken = new Set(left.map(placeOf))
  return [...left, ...before.filter((item) => !isIn(after, item) && !taken.has(placeOf(item)))]
}
