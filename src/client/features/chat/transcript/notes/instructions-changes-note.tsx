/*
 * Shows changes to instructions and project membership either as a single line or as a card of
 * rows. Both look up the project by id in the current list, so a renamed project appears under its
 * present name. A project that isn't found keeps its recorded name and can't be opened.
 */
import { FolderInput, FolderOutput, ScrollText } from 'lucide-react'
import { inUse, useProjects } from '../../projects/state/projects-query.ts'
import { ProjectMark } from '../../projects/mark/project-mark.tsx'
import { openProjectDetails } from '../../projects/project-modals.ts'
import { ChangeCard, ChangeRow, RowGlyph } from './change-card.tsx'
import { projectLines, type InstructionsChange, type ProjectChange } from './instructions-changes.ts'

/** Shown under the message that told the agent about the changes. The person made them, so there is no Undo. */
export function InstructionsChangesNote({ changes }: { changes: readonly InstructionsChange[] }) {
  const [first] = changes
  // Only a lone move gets the short line. A lone change of instructions, or two moves, get the
  // card. The length is tested first, so `first.kind` isn't read on an empty list.
  return changes.length === 1 && (first.kind === 'filed' || first.kind === 'unfiled') ? (
    <MoveLine move={first} />
  ) : (
    <ChangesCard changes={changes} />
  )
}

/** Into or out of a project, with nothing else changed. */
function MoveLine({ move: { kind, project } }: { move: Extract<ProjectChange, { kind: 'filed' | 'unfiled' }> }) {
  // The recorded name is the fallback, and `known` also decides below whether the name is a
  // button.
  const known = useKnown(project.id)
  const name = known?.name ?? project.name
  const Icon = kind === 'filed' ? FolderInput : FolderOutput
  return (
    <p
      className="mt-1.5 ml-auto flex w-fit max-w-[80%] items-center gap-1.5 text-xs text-muted-foreground select-none"
      data-slot="project-move"
    >
      <Icon absoluteStrokeWidth aria-hidden className="shrink-0" size={14} strokeWidth={1.5} />
      <span className="min-w-0 truncate">
        {kind === 'filed' ? 'Moved to ' : 'Moved out of '}
        {known ? (
          <button className="underline underline-offset-2 hover:text-foreground" onClick={() => openProjectDetails(known.id)} type="button">
            {name}
          </button>
        ) : (
          name
        )}
      </span>
    </p>
  )
}

/**
 * Gives undefined if no project that `inUse` returns has this id, and callers rely on that to
 * choose their fallback.
 */
const useKnown = (id: string) => inUse(useProjects()).find((project) => project.id === id)

/**
 * The heading counts changes, not projects. Unlike cards that use `useShown`, this one lists all
 * its rows at once.
 */
const ChangesCard = ({ changes }: { changes: readonly InstructionsChange[] }) => (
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

/**
 * A component of its own because it calls a hook: inside the card's `map`, the number of hook
 * calls would vary with the number of changes.
 */
function ProjectRow({ change }: { change: ProjectChange }) {
  const project = useKnown(change.project.id)
  return (
    <ChangeRow
      lead={<ProjectMark className="size-5" project={project ?? change.project} />}
      lines={projectLines(change)}
      name={project?.name ?? change.project.name}
      onOpen={project && (() => openProjectDetails(project.id))}
    />
  )
}
