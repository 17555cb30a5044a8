import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { readJsonRecordSync, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { closedThingsIn, withThings } from './following/closed-things.ts'
import { canonicalizeThroughMissing, entriesNow } from './places/host-paths.ts'
import { placePaths } from './places/places.ts'
import { foldersAreTold } from './places/told-folders.ts'
import { closes } from './rules/reach.ts'
import { permissionSettingsOf, permissionsFileIn } from './settings.ts'

/**
 * Lets a workspace that this computer opens for the first time begin with the folders and places that the person closed in its others, except
 * those around the workspace itself. Nothing that was allowed is taken over. Call this before any agent starts.
 */
export async function beginClosed(): Promise<void> {
  const { rootDir, workspaceMachineDir } = getWorkspaceConfig()
  const machines = path.dirname(workspaceMachineDir)
  const others = entriesNow(machines).flatMap(({ name }) =>
    name === path.basename(workspaceMachineDir) ? [] : (settingsIn(path.join(machines, name)) ?? []),
  )
  if (!others.length) return
  // If the system doesn't answer, the folders are where they usually are.
  await foldersAreTold().catch(() => {})
  const real = (place: string) => canonicalizeThroughMissing(place) ?? place
  const isAround = (place: string) => isAtOrIn(place, rootDir) || isAtOrIn(real(place), real(rootDir))

  const folders = new Map<string, PermissionSettings['folders'][number]>()
  const places: PermissionSettings['places'] = {}
  const found = others.some((settings) => Object.keys(settings.places).length) ? placePaths() : []
  for (const settings of others) {
    for (const rule of settings.folders)
      if (closes(rule.level) && !rule.isPassing && !isAround(rule.path) && folders.get(rule.path)?.level !== 'never')
        folders.set(rule.path, rule)
    for (const { id, paths } of found) {
      const level = id === 'output' ? undefined : settings.places[id]
      if (id !== 'output' && level && closes(level) && places[id] !== 'never' && !paths.some(isAround)) places[id] = level
    }
  }
  if (!folders.size && !Object.keys(places).length) return
  const things = others.flatMap((settings) => settings.things).filter(({ path: closed }) => folders.has(closed))
  await updateJsonRecord(permissionsFileIn(workspaceMachineDir), () => ({ folders: [...folders.values()], places, ...withThings(things) }))
}

function settingsIn(machineDir: string) {
  const read = readJsonRecordSync(permissionsFileIn(machineDir))
  if (read.kind !== 'read') return undefined
  try {
    return { ...permissionSettingsOf(read.record), things: closedThingsIn(read.record) }
  } catch {
    return undefined // The person has yet to reset them.
  }
}
