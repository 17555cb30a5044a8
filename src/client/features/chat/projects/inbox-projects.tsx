/*
 * Lists the projects above the inbox's chats, with an unread dot and a chat count on each row.
 * Projects and chats come from two queries: the projects are ordered with the help of the chats,
 * and the chats are grouped by project to fill the rows. The first few rows are always visible and
 * the others sit in a fold. A click on a row goes to the caller's onOpen, while both of a row's
 * menus lead to the project's details.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { ChevronDown, Ellipsis, Plus } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { byNewestChat, inUse, useProjects, type ListedProject } from './state/projects-query.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuTrigger } from '../../../kit/ui/context-menu.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { ProjectMark } from './mark/project-mark.tsx'
import { askForNewProject, openProjectDetails } from './project-modals.ts'

/** How many projects are shown before the person clicks "more". */
const MOST_SHOWN = 5
/**
 * One shared empty array, so that a missing query result and a project without chats get the same
 * value on every render.
 */
const NONE: ChatListRow[] = []

/** The active projects, shown above the chats while the inbox isn't filtered. */
export function InboxProjects({ onOpen }: { onOpen: (id: string) => void }) {
  const projects = useProjects()
  const { data: chats = NONE } = useQuery(chatListOptions)
  const [isWhole, setWhole] = useState(false)
  // The order is worked out from all chats, including the archived and blank ones that the counts
  // below leave out. When no project is left, the whole section is absent, its "New project"
  // button too. That return has to stay below the hooks, which must run on every render.
  const ordered = byNewestChat(inUse(projects), chats)
  if (!ordered.length) return null
  // Groups the chats in one pass, so that a row needn't search the whole list. Of three chats in a
  // project, one of them archived, the row gets two and shows 2. An unread archived chat doesn't
  // light the dot either. Chats without a project land under the key undefined, which no row asks
  // for.
  const filed = Map.groupBy(
    chats.filter(({ archived, isBlank }) => !archived && !isBlank),
    ({ project }) => project,
  )
  // Used for both the visible and the folded rows, so that they can't come to differ.
  const row = (project: ListedProject) => (
    <ProjectRow chats={filed.get(project.id) ?? NONE} key={project.id} onOpen={() => onOpen(project.id)} project={project} />
  )
  // With 8 projects, five are shown, three go into the fold and the button reads "3 more". With 5
  // or fewer this is empty, and there is neither a fold nor a button. Folded rows stay mounted,
  // since the fold animates their height.
  const more = ordered.slice(MOST_SHOWN)
  return (
    // The list takes at most half of the column, so that the chats keep the rest.
    <section aria-label="Projects" className="group/projects flex max-h-1/2 shrink-0 flex-col px-2 pb-1">
      <div className="flex shrink-0 items-center justify-between pr-1">
        <h3 className="px-4.5 pt-1 pb-1.25 text-xs font-medium text-muted-foreground">Projects</h3>
        <IconButton
          className="size-6 p-0 opacity-0 group-hover/projects:opacity-100 focus-visible:opacity-100"
          icon={Plus}
          onClick={() => askForNewProject({ name: '' })}
          tooltip="New project"
        />
      </div>
      <div className="min-h-0 overflow-y-auto overscroll-contain">
        {ordered.slice(0, MOST_SHOWN).map(row)}
        {more.length > 0 && <Unfold isOpen={isWhole}>{more.map(row)}</Unfold>}
      </div>
      {more.length > 0 && (
        <button
          aria-expanded={isWhole}
          className="flex h-8 w-full shrink-0 items-center gap-3 rounded-md pl-4.5 text-sm text-muted-foreground hover:bg-accent"
          onClick={() => setWhole(!isWhole)}
          type="button"
        >
          <ChevronDown className={cn('transition-transform motion-reduce:transition-none', isWhole && 'rotate-180')} size={14} />
          {isWhole ? 'Fewer' : `${more.length} more`}
        </button>
      )}
    </section>
  )
}

/** Animates its content's height when it opens. Folded content can't be clicked or focused. */
const Unfold = ({ children, isOpen }: { children: ReactNode; isOpen: boolean }) => (
  <div
    className={cn(
      'grid transition-[grid-template-rows,opacity] duration-200 ease-out motion-reduce:transition-none',
      isOpen ? 'grid-rows-[1fr] opacity-100' : 'grid-rows-[0fr] opacity-0',
    )}
    inert={!isOpen}
  >
    <div className="min-h-0 overflow-hidden">{children}</div>
  </div>
)

/**
 * The actions button is a sibling laid over the row's button, because a button can't contain
 * another. On hover or focus the count makes way for the dots; it turns invisible rather than
 * being removed, so the name keeps its width. A count of zero is shown as nothing.
 */
const ProjectRow = ({ chats, onOpen, project }: { chats: readonly ChatListRow[]; onOpen: () => void; project: ListedProject }) => (
  <ProjectContextMenu onDetails={openDetails} project={project}>
    <div className="group/project relative">
      <button
        className="flex h-8 w-full min-w-0 items-center gap-2.5 rounded-md pr-2.5 pl-4.5 text-left text-sm -outline-offset-3 hover:bg-accent"
        onClick={onOpen}
        type="button"
      >
        {chats.some(({ unread }) => unread) && (
          <span className="absolute left-1.5 size-1.75 rounded-full bg-presence">
            <span className="sr-only">Unread</span>
          </span>
        )}
        <ProjectMark project={project} />
        <span className="min-w-0 flex-1 truncate" dir="auto">
          {project.name}
        </span>
        <span className="min-w-2.5 text-right text-xs text-muted-foreground tabular-nums group-focus-within/project:invisible group-hover/project:invisible">
          {chats.length || ''}
        </span>
      </button>
      <ProjectActionsButton onDetails={openDetails} project={project} />
    </div>
  </ProjectContextMenu>
)
/**
 * Stands below ProjectRow, which is fine because it is read only when a row renders, after the
 * module has run.
 */
const openDetails = ({ id }: ListedProject) => openProjectDetails(id)

/**
 * Both menus of a row take these props, so a new action has to be added to each of them.
 */
type MenuProps = { onDetails: (project: ListedProject) => void; project: ListedProject }
const DETAILS = 'View project details'

/** Visible only on hover, on focus or with its menu open, so that the list isn't full of dots. */
const ProjectActionsButton = ({ onDetails, project }: MenuProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <button
        aria-label={`Actions for ${project.name}`}
        className="absolute top-1 right-1 grid size-6 place-items-center rounded-sm text-muted-foreground opacity-0 group-hover/project:opacity-100 hover:bg-accent hover:text-foreground focus-visible:opacity-100 aria-expanded:opacity-100"
        type="button"
      >
        <Ellipsis size={16} />
      </button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="start" side="right">
      <DropdownMenuItem onSelect={() => onDetails(project)}>{DETAILS}</DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
)

/**
 * The trigger is merged into the child instead of adding an element, so the child must be a single
 * element that takes props.
 */
const ProjectContextMenu = ({ children, onDetails, project }: MenuProps & { children: ReactNode }) => (
  <ContextMenu>
    <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
    <ContextMenuContent>
      <ContextMenuItem onSelect={() => onDetails(project)}>{DETAILS}</ContextMenuItem>
    </ContextMenuContent>
  </ContextMenu>
)
