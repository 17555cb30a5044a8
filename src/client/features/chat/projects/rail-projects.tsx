/*
 * Draws a short column of project buttons that mark the project on screen and open another on
 * click. Projects and chats come from queries, and the chats serve only to choose which projects
 * get a place.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useAtomValue } from 'jotai'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'
import { cn } from '../../../kit/tools/cn.ts'
import { projectColor, projectTint } from './state/project-colors.ts'
import { byNewestChat, inUse, useProjects } from './state/projects-query.ts'
import { ProjectMark } from './mark/project-mark.tsx'
import { useProjectPlaces } from './open-project.ts'
import { projectInWindowAtom } from './project-in-window.ts'

const MOST_SHOWN = 5
/**
 * One shared array, so that renders without chat data all get the same reference instead of a new
 * one.
 */
const NONE: ChatListRow[] = []

/** The active projects, in the order in which they were created, so that icons don't move while the person works. */
export function RailProjects() {
  const projects = useProjects()
  const { data: chats = NONE } = useQuery(chatListOptions)
  const current = useAtomValue(projectInWindowAtom)
  const { openProject } = useProjectPlaces()
  // The cut must come before the sort, or the rail would hold the oldest projects instead. If
  // byNewestChat returns projects created at 7, 2, 5, 1, 6, 3, 4, the first five are kept and
  // shown as 1, 2, 5, 6, 7.
  return byNewestChat(inUse(projects), chats)
    .slice(0, MOST_SHOWN)
    .toSorted((one, other) => one.created - other.created)
    .map((project) => (
      <Tooltip key={project.id}>
        <TooltipTrigger asChild>
          <button
            aria-label={project.name}
            aria-pressed={project.id === current}
            className={cn('tint rounded-md', project.id === current && 'ring-2 ring-tint')}
            onClick={() => openProject(project.id)}
            style={projectTint(projectColor(project))}
            type="button"
          >
            <ProjectMark project={project} size="rail" />
          </button>
        </TooltipTrigger>
        <TooltipContent side="right">{project.name}</TooltipContent>
      </Tooltip>
    ))
}
