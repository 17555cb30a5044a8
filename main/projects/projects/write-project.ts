import { existsSync, mkdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { holdChild, placeIn, removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { toldTextNow } from '../../shell/file-system/told-text.ts'
import { writeInstructionsSync } from './agents-file.ts'
import { recordOf, writeProjectRecords } from './project-records.ts'
import { PROJECT_ID_FILE_NAME, type Project } from './project.ts'
import { projectsFolderIn } from './read-projects.ts'

/** No reader takes a folder of such a name for a project. */
const MAKING_NAME = '.~new project'

/** Writes a project at once: its folder, its instructions unless they are to be left alone, and its record. */
export function writeProjectSync(rootDir: string, device: DeviceId, project: Project, { keepsWords }: { keepsWords: boolean }): void {
  // Fails while the disk of the workspace is gone, before a folder is made in its place.
  makeFolderInDataSync(workspaceLayout(rootDir).devicesDir)
  using projects = holdShared(rootDir, projectsFolderIn(rootDir), { make: true })
  // A new folder comes whole: one without its id, as a crash could leave it, would become another project.
  const isNew = !existsSync(projects.at(project.name))
  const place = placeIn(projects, isNew ? MAKING_NAME : project.name)
  if (isNew) removeHeld(place.at)
  if (isNew) mkdirSync(place.at)
  using folder = holdChild(place)
  const known = textIn(path.join(folder.real, PROJECT_ID_FILE_NAME))
  if (known?.trim() !== project.id) replaceFileSync(folder.at(PROJECT_ID_FILE_NAME), `${project.id}\n`)
  if (!keepsWords) writeInstructionsSync(folder, project.instructions ?? '')
  if (isNew) renameSync(place.at, projects.at(project.name))
  // Last: a project whose folder could not be made must not be listed as if it were there.
  writeProjectRecords(rootDir, device, [{ id: project.id, record: recordOf(project) }])
}

function textIn(file: string): string | undefined {
  try {
    return toldTextNow(file)
  } catch {
    // Missing, or to be written anew.
    return undefined
  }
}
