import { statSync } from 'node:fs'
import path from 'node:path'
import { foldCase, folderSafeName } from '@tesselwick/shared/folder-names.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { readStamp } from '../../../draft-files/utc-stamp.ts'
import { unusedProjectName } from '../../../projects/projects/change-projects.ts'
import type { Project } from '../../../projects/projects/project.ts'
import { writeProjectSync } from '../../../projects/projects/write-project.ts'
import { readNow } from '../../read-now.ts'
import { readDirs } from '../../entries.ts'
import { PROJECT_INSTRUCTIONS_FILE_NAME, PROJECTS_DIR_NAME, SETTINGS_FILE_NAME } from '../../old-names.ts'
import { legacyProjectId, legacyProjectsDir, setAsideProjectsDir } from '../projects-of-1x.ts'
import { attachedFolders, type AttachedFolder } from './grants.ts'

export type LegacyProject = {
  id: string
  name: string
  emoji?: string
  instructions: string
  /** Why the instructions couldn't be read. The project is there without them until they can. */
  unread?: Error
  createdAt: number
  folders: AttachedFolder[]
  /** The project's folder. */
  source: string
}

const LEADING_EMOJI = /^\p{RGI_Emoji}/v

/** Returns every project of version 1: first those that haven't been converted yet, then the others. */
export function readLegacyProjects(rootDir: string): LegacyProject[] {
  const folders = [legacyProjectsDir(rootDir), setAsideProjectsDir(rootDir)]
  return folders.flatMap((folder) => readDirs(folder).flatMap((name) => readLegacyProject(path.join(folder, name)) ?? []))
}

function readLegacyProject(source: string): LegacyProject | undefined {
  const id = legacyProjectId(source)
  const settings = readJsonRecordSync(path.join(source, PRIVATE_FOLDER_NAME, SETTINGS_FILE_NAME))
  if (id === undefined || settings.kind !== 'read') return undefined
  const folder = path.basename(source).normalize('NFC')
  const emoji = LEADING_EMOJI.exec(folder)?.[0]
  const { birthtimeMs, mtimeMs } = statSync(source)
  const createdAt = readStamp(settings.record.createdAt)?.getTime() ?? (birthtimeMs || mtimeMs)
  return {
    id,
    name: folderSafeName(folder.slice(emoji?.length ?? 0), folder),
    ...(emoji && { emoji }),
    ...readInstructions(path.join(source, PROJECT_INSTRUCTIONS_FILE_NAME)),
    createdAt,
    folders: attachedFolders(settings.record.folders, new Date(createdAt)),
    source,
  }
}

function readInstructions(file: string): Pick<LegacyProject, 'instructions' | 'unread'> {
  try {
    return { instructions: readNow(file)?.trim() ?? '' }
  } catch (error) {
    return { instructions: '', unread: error as Error }
  }
}

type Joining = {
  device: DeviceId
  legacy: LegacyProject
  /** The ids of all projects of version 1. */
  legacyIds: ReadonlySet<string>
  /** The current projects. New ones are added to this list. */
  projects: Project[]
  rootDir: string
}

/** Returns the project that continues one of version 1, and creates it if there is none. Calling it twice has no further effect. */
export function projectForLegacy({ device, legacy, legacyIds, projects, rootDir }: Joining): { id: string; isNew: boolean } {
  const { createdAt, emoji, id, instructions, name, source } = legacy
  const created = new Date(Math.floor(createdAt / 1000) * 1000)
  const write = (project: Project, keepsWords: boolean) => writeProjectSync(rootDir, device, project, { keepsWords })
  const own = projects.find((project) => project.id === id || project.legacyId === id)
  const found =
    own ??
    projects.find(
      (project) => !legacyIds.has(project.id) && !project.legacyId && !project.retired && foldCase(project.name) === foldCase(name),
    )
  if (found) {
    const body = found.instructions?.trim() ?? ''
    const isAdded = instructions !== '' && !body.includes(instructions)
    // A launch that was interrupted while creating the project left only a folder with its id.
    const isHalfMade = found.id === id && path.dirname(source) === legacyProjectsDir(rootDir)
    if (isAdded || isHalfMade || !own) {
      const joined: Project = {
        ...found,
        ...(isHalfMade && { created, ...(!found.icon && { emoji: found.emoji ?? emoji }) }),
        ...(isAdded && { instructions: body ? `${body}\n\n${instructions}` : instructions }),
        ...(found.id !== id && !found.legacyId && { legacyId: id }),
      }
      write(joined, !isAdded)
      projects.splice(projects.indexOf(found), 1, joined)
    }
    return { id: found.id, isNew: false }
  }
  // The betas' projects still have to move out of the data folder, so leave their names free.
  const waiting = readDirs(path.join(workspaceLayout(rootDir).dataDir, PROJECTS_DIR_NAME))
  const made: Project = {
    created,
    ...(emoji && { emoji }),
    id,
    ...(instructions && { instructions }),
    name: unusedProjectName(name, [...projects.map((project) => project.name), ...waiting]),
  }
  write(made, !instructions)
  projects.push(made)
  return { id, isNew: true }
}
