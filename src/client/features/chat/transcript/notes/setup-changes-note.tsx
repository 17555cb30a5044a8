/*
 * Splits the setup changes of one turn by kind and gives each kind its own card or sentences. The
 * changes record the past, so the cards also look up the projects, memories and skills that exist
 * now, and use them to decide which rows can be opened and which look quiet. Instructions,
 * projects and memories each have their own undo and their own mark in the part's data, so one
 * card can be undone while the others aren't. Skills and apps have no undo here.
 */
import { isSameName } from '@tesselwick/shared/folder-names.ts'
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { AppWindow, BookMarked, ScrollText, Shapes, Sparkles, type LucideIcon } from 'lucide-react'
import { useEffect, type ReactNode } from 'react'
import { skillMentionLabel } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { AgentsInstructions, SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import {
  linesAdded,
  projectChangeLines,
  projectChangesHeading,
  projectLookBefore,
  setupChangeSentence,
  setupChangesHeading,
  setupChangeWord,
  type ProjectChangeLine,
} from '@tesselwick/workspace/lib/transcript/setup-changes.ts'
import { folderOf, joinHostPath } from '../../../../../shared/host-path.ts'
import { SKILL_LIST_OPTIONS, useSkillsByName } from '../../skills/use-skills-by-name.ts'
import { inUse, useProjects } from '../../projects/state/projects-query.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { useOpenGestures } from '../../../../kit/tools/open-gestures.ts'
import { SkillLink } from '../../tool-cards/screen-link.tsx'
import { ProjectMark, ProjectPill } from '../../projects/mark/project-mark.tsx'
import { openProjectDetails } from '../../projects/project-modals.ts'
import { useCardUndo } from '../undo/use-card-undo.ts'
import { ChangeCard, ChangeRow, RowGlyph, useShown } from './change-card.tsx'

type NoteProps = { chatId?: string; part: DataPart<'setupChanges'> }
/**
 * `changes` holds only those of the card's kind, while `part` stays whole because the undo and its
 * marks belong to it.
 */
type CardProps = NoteProps & { changes: readonly SetupChange[] }

/**
 * Shows what a turn did to the person's projects, memories, skills and apps: a card for what can be undone or opened, and a line for
 * everything else.
 */
export function SetupChangesNote({ chatId, part }: NoteProps) {
  const of = (kind: SetupChange['kind']) => part.data.changes.filter((change) => change.kind === kind)
  // A project change without lines to show would leave an empty row on the card, so it becomes a
  // sentence instead.
  const [projects, others] = [of('project').filter(hasLook), of('project').filter((change) => !hasLook(change))]
  const [memories, skills, apps] = [of('memory'), of('skill'), of('app')]
  return (
    <div className="flex flex-col gap-2" data-slot="setup-changes">
      {part.data.instructions && <AgentsInstructionsCard chatId={chatId} part={part} {...part.data.instructions} />}
      {projects.length > 0 && <ProjectChangesCard changes={projects} chatId={chatId} part={part} />}
      {others.map((change) => (
        <ProjectSentence change={change} key={change.name} />
      ))}
      {memories.length > 0 && <MemoryChangesCard changes={memories} chatId={chatId} part={part} />}
      {skills.length > 0 && <SkillChangesCard changes={skills} />}
      {apps.map((change) => (
        <Sentence change={change} icon={AppWindow} key={change.name} />
      ))}
    </div>
  )
}

/** Every chat follows these instructions from now on, so the person is told and can undo the change. */
function AgentsInstructionsCard({ after, before, chatId, file, part }: NoteProps & AgentsInstructions) {
  // The mark in the part's data tells that the instructions were already put back before this card
  // was drawn.
  const undo = useCardUndo({ cardOf: 'instructions', chatId, part, undoneBefore: part.data.instructionsUndone !== undefined })
  const { data } = useQuery(liveOptions(rpcClient.workspace.memories.live.list)())
  // The file's place is derived from the folder of the memories, so there is no path until that
  // list has arrived.
  const path = data && joinHostPath(folderOf(data.dir), file)
  // Hooks must run on every drawing, so this gets an empty path while none is known. The row then
  // has no `onOpen`, so that path is never opened.
  const { onClick } = useOpenGestures({ kind: 'path', path: path ?? '' })
  const [first] = linesAdded(before ?? '', after ?? '')
  // Text that is empty or only spaces counts as cleared, just like null. Only null makes the row
  // quiet and stops it from opening, since an emptied file can still be opened.
  return (
    <ChangeCard heading="Changed the instructions for every chat" icon={ScrollText} slot="agents-instructions" undo={undo}>
      <ChangeRow
        lead={<RowGlyph icon={ScrollText} />}
        lines={[after?.trim() ? (before?.trim() ? 'Updated' : 'Added') : 'Cleared', ...(first ? [first.trim()] : [])]}
        name="Workspace instructions"
        onOpen={path && after !== null ? onClick : undefined}
        quiet={after === null}
      />
    </ChangeCard>
  )
}

/** Whether a project's change has lines to show, and something to undo. */
const hasLook = (change: SetupChange) => projectChangeLines(change).length > 0

/** A project whose folder was deleted can only come back from the trash. */
const canUndo = ({ change, project }: SetupChange) => change !== 'removed' || project?.trashed !== undefined

/**
 * One change that can be undone is enough to offer the undo for the whole card, even if another is
 * a removed project without a trashed folder.
 */
function ProjectChangesCard({ changes, chatId, part }: CardProps) {
  const projects = useProjects()
  const undo = useCardUndo({ cardOf: 'project', chatId, part, undoneBefore: part.data.undone !== undefined })
  // The heading is worded from all changes, while only the `shown` ones become rows. The rest of
  // the result goes to the card.
  const { shown, ...more } = useShown(changes)
  return (
    <ChangeCard
      heading={projectChangesHeading(changes)}
      icon={Shapes}
      slot="project-changes"
      undo={changes.some(canUndo) ? undo : undefined}
      {...more}
    >
      {shown.map((change) => {
        const { fields = [], name, project: looks } = change
        // A recorded id still finds the project after a later rename. Without one, the name in the
        // change is all there is to go by.
        const project = projects.find((each) => (looks ? each.id === looks.id : isSameName(each.name, name)))
        // Prefers the project as it is today, then as the change left it, and at last its bare
        // name. A deleted project therefore still gets a row.
        const now = project ?? looks?.after ?? { name }
        // The earlier look is worked out from what the change left behind, not from today's
        // project, which may have changed again since. For a colour that went from coral to moss,
        // this starts at moss and the changed fields lead back to coral.
        const before = { name, ...projectLookBefore(looks?.after ?? now, fields) }
        return (
          <ChangeRow
            key={name}
            lead={<ProjectMark className="size-5" project={now} />}
            lines={projectChangeLines(change).map((line) => lineWords(line, before))}
            name={now.name}
            onOpen={project && !project.retired ? () => openProjectDetails(project.id) : undefined}
            quiet={!project || project.retired}
          />
        )
      })}
    </ChangeCard>
  )
}

/**
 * A rename quotes the old name and a changed look draws the old mark; other kinds of line already
 * carry their full words.
 */
function lineWords(line: ProjectChangeLine, before: Parameters<typeof ProjectMark>[0]['project']): ReactNode {
  if (line.kind === 'renamed') return `Renamed from “${line.before}”`
  if (line.kind !== 'look') return line.words
  return (
    <span className="inline-flex items-center gap-1.5">
      {line.words}, was <ProjectMark project={before} size="sm" />
    </span>
  )
}

function ProjectSentence({ change }: { change: SetupChange }) {
  // Looks for the name that the change recorded. If no project in use has it, there is no link and
  // the sentence shows the plain label.
  const project = inUse(useProjects()).find(({ name }) => name === change.name)
  const link = project && (
    <button className="rounded-full align-middle" onClick={() => openProjectDetails(project.id)} type="button">
      <ProjectPill project={project} />
    </button>
  )
  return <Sentence change={change} icon={Shapes} link={link} />
}

/** A quiet line about a change. `link` replaces the name while the thing that it names still exists. */
function Sentence({ change, icon, link }: { change: SetupChange; icon: LucideIcon; link?: ReactNode }) {
  // The sentence comes in three pieces so that a link can take the place of the label in the
  // middle. A removal keeps the label even if a link was passed, because another project may have
  // taken the name.
  const { after, before, label } = setupChangeSentence(change)
  return (
    <p className="flex min-h-7 items-center gap-2 text-sm text-muted-foreground">
      <RowGlyph icon={icon} />
      <span className="min-w-0 truncate">
        {before}
        {(change.change !== 'removed' && link) || label}
        {after}
      </span>
    </p>
  )
}

function MemoryChangesCard({ changes, chatId, part }: CardProps) {
  const { data } = useQuery(liveOptions(rpcClient.workspace.memories.live.list)())
  const undo = useCardUndo({ cardOf: 'memory', chatId, part, undoneBefore: part.data.memoryUndone !== undefined })
  const { shown, ...more } = useShown(changes)
  return (
    <ChangeCard heading={setupChangesHeading('memory', changes)} icon={BookMarked} slot="memory-changes" undo={undo} {...more}>
      {shown.map((change) => {
        // While the list is loading, or once the memory is deleted or renamed, this isn't true and
        // the row gets no path to open.
        const isThere = data?.memories.some(({ name }) => name === change.name)
        return (
          <MemoryRow change={change} key={change.name} path={isThere && data ? joinHostPath(data.dir, `${change.name}.md`) : undefined} />
        )
      })}
    </ChangeCard>
  )
}

/** Shows what was remembered, and opens the memory's file. */
function MemoryRow({ change, path }: { change: SetupChange; path?: string }) {
  const { onClick } = useOpenGestures({ kind: 'path', path: path ?? '' })
  // A removed memory has null as `after`, so its earlier text is shown: "Likes coaches" becomes
  // null, and the row still says "Likes coaches". An empty `after` is kept and adds no line.
  const text = change.memory?.after ?? change.memory?.before
  return (
    <ChangeRow
      lead={<RowGlyph icon={BookMarked} />}
      lines={[
        setupChangeWord('memory', change),
        ...(change.memory?.renamedFrom === undefined ? [] : [`Renamed from “${change.memory.renamedFrom}”`]),
        ...(text ? [text.trim().split('\n')[0]] : []),
      ]}
      name={change.name}
      onOpen={path === undefined ? undefined : onClick}
      quiet={change.change === 'removed'}
    />
  )
}

function SkillChangesCard({ changes }: { changes: readonly SetupChange[] }) {
  const { byName, isSuccess } = useSkillsByName()
  const { shown, ...more } = useShown(changes)
  const client = useQueryClient()
  // A list that is still loading doesn't count as old, and neither does one that lacks a removed
  // skill.
  const isListOld = isSuccess && changes.some(({ change, name }) => change !== 'removed' && !byName.has(name))
  // The effect depends on the flag and not on the list, so a skill that stays missing after the
  // refresh doesn't start another one while the flag stays true.
  useEffect(() => {
    // Refresh the list of skills, because the person may want to use the new one at once.
    if (isListOld) void client.invalidateQueries({ queryKey: SKILL_LIST_OPTIONS.queryKey })
  }, [client, isListOld])
  return (
    <ChangeCard heading={setupChangesHeading('skill', changes)} icon={Sparkles} slot="skill-changes" {...more}>
      {shown.map((change) => {
        const skill = byName.get(change.name)
        // Only a skill that is known and can't be called by the person shows its bare name. One
        // that isn't in the list yet is labelled like a mention.
        const label = skill && !skill.userInvocable ? change.name : skillMentionLabel(change.name)
        // A removed skill is never linked, even if the list still holds one with its name.
        const isGone = change.change === 'removed'
        return (
          <ChangeRow
            key={change.name}
            lead={<RowGlyph icon={Sparkles} />}
            lines={[setupChangeWord('skill', change)]}
            name={skill && !isGone ? <SkillLink name={skill.qualifiedName}>{label}</SkillLink> : label}
            quiet={isGone}
          />
        )
      })}
    </ChangeCard>
  )
}
