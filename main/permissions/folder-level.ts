import path from 'node:path'
import type { Level, PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { placePaths } from './places/places.ts'

/**
 * The settings with one folder at a new level. A folder that is a built-in place whole takes it as the place's
 * level, so that the list never shows one folder twice with two answers.
 */
export function withFolderLevel(settings: PermissionSettings, folder: string, level: Level, now = new Date()): PermissionSettings {
  const isFolder = (other: string) => path.resolve(other) === path.resolve(folder)
  const place = placePaths().find(
    ({ closedUnlessAllowed, id, paths }) => id !== 'output' && paths.length === 1 && paths.every(isFolder) && !closedUnlessAllowed?.length,
  )
  if (place) {
    const folders = settings.folders.filter((rule) => !isFolder(rule.path))
    return { ...settings, folders, places: { ...settings.places, [place.id]: level } }
  }
  const hasRule = settings.folders.some((rule) => isFolder(rule.path))
  return {
    ...settings,
    folders: hasRule
      ? settings.folders.map((rule) => (isFolder(rule.path) ? { ...rule, level } : rule))
      : [...settings.folders, { addedAt: now, level, path: folder }],
  }
}
