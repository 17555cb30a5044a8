import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { Check, Plus, Tag } from 'lucide-react'
import { useSetChatProject } from './state/project-actions.ts'
import { inUse, useProjects } from './state/projects-query.ts'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'
import { ProjectMark } from './mark/project-mark.tsx'
import { askForNewProject } from './project-modals.ts'

/** Changes a chat's project from its menu, which works by keyboard too. Choosing the current project again removes it. */
export function ProjectMenu({ chat, menu: { Item, Separator, Sub, SubContent, SubTrigger } }: { chat: ChatListRow; menu: MenuComponents }) {
  const setChatProject = useSetChatProject()
  const projects = useProjects()
  const listed = [...inUse(projects), ...projects.filter(({ id, retired }) => retired && id === chat.project)]
  return (
    <Sub>
      <SubTrigger>
        <Tag />
        Project
      </SubTrigger>
      <SubContent className="max-w-64">
        {listed.map((project) => (
          // Lets typed letters match only the name, because the icon before it may be a letter too.
          <Item
            key={project.id}
            label={project.name}
            onSelect={() => setChatProject(chat.id, project.id === chat.project ? null : project.id)}
          >
            <ProjectMark project={project} />
            <span className="min-w-0 flex-1 truncate">{project.name}</span>
            {project.id === chat.project && <Check aria-label="Filed here" />}
          </Item>
        ))}
        {listed.length > 0 && <Separator />}
        <Item onSelect={() => askForNewProject({ chat: chat.id, name: '' })}>
          <Plus />
          New project…
        </Item>
      </SubContent>
    </Sub>
  )
}
