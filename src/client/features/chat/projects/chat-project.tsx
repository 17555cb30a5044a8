/*
 * Shows a chat's project in three places: as a mark or pill, as a pill in the chat's header, and
 * as a tag button on the chat's row. The last two wrap their trigger in a ProjectPicker and follow
 * one rule: picking the project the chat already has sends null, and picking another sends its id.
 * A new name goes to askForNewProject together with the chat's id.
 */
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { Tag } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'
import { useSetChatProject } from './state/project-actions.ts'
import { useProject } from './state/projects-query.ts'
import { ProjectMark, ProjectPill } from './mark/project-mark.tsx'
import { AddProjectChip, ProjectPicker } from './project-picker.tsx'
import { askForNewProject } from './project-modals.ts'

/** The icon of a listed chat's project, optionally with its name. */
export function RowProject({ isNamed = false, project: id }: { isNamed?: boolean; project: string }) {
  const project = useProject(id)
  if (project && isNamed) return <ProjectPill project={project} quiet />
  // A retired project is still drawn, but at half opacity. The name goes into the title because
  // the tile shows none. If the id leads to no project, nothing is drawn.
  return project && <ProjectMark className={project.retired && 'opacity-50'} project={project} size="sm" title={project.name} />
}

/** A chat's project in its header, which can be changed there. */
export function ChatProject({ chat }: { chat: ChatListRow }) {
  const setChatProject = useSetChatProject()
  // An id that leads to no project counts as none here: nothing is chosen in the picker and the
  // add chip is shown. TagControl compares with the id on the chat itself instead.
  const project = useProject(chat.project)
  return (
    <ProjectPicker
      chosen={new Set(project ? [project.id] : [])}
      onNew={(name) => askForNewProject({ chat: chat.id, name })}
      onToggle={(id) => setChatProject(chat.id, id === project?.id ? null : id)}
    >
      {project ? (
        <button aria-label={`Project: ${project.name}`} className="flex shrink-0 rounded-full hover:opacity-85" type="button">
          <ProjectPill compact="narrow" project={project} quiet={project.retired} />
        </button>
      ) : (
        <AddProjectChip className="shrink-0 opacity-0 group-hover/head:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100" />
      )}
    </ProjectPicker>
  )
}

/**
 * The caller holds the open state, which goes straight to the picker, and decides the button's
 * place in the tab order.
 */
type TagControlProps = { chat: ChatListRow; onOpenChange: (isOpen: boolean) => void; open: boolean; tabIndex: number }

/** Changes a chat's project from its row. Clicks on it don't reach the row. */
export function TagControl({ chat, onOpenChange, open, tabIndex }: TagControlProps) {
  // For a chat in project "a", picking "a" sends null and picking "b" sends "b".
  const setChatProject = useSetChatProject()
  return (
    <span onAuxClick={(event) => event.stopPropagation()} onClick={(event) => event.stopPropagation()}>
      <ProjectPicker
        align="end"
        chosen={new Set(chat.project === undefined ? [] : [chat.project])}
        onNew={(name) => askForNewProject({ chat: chat.id, name })}
        onOpenChange={onOpenChange}
        onToggle={(id) => setChatProject(chat.id, id === chat.project ? null : id)}
        open={open}
      >
        <TagButton
          className="grid size-6 place-items-center rounded-sm text-muted-foreground hover:bg-accent hover:text-foreground aria-expanded:bg-accent aria-expanded:text-foreground"
          tabIndex={tabIndex}
        />
      </ProjectPicker>
    </span>
  )
}

/** Its tooltip is where those of the buttons beside it are. */
const TagButton = (props: ComponentProps<'button'>) => (
  <Tooltip disableHoverableContent>
    <TooltipTrigger asChild>
      <button aria-label="Project" {...props} type="button">
        <Tag size={16} />
      </button>
    </TooltipTrigger>
    <TooltipContent side="bottom">Project</TooltipContent>
  </Tooltip>
)
