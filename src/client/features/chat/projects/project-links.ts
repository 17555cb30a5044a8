/*
 * Turns the project name in a link into an open details dialog, with a toast for a name that
 * matches nothing or for a failure.
 */
import { projectOfLink, type NamedProject } from '@tesselwick/shared/project-names.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { openProjectDetails } from './project-modals.ts'

/** Opens the details of the project that a link names. */
export async function showProject(name: string, listProjects: () => Promise<readonly NamedProject[]>): Promise<void> {
  try {
    // Awaited inside the try, so that a list that fails to load ends in the error toast too.
    const project = projectOfLink(await listProjects(), name)
    if (project) openProjectDetails(project.id)
    else toast('No project at that address', { description: 'It may have been deleted, or the link is for another Tesselwick folder.' })
  } catch (cause) {
    toast.error('Couldn’t open the project', { cause })
  }
}
