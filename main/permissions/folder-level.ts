import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Level, PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { canonicalizeThroughMissing } from './places/host-paths.ts'
import { placePaths } from './places/places.ts'
import { closes } from './rules/reach.ts'

/**
 * The settings with a new level for one folder. If the folder is all of a built-in place, the level is set for that place, so that the list
 * never shows one folder twice with different levels.
 */
export function withFolderLevel(settings: PermissionSettings, folder: string, level: Level, now = new Date()): PermissionSettings {
  const isFolder = (other: string) => path.resolve(other) === path.resolve(folder)
  const place = placePaths().find(
    ({ closedUnlessAllowed, id, paths }) => id !== 'output' && paths.length === 1 && paths.every(isFolder) && !closedUnlessAllowed?.length,
  )
  if (place && place.id !== 'output') {
    const folders = settings.folders.filter((rule) => !isFolder(rule.path))
    return withPlaceLevel({ ...settings, folders }, place.id, level)
  }
  const hasRule = settings.folders.some((rule) => isFolder(rule.path))
  const folders = hasRule
    ? settings.folders.map((rule) => (isFolder(rule.path) ? { ...rule, level } : rule))
    : [...settings.folders, { addedAt: now, level, path: folder }]
  return takenBack({ ...settings, folders }, [folder], level)
}

export function withPlaceLevel(settings: PermissionSettings, id: keyof PermissionSettings['places'], level: Level): PermissionSettings {
  const folders = placePaths().find((place) => place.id === id)?.paths ?? []
  return takenBack({ ...settings, places: { ...settings.places, [id]: level } }, folders, level)
}

/** Closing a folder also revokes what chats were given in it before. Otherwise they would keep that access without the person noticing. */
function takenBack(settings: PermissionSettings, folders: readonly string[], level: Level): PermissionSettings {
  if (!closes(level)) return settings
  const spelled = (hostPath: string) => [hostPath, canonicalizeThroughMissing(hostPath) ?? hostPath]
  const closed = folders.flatMap(spelled)
  const isClosed = (hostPath: string) => spelled(hostPath).some((place) => closed.some((folder) => isAtOrIn(folder, place)))
  const chats = Object.entries(settings.chats).map(([id, held]) => {
    const grants = held.grants.filter((grant) => !isClosed(grant.path))
    return [id, { ...held, grants }] as const
  })
  const holding = chats.filter(([, { appGrants, denials, grants }]) => appGrants.length + denials.length + grants.length > 0)
  return { ...settings, chats: Object.fromEntries(holding) }
}
