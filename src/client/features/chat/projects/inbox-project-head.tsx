/*
 * Draws the inbox header for one project: a back button, and beside it the project's mark and
 * name, which open its details. The back button doesn't wait for the lookup by id, so the person
 * can leave even when no project is found.
 */
import { ChevronLeft } from 'lucide-react'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { useProject } from './state/projects-query.ts'
import { useProjectPlaces } from './open-project.ts'
import { ProjectMark } from './mark/project-mark.tsx'
import { openProjectDetails } from './project-modals.ts'

/** The header of the inbox while it shows a single project, with the project's details and a way back. */
export function InboxProjectHead({ project: id }: { project: string }) {
  const project = useProject(id)
  const { leaveProject } = useProjectPlaces()
  // The min-w-0 here and on the name's button lets them shrink below the width of their text.
  // Without it a long name would push past the header instead of being truncated.
  return (
    <span className="flex min-w-0 items-center">
      <ToolbarTooltip label="Back to Inbox">
        <button
          className="grid h-7 w-5 shrink-0 place-items-center rounded-sm text-muted-foreground hover:bg-accent hover:text-foreground"
          onClick={leaveProject}
          type="button"
        >
          <ChevronLeft size={16} />
        </button>
      </ToolbarTooltip>
      {project && (
        <ToolbarTooltip label="View project details">
          <button
            className="flex h-7 min-w-0 items-center gap-1.5 rounded-sm px-1.5 text-sm font-semibold hover:bg-accent"
            onClick={() => openProjectDetails(project.id)}
            type="button"
          >
            <ProjectMark project={project} />
            <span className="truncate" dir="auto">
              {project.name}
            </span>
          </button>
        </ToolbarTooltip>
      )}
    </span>
  )
}
