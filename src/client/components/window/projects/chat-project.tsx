/*
 * Shows the project of an existing chat, as a mark in a list row and as a picker at the chat's
 * head. Both look the id up through `useProject`; a pick goes to `setChatProject`, or to
 * `askForNewProject` when the project is yet to be made.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { setChatProject } from '../../../lib/projects/project-actions.ts'
import { useProject } from '../../../lib/projects/projects-query.ts'
import { ProjectMark, ProjectPill } from './mark/project-mark.tsx'
import { AddProjectChip, ProjectPicker } from './project-picker.tsx'
import { askForNewProject } from './project-modals.ts'

/** The mark of the project that a listed chat is filed under. */
export function RowProject({ project: id }: { project: string }) {
  const project = useProject(id)
  // Draws nothing while the id leads to no project. A retired one is dimmed, not hidden.
  return project && <ProjectMark className={project.retired && 'opacity-50'} project={project} size="sm" />
}

/** The project of a chat at its head, and the way to another one. */
export function ChatProject({ chat }: { chat: ChatListRow }) {
  const client = useQueryClient()
  const project = useProject(chat.project)
  // Toggling the chosen project sends null: with `a` chosen, picking `a` sends null and picking
  // `b` sends `b`.
  return (
    <ProjectPicker
      chosen={new Set(project ? [project.id] : [])}
      onNew={(name) => askForNewProject({ chat: chat.id, name })}
      onToggle={(id) => void setChatProject(client, chat.id, id === project?.id ? null : id)}
    >
      {project ? (
        <button aria-label={`Project: ${project.name}`} className="flex min-w-0 rounded-full hover:opacity-85" type="button">
          <ProjectPill compact="narrow" project={project} quiet={project.retired} />
        </button>
      ) : (
        <AddProjectChip className="opacity-0 group-hover/head:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100" />
      )}
    </ProjectPicker>
  )
}
