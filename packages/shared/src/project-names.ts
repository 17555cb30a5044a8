import { foldCase, folderNameProblem, isSameName, unfitForFolderName } from './folder-names.ts'

/** Why a project can't have this name, or nothing. `others` are the names of the other projects. */
export function nameProblem(given: string, others: readonly string[]): string | undefined {
  const name = given.trim()
  const unfit = unfitForFolderName(name)
  if (unfit) return `A project name can't contain ${unfit}`
  if (/^\.|\.$/.test(name)) return "A project name can't start or end with a period"
  const taken = others.find((other) => foldCase(other) === foldCase(name))
  if (taken !== undefined) return `There is already a project called “${taken}”`
  return folderNameProblem(name, 'Project')
}

export type NamedProject = { id: string; name: string; retired?: boolean }

/** The project that a link names by id or by name. Nothing for a retired project. */
export function projectOfLink<Project extends NamedProject>(projects: readonly Project[], name: string): Project | undefined {
  const active = projects.filter(({ retired }) => !retired)
  return active.find(({ id }) => id === name) ?? active.find((project) => isSameName(project.name, name))
}
