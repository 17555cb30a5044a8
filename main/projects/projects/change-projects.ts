import { realpathSync } from 'node:fs'
import path from 'node:path'
import { foldCase, folderSafeName } from '@tesselwick/shared/folder-names.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { nameProblem } from '@tesselwick/shared/project-names.ts'
import { readdirSync, renameSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { moving } from '../../base/files/moves.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { newProjectId } from './project-id.ts'
import { readProjectRecordsNow } from './project-records.ts'
import type { Project } from './project.ts'
import { projectsFolderIn, readProjectsNow } from './read-projects.ts'
import { writeProjectSync } from './write-project.ts'

// Changes are synchronous, so that no two in this process overlap.

/** A name that was refused. The message is for whoever chose it. */
export class ProjectNameError extends Error {
  override name = 'ProjectNameError'
}

/** A change to a project that can't be read now. The message is for whoever wants it. */
export class UnreadProjectError extends Error {
  override name = 'UnreadProjectError'
}

/** Writing could replace what nobody has read. */
export function requireRead({ name, unread }: Pick<Project, 'name' | 'unread'>): void {
  if (unread) throw new UnreadProjectError(`The files of “${name}” can’t be read right now, so nothing about it can be changed.`)
}

type NewProject = Pick<Project, 'about' | 'color' | 'emoji' | 'icon' | 'instructions' | 'name'>
export type ProjectChange = Partial<NewProject> & { retired?: boolean }
type CreatedProject = { was: 'in use' | 'new' | 'retired'; project: Project }

const root = () => getWorkspaceConfig().rootDir
const holdProjects = () => holdShared(root(), projectsFolderIn(root()))
const isCalled = (name: string) => (project: Project) => foldCase(project.name) === foldCase(name)

function checkedName(given: string, others: readonly Project[]): string {
  const problem = nameProblem(
    given,
    others.map(({ name }) => name),
  )
  if (problem) throw new ProjectNameError(problem)
  return given.trim().normalize('NFC')
}

/** A project has either an emoji or an icon. An empty value removes it. */
function markOf(change: Pick<ProjectChange, 'emoji' | 'icon'>, before: Pick<Project, 'emoji' | 'icon'>): Pick<Project, 'emoji' | 'icon'> {
  if (change.emoji) return { emoji: change.emoji, icon: undefined }
  if (change.icon) return { emoji: undefined, icon: change.icon }
  return { emoji: change.emoji ?? before.emoji, icon: change.icon ?? before.icon }
}

/** Creates a project. If a retired one has that name, it is brought back with its instructions; one in use is returned unchanged. */
export function createProjectNow({ name: given, ...wanted }: NewProject): CreatedProject {
  const name = checkedName(given, [])
  const instructions = wanted.instructions?.trim()
  const projects = readProjectsNow(root())
  const existing = projects.find(isCalled(name))
  if (existing && !existing.retired) return { was: 'in use', project: existing }
  if (existing) {
    requireRead(existing)
    const { retired: _, ...before } = existing
    const project: Project = {
      ...before,
      about: wanted.about || before.about,
      color: wanted.color || before.color,
      ...markOf({ emoji: wanted.emoji || undefined, icon: wanted.icon || undefined }, before),
      ...(instructions && { instructions }),
    }
    write(project, { keepsWords: !instructions })
    publisher.publish('project.putBack', { id: project.id })
    return { was: 'retired', project }
  }
  const records = readProjectRecordsNow(root())
  const project: Project = {
    about: wanted.about,
    color: wanted.color,
    ...markOf(wanted, {}),
    ...(instructions && { instructions }),
    created: new Date(Math.floor(Date.now() / 1000) * 1000),
    id: newProjectId(name, (id) => records.has(id) || projects.some((other) => other.id === id)),
    name,
  }
  write(project, { keepsWords: !instructions })
  return { was: 'new', project }
}

/** Returns false if the project doesn't exist. Throws `ProjectNameError` for an invalid name. */
export function updateProjectNow(id: string, change: ProjectChange): boolean {
  const projects = readProjectsNow(root())
  const before = projects.find((project) => project.id === id)
  if (!before) return false
  requireRead(before)
  const others = projects.filter((project) => project.id !== id && !project.retired)
  const name = change.name === undefined || change.name === before.name ? before.name : checkedName(change.name, others)
  if (name !== before.name) renameFolder(before.name, name)
  const instructions = change.instructions?.trim()
  write(
    {
      ...before,
      about: change.about ?? before.about,
      color: change.color ?? before.color,
      ...markOf(change, before),
      instructions: instructions ?? before.instructions,
      name,
      retired: (change.retired ?? before.retired) || undefined,
    },
    { keepsWords: instructions === undefined },
  )
  if (before.retired && change.retired === false) publisher.publish('project.putBack', { id })
  return true
}

/**
 * Runs a change of a project around which everything that follows moves learns of the folder's new name, if it gets one. A retired project,
 * which nobody can see, gives up that name: its folder gets a number.
 */
export async function followingRename<Answer>(id: string, name: string | undefined, change: () => Answer): Promise<Answer> {
  const projects = readProjectsNow(root())
  const before = projects.find((project) => project.id === id)
  if (!before || name === undefined || nameProblem(name, [])) return change()
  const wanted = name.trim().normalize('NFC')
  const folder = realpathSync.native(projectsFolderIn(root()))
  const renaming = <Done>(from: string, to: string, work: () => Done) =>
    moving({ from: path.join(folder, from), to: path.join(folder, to), kind: 'moved', by: 'person' }, async () => work())
  const holder = projects.find((project) => project.retired && project.id !== id && isCalled(wanted)(project))
  if (holder) {
    const free = unusedProjectName(holder.name, namesOfProjects())
    await renaming(holder.name, free, () => renameFolder(holder.name, free))
    tellOfChange()
  }
  return renaming(before.name, wanted, change)
}

function namesOfProjects(): string[] {
  using projects = holdProjects()
  return readdirSync(projects)
}

/** Checks for an existing entry first: the disk may ignore case, or there may be a file of the new name. */
function renameFolder(from: string, to: string) {
  using projects = holdProjects()
  const taken = readdirSync(projects).find((entry) => foldCase(entry) === foldCase(to) && foldCase(entry) !== foldCase(from))
  if (taken) throw new ProjectNameError(`There is already something called “${taken}” among the projects’ folders`)
  renameSync(projects.at(from), projects.at(to))
}

function write(project: Project, how: { keepsWords: boolean }) {
  writeProjectSync(root(), thisDevice(), project, how)
  tellOfChange()
}

const tellOfChange = () => publisher.publish('projects.changed', null)

const NUMBERED_MAX = 24

/** An unused name for an imported project: "Trips", or else "Trips 2" and so on. */
export function unusedProjectName(raw: string, taken: readonly string[]): string {
  const base = folderSafeName(raw, 'Project')
  const keys = new Set(taken.map(foldCase))
  for (let number = 1; ; number++) {
    const suffix = number === 1 ? '' : ` ${number}`
    const name = number === 1 ? base : `${base.slice(0, NUMBERED_MAX - suffix.length).trimEnd()}${suffix}`
    if (!keys.has(foldCase(name))) return name
  }
}
