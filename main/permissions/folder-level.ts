import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Level, PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { withGiven } from './grants/given.ts'
import { canonicalizeThroughMissing } from './places/host-paths.ts'
import { placePaths } from './places/places.ts'
import { rulesFor } from './rules/folder-rules.ts'
import { closes, reachOf } from './rules/reach.ts'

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
  const { formerly = [], paths = [] } = placePaths().find((place) => place.id === id) ?? {}
  return takenBack({ ...settings, places: { ...settings.places, [id]: level } }, [...paths, ...formerly], level)
}

/**
 * Closing a folder also ends what chats and projects were given in it before. Otherwise they would keep that access without the person
 * noticing. Folders inside that have an open level of their own in the settings are still open to them.
 */
function takenBack(settings: PermissionSettings, folders: readonly string[], level: Level): PermissionSettings {
  if (!closes(level)) return settings
  const spelled = (hostPath: string) => [hostPath, canonicalizeThroughMissing(hostPath) ?? hostPath]
  const closed = folders.flatMap(spelled)
  const rules = rulesFor({ settings })
  const isOpen = ({ path: given }: { path: string }) =>
    !spelled(given).some((place) => closed.some((folder) => isAtOrIn(folder, place)) && reachOf(rules, place, 'write').level === 'never')
  return withGiven(settings, (given) => given.filter(isOpen))
}
