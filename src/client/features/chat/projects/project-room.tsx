/*
 * Renders a project's header, tinted in its colour, with controls for its icon, its name and its
 * details. The parts save in different ways: a picked icon goes straight to the server through
 * updateProject, while the name button is handed to the caller, whose picker decides what choosing
 * another project does. The details button only sets the atom that the mounted dialog listens to.
 */
import { useQueryClient } from '@tanstack/react-query'
import { ChevronDown, Ellipsis } from 'lucide-react'
import type { ReactNode } from 'react'
import { updateProject } from './state/project-actions.ts'
import { projectColor, projectTint } from './state/project-colors.ts'
import type { ListedProject } from './state/projects-query.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { MarkPicker } from './mark/mark-picker.tsx'
import { ProjectMark } from './mark/project-mark.tsx'
import { openProjectDetails } from './project-modals.ts'

type ProjectRoomProps = {
  project: ListedProject
  /** Wraps the name in a picker for another project. */
  choosing: (name: ReactNode) => ReactNode
}

/** Shown above a new chat that belongs to a project. */
export function ProjectRoom({ choosing, project }: ProjectRoomProps) {
  // updateProject writes the server's answer into the project list of this client, so a new mark
  // shows only after the save. If the request fails, the list stays as it was and the toast tells
  // why.
  const client = useQueryClient()
  // The picked change is spread after the id, so it must not carry an id of its own, which would
  // replace this one.
  return (
    <header
      className="tint mx-auto mb-3 flex w-[min(var(--transcript-column)+26px,100%-24px)] items-center gap-3 rounded-xl bg-tint-surface p-3 select-none"
      style={projectTint(projectColor(project))}
    >
      <MarkPicker
        onPick={(change) =>
          void updateProject(client, { id: project.id, ...change }).catch((cause: unknown) =>
            toast.error('Couldn’t save the project', { cause }),
          )
        }
        project={project}
      >
        <button aria-label="Change the icon" className="shrink-0 rounded-lg" type="button">
          <ProjectMark className="bg-card" project={project} size="room" />
        </button>
      </MarkPicker>
      <div className="min-w-0 flex-1">
        <h1 className="flex min-w-0 text-lg font-semibold text-tint-ink">
          {choosing(
            <button
              className="-mx-1 flex min-w-0 items-center gap-1 rounded-sm px-1 hover:bg-card/60"
              title="Choose a project"
              type="button"
            >
              <span className="truncate" dir="auto">
                {project.name}
              </span>
              <ChevronDown className="shrink-0" size={14} />
            </button>,
          )}
        </h1>
        <p className="text-sm">New chats here go into this project.</p>
      </div>
      <button
        aria-label="View project details"
        className="grid size-8 shrink-0 place-items-center rounded-md text-tint-ink hover:bg-card/60"
        onClick={() => openProjectDetails(project.id)}
        type="button"
      >
        <Ellipsis size={18} />
      </button>
    </header>
  )
}
