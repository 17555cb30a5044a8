import { existsSync } from 'node:fs'
import path from 'node:path'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { holdChild, placeInHeldFolder, removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { mkdirSync, renameSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { toldTextNow } from '../../shell/file-system/told-text.ts'
import { writeInstructionsSync } from './agents-file.ts'
import { projectRecord, writeProjectRecords } from './project-records.ts'
import { PROJECT_ID_FILE_NAME, type Project } from './project.ts'
import { projectsFolderIn } from './read-projects.ts'

/** Readers ignore folders of this name. */
const MAKING_NAME = '.~new project'

/** Writes a project synchronously: its folder, its record and, unless `keepsWords` is set, its instructions. */
export function writeProjectSync(rootDir: string, device: DeviceId, project: Project, { keepsWords }: { keepsWords: boolean }): void {
  // Throws while the workspace's disk is missing, before a folder is created in its place.
  makeFolderInDataSync(workspaceLayout(rootDir).devicesDir)
  using projects = holdShared(rootDir, projectsFolderIn(rootDir), { make: true })
  // Creates a new folder completely. After a crash, one without its id would become another project.
  const isNew = !existsSync(projects.at(project.name))
  const place = placeInHeldFolder(projects, isNew ? MAKING_NAME : project.name)
  if (isNew) removeHeld(place.at)
  if (isNew) mkdirSync(place.at)
  using folder = holdChild(place)
  const known = textIn(path.join(folder.real, PROJECT_ID_FILE_NAME))
  if (known?.trim() !== project.id) replaceFileSync(folder.at(PROJECT_ID_FILE_NAME), `${project.id}\n`)
  if (!keepsWords) writeInstructionsSync(folder, project.instructions ?? '')
  if (isNew) renameSync(place.at, projects.at(project.name))
  // Comes last, so that a project whose folder couldn't be created isn't listed.
  writeProjectRecords(rootDir, device, [{ id: project.id, record: projectRecord(project) }])
}

function textIn(file: string): string | undefined {
  try {
    return toldTextNow(file)
  } catch {
    return undefined
  }
}
