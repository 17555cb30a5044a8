import {
  SetupChangeSchema,
  type ProjectFieldChange,
  type SetupChange,
} from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { z } from 'zod'
import { getTurnContext, turnKey } from './call-context.ts'
import { noteInTurn } from './notes-under-way.ts'
import type { OfSession } from './turn-hook.ts'

// Tracks what running turns change in the person's setup. A card sums up the turn, from before its first change to after its last.

type ProjectLook = NonNullable<SetupChange['project']>['after']
type MemoryTexts = NonNullable<SetupChange['memory']>

const TrackedSchema = SetupChangeSchema.omit({ change: true }).extend({ existedBefore: z.boolean() })
/** What a turn has done to one thing so far. */
type Tracked = z.infer<typeof TrackedSchema>
type Touch = Pick<Tracked, 'existedBefore' | 'kind' | 'name'>
const NotedSchema = z.object({ id: z.string(), tracked: TrackedSchema })

/** By turn, then by the kind and id of the thing. Projects have ids of their own; everything else has its name. */
const turns = new Map<string, Map<string, Tracked>>()
const idOf = (kind: Tracked['kind'], id: string) => `${kind}:${id}`

function track(kind: Tracked['kind'], ownId: string, change: (before: Tracked | undefined) => Tracked): void {
  const turn = getTurnContext()
  if (!turn) return
  const id = idOf(kind, ownId)
  const changes = turns.get(turnKey(turn)) ?? new Map<string, Tracked>()
  const tracked = change(changes.get(id))
  turns.set(turnKey(turn), changes.set(id, tracked))
  noteInTurn('setup', turn, [{ id, tracked }])
}

const isTracked = (kind: Tracked['kind'], ownId: string): boolean => {
  const turn = getTurnContext()
  return turn !== undefined && turns.get(turnKey(turn))?.has(idOf(kind, ownId)) === true
}

const lookOf = ({ color, emoji, icon, name }: ProjectLook): ProjectLook => ({
  name,
  ...(color && { color }),
  ...(emoji && { emoji }),
  ...(icon && { icon }),
})

/** `before` is absent if the turn created the project. `trashed` identifies its folder if the turn moved that to the trash. */
type ProjectLooks = { id: string; before?: ProjectLook; after: ProjectLook; trashed?: NonNullable<SetupChange['project']>['trashed'] }

export function recordProjectChange({ after, before, id, trashed }: ProjectLooks, changes: readonly ProjectFieldChange[]): void {
  track('project', id, (known) => {
    const fields = new Map((known?.fields ?? []).map((change) => [change.field, change]))
    for (const change of changes) fields.set(change.field, { ...change, before: (fields.get(change.field) ?? change).before })
    const first = known ? known.project?.before : before && lookOf(before)
    return {
      kind: 'project',
      name: after.name,
      existedBefore: known?.existedBefore ?? before !== undefined,
      fields: Array.from(fields.values()),
      project: { id, ...(first && { before: first }), after: lookOf(after), ...(trashed && { trashed }) },
    }
  })
}

export function recordMemoryChange(name: string, texts: MemoryTexts): void {
  track('memory', name, (known) => ({
    kind: 'memory',
    name,
    existedBefore: known?.existedBefore ?? texts.before !== null,
    memory: { ...texts, before: known?.memory ? known.memory.before : texts.before },
  }))
}

/**
 * Like `recordMemoryChange`, for a change that may be somebody else's. Doesn't replace a change that the turn certainly made. Returns
 * whether it was recorded.
 */
export function recordLikelyMemoryChange(name: string, texts: MemoryTexts): boolean {
  if (isTracked('memory', name)) return false
  recordMemoryChange(name, texts)
  return true
}

/** Records a skill or an app that the running turn is about to change. */
export const recordSetupTouch = (touch: Touch): void => track(touch.kind, touch.name, (known) => known ?? touch)

/** Goes on with what is noted of a turn that was cut off. */
export function resumeSetupChanges(turn: OfSession, lines: readonly unknown[]): void {
  const noted = lines.flatMap((line) => NotedSchema.safeParse(line).data ?? [])
  turns.set(turnKey(turn), new Map(noted.map(({ id, tracked }) => [id, tracked])))
}

type IsThere = (thing: Pick<Tracked, 'kind' | 'name' | 'project'>) => Promise<boolean> | boolean

/** Returns everything that a turn has changed, in order, and stops tracking the turn. */
export async function consumeSetupChanges(turn: OfSession, isThereNow: IsThere): Promise<SetupChange[]> {
  const tracked = Array.from(turns.get(turnKey(turn))?.values() ?? [])
  turns.delete(turnKey(turn))
  const changes = await Promise.all(
    // The person may have deleted a memory that the turn saved.
    tracked.map(async (each) => changeOf(each, each.memory ? each.memory.after !== null : await isThereNow(each))),
  )
  return changes
    .filter((change) => change !== undefined)
    .toSorted((one, other) => one.kind.localeCompare(other.kind) || one.name.localeCompare(other.name))
}

function changeOf({ existedBefore, fields = [], kind, memory, name, project }: Tracked, isThere: boolean): SetupChange | undefined {
  if (!existedBefore && !isThere) return undefined
  const change = !existedBefore ? 'added' : isThere ? 'changed' : 'removed'
  const changed = change === 'changed' ? fields.filter(({ after, before }) => after !== before) : []
  return { change, kind, name, ...(changed.length > 0 && { fields: changed }), ...(project && { project }), ...(memory && { memory }) }
}
