/*
 * Takes back project and memory changes that a turn made, as long as what the turn left is still
 * in place. Both exported functions go through the changes in order, compare the recorded `after`
 * with the present state, and restore `before` or count a skip. Projects are matched by id or name
 * and restored field by field. Memories are matched by name, following a renamed file, and
 * restored as whole texts.
 */
import path from 'node:path'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { isSameName } from '@tesselwick/shared/folder-names.ts'
import type { ProjectFieldChange, SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { placeNow } from '../../base/files/moves.ts'
import { realPathThroughMissing } from '../../base/files/moves/moved-path.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { forgetMemories, memoryNamed, putMemory } from '../../memories/memories.ts'
import { renameExclusive } from '../../files/actions/exclusive-rename/exclusive-rename.ts'
import { bringProjectBack } from '../../projects/projects/bring-back.ts'
import { followingRename, ProjectNameError, updateProjectNow, type ProjectChange } from '../../projects/projects/change-projects.ts'
import type { Project } from '../../projects/projects/project.ts'
import { readProjects } from '../../projects/projects/read-projects.ts'

/** How many changes were undone, and how many were kept because the person or another chat has changed the same thing since. */
export type Undone = { undone: number; skipped: number }

export async function undoProjectChanges(changes: readonly SetupChange[]): Promise<Undone> {
  // Read once before the loop, so each change is compared with the projects as they stood at the
  // start, not with what an earlier change in the list restored.
  const projects = await readProjects(getWorkspaceConfig().rootDir)
  const sum: Undone = { undone: 0, skipped: 0 }
  for (const change of changes) {
    if (change.kind !== 'project') continue
    const { skipped, undone } = await undoOne(projects.find(isOf(change)), change)
    sum.undone += undone
    sum.skipped += skipped
  }
  return sum
}

const isOf =
  ({ name, project }: SetupChange) =>
  (candidate: Project) =>
    project ? candidate.id === project.id : isSameName(candidate.name, name)

/**
 * A removal or an addition counts as one, while a changed project counts once per field, so a
 * single change can be partly undone and partly skipped.
 */
async function undoOne(project: Project | undefined, { change, fields = [], name, project: known }: SetupChange): Promise<Undone> {
  if (change === 'removed') {
    // Bringing back needs the recorded `trashed` identity and no present project that matches.
    // Otherwise the change is skipped.
    const isBack = !project && known?.trashed !== undefined && (await bringProjectBack({ id: known.id, name, identity: known.trashed }))
    return { undone: Number(isBack), skipped: Number(!isBack) }
  }
  if (change === 'added') {
    const isUndone = project !== undefined && !project.retired && updateProjectNow(project.id, { retired: true })
    return { undone: Number(isUndone), skipped: Number(!isUndone) }
  }
  // A field stands if it still has the value the turn gave it. With name C and colour red
  // recorded, and C and blue found, the name stands and one field is skipped. Without a project,
  // every field is skipped.
  const standing = project ? fields.filter(({ after, field }) => valueOf(project, field) === after) : []
  const skipped = fields.length - standing.length
  if (!project || !standing.length) return { undone: 0, skipped }
  // Joins the fields into one write, for example `{ name: 'A', color: '' }`, so a name conflict is
  // met before anything else is restored separately.
  const back = Object.assign({}, ...standing.map(putBack)) as ProjectChange
  try {
    const isBack = await followingRename(project.id, back.name, () => updateProjectNow(project.id, back))
    return isBack ? { undone: standing.length, skipped } : { undone: 0, skipped: fields.length }
  } catch (error) {
    // Another project has taken the old name, so restore everything else.
    if (!(error instanceof ProjectNameError) || back.name === undefined) throw error
    // If the name was the one standing field, nothing is left to write and the result has zero
    // undone.
    const { name: _, ...rest } = back
    if (Object.keys(rest).length) updateProjectNow(project.id, rest)
    return { undone: standing.length - 1, skipped: skipped + 1 }
  }
}

/**
 * A missing value reads as null and a missing `retired` as false, because the strict comparison
 * with `after` would not match undefined.
 */
const valueOf = (project: Project, field: ProjectFieldChange['field']) =>
  field === 'retired' ? project.retired === true : (project[field] ?? null)

/** Returns the change that restores one field. An empty text removes the value. */
const putBack = ({ before, field }: ProjectFieldChange): ProjectChange => ({ [field]: before ?? '' })

/**
 * A null `before` means the memory did not exist before the change, and a null `after` that it was
 * gone afterwards.
 */
type MemoryChange = { name: string } & NonNullable<SetupChange['memory']>

/** Undone one after another, because several changes can concern one memory. */
export async function undoMemoryChanges(changes: readonly MemoryChange[], dir = memoryFolder()): Promise<Undone> {
  const sum: Undone = { undone: 0, skipped: 0 }
  for (const { after, before, name, renamedFrom } of changes) {
    const is = nameNow(dir, name)
    const now = (await memoryNamed(dir, is))?.text ?? null
    const taken = renamedFrom === undefined ? undefined : (await memoryNamed(dir, renamedFrom))?.name
    // Also skips when another memory now has the old name. Finding this same memory under it is no
    // obstacle.
    if (now !== after || (taken !== undefined && taken !== is)) {
      sum.skipped++
      continue
    }
    // The file moves first, so that the old text is then written under the old name and no copy
    // stays under the new one.
    if (renamedFrom !== undefined) await renameExclusive(path.join(dir, `${is}.md`), path.join(dir, `${renamedFrom}.md`))
    if (before !== null) putMemory(dir, { name: renamedFrom ?? is, text: before })
    else await forgetMemories(dir, [is]).catch((error: unknown) => forgetForGood(error, dir, is))
    sum.undone++
  }
  return sum
}

/** Without a trash, the chat still has the text. */
async function forgetForGood(error: unknown, dir: string, name: string) {
  // Any other failure is passed on, so a memory is deleted for good just when there is no trash.
  if (!noTrashIn(error)) throw error
  await forgetMemories(dir, [name], { forGood: true })
}

/** The person may have renamed the memory's file since. */
function nameNow(dir: string, name: string): string {
  // A new name counts if the file is still in the same folder. For a file moved elsewhere, the
  // recorded name is used.
  const file = path.join(dir, `${name}.md`)
  const place = placeNow(file)
  return path.dirname(place) === path.dirname(realPathThroughMissing(file)) ? path.basename(place, '.md') : name
}
