import { cn } from '../../../../kit/tools/cn.ts'
import { projectColor, projectTint } from '../../projects/state/project-colors.ts'
import { useProject } from '../../projects/state/projects-query.ts'

/** A project's name within a line, in the project's colour unless the change was undone. */
export function ProjectName({ id, isUndone }: { id: string | null; isUndone: boolean }) {
  const project = useProject(id ?? undefined)
  if (!project) return 'a project'
  return (
    <span className={cn('font-medium', !isUndone && 'tint text-tint-ink')} style={projectTint(projectColor(project))}>
      {project.name}
    </span>
  )
}
