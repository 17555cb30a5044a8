/*
 * Collects the `folders` values from project files and adds them to the permission settings in the
 * machine folder. The settings get the folders and a mark in one update, and only after that does
 * `stripKeySync` run on the project files, so an update that throws leaves those files as they
 * were. Once the mark is true, a run returns before it looks at any project.
 */
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { addedProjectFolders } from '../../permissions/grants/project-folders.ts'
import { permissionSettingsOf, permissionsFileIn } from '../../permissions/settings.ts'
import { TAKEN_OVER_MARK } from '../../permissions/taken-over.ts'
import { projectsFolderIn, readProjectsNow } from '../../projects/projects/read-projects.ts'
import type { UpgradeFacts } from '../facts.ts'
import { stripKeySync } from '../strip-key.ts'

type Given = Pick<UpgradeFacts, 'deviceId' | 'inAppData' | 'isFirstTimeHere' | 'machineDir' | 'now' | 'rootDir' | 'takesRights'>

/**
 * Moves the folders that an earlier version granted in projects' files to this computer's permissions. Runs once per computer. A workspace
 * from elsewhere names another computer's folders, so these are never opened here.
 */
export function moveProjectFolders(given: Given): { moved: number } {
  const { deviceId, inAppData, isFirstTimeHere, machineDir, now, rootDir, takesRights } = given
  const file = permissionsFileIn(machineDir)
  const read = readJsonRecordSync(file)
  // Stops before anything is written, so no mark is set and the next launch tries again.
  if (read.kind === 'unreadable') throw new Error(`${file} can't be read`, { cause: read.cause })
  if (read.kind === 'read' && read.record[TAKEN_OVER_MARK] === true) return { moved: 0 }
  // For a folder outside the app's data that is new here, this is false even with `takesRights`:
  // no project is read, but the mark is still set below, so later runs don't take its folders
  // either.
  const isTaken = takesRights && (inAppData || !isFirstTimeHere)
  const projects = isTaken ? readProjectsNow(rootDir, DeviceIdSchema.parse(deviceId)) : []
  const listed = projects.flatMap(({ id, name, others }) => {
    const folders = others?.get('folders')
    // A project whose `folders` has no usable path stays listed with an empty array, so its file
    // is still stripped, though it adds nothing and isn't counted as moved.
    return folders ? [{ id, name, folders: pathsIn(folders.value) }] : []
  })
  updateJsonRecordSync(file, (record) => {
    const at = new Date(now())
    const held = permissionSettingsOf(record).projects
    const added = listed.reduce((all, { folders, id }) => (folders.length ? addedProjectFolders(all, id, folders, at) : all), held)
    return { ...(listed.length && { projects: added }), [TAKEN_OVER_MARK]: true }
  })
  for (const { name } of listed) stripKeySync(path.join(projectsFolderIn(rootDir), name, PROJECT_FILE_NAME))
  return { moved: listed.filter(({ folders }) => folders.length).length }
}

/** Other programs' fields are kept as raw text, so convert them to plain values first. */
function pathsIn(value: unknown): string[] {
  // `JSON.stringify` returns undefined for undefined, which `JSON.parse` would reject, so 'null'
  // stands in and ends as an empty list.
  const plain: unknown = JSON.parse(JSON.stringify(value) ?? 'null')
  const entries = Array.isArray(plain) ? plain : [plain]
  return entries.flatMap((entry: unknown) => {
    // An entry is a path or an object with a `path`: on POSIX, `['/a', { path: '/b' }, 'c']` gives
    // `['/a', '/b']`, because relative paths are dropped.
    const place = typeof entry === 'object' && entry !== null && 'path' in entry ? entry.path : entry
    return typeof place === 'string' && path.isAbsolute(place) ? [place] : []
  })
}
