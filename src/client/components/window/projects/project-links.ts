import { toast } from '../../ui/toast/index.ts'
import { openProjectDetails } from './project-modals.ts'

type NamedProject = { id: string; name: string; retired?: boolean }

/** The project that a link names, by its id or its name; none for one that was retired. */
export function projectOfLink<Project extends NamedProject>(projects: readonly Project[], name: string): Project | undefined {
  const active = projects.filter(({ retired }) => !retired)
  return active.find(({ id }) => id === name) ?? active.find((project) => project.name === name)
}

/** Opens the details of the project that a link names. */
export async function showProject(name: string, listProjects: () => Promise<readonly NamedProject[]>): Promise<void> {
  try {
    const project = projectOfLink(await listProjects(), name)
    if (project) openProjectDetails(project.id)
    else toast('No project at that address', { description: 'It may have been deleted, or the link is for another workspace.' })
  } catch (cause) {
    toast.error('Couldn’t open the project', { cause })
  }
}
