import { ScrollText } from 'lucide-react'
import { inUse, useProjects } from '../../projects/state/projects-query.ts'
import { ProjectMark } from '../../projects/mark/project-mark.tsx'
import { openProjectDetails } from '../../projects/project-modals.ts'
import { ChangeCard, ChangeRow, RowGlyph } from './change-card.tsx'
import { projectLines, type InstructionsChange, type ProjectChange } from './instructions-changes.ts'

/** Shown under the message that told the agent about changed instructions. The person made the change, so there is no Undo. */
export const InstructionsChangesNote = ({ changes }: { changes: readonly InstructionsChange[] }) => (
  <ChangeCard
    className="mt-1.5 ml-auto w-fit max-w-[80%] min-w-64"
    heading={changes.length === 1 ? 'Changed instructions' : `Changed ${changes.length} instructions`}
    icon={ScrollText}
    slot="instructions-changes"
  >
    {changes.map((change, index) =>
      change.kind === 'workspace' ? (
        <ChangeRow
          key={index}
          lead={<RowGlyph icon={ScrollText} />}
          lines={[change.instructions === 'updated' ? 'Updated' : 'Cleared']}
          name="Workspace instructions"
        />
      ) : (
        <ProjectRow change={change} key={index} />
      ),
    )}
  </ChangeCard>
)

function ProjectRow({ change }: { change: ProjectChange }) {
  const project = inUse(useProjects()).find(({ id }) => id === change.project.id)
  return (
    <ChangeRow
      lead={<ProjectMark className="size-5" project={project ?? change.project} />}
      lines={projectLines(change)}
      name={project?.name ?? change.project.name}
      onOpen={project && (() => openProjectDetails(project.id))}
    />
  )
}
