import type { ProjectFieldChange, SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { getTurnContext, turnKey } from './call-context.ts'

// Tracks what running turns change in the person's setup. A card sums up the turn, from before its first change to after its last.

type Kind = SetupChange['kind']
type ProjectLook = NonNullable<SetupChange['project']>['after']
type Looks = NonNullable<SetupChange['project']>
type Touch = { existedBefore: boolean; kind: Kind; name: string }
export type MemoryTexts = NonNullable<SetupChange['memory']>

type Tracker = {
  touched: Map<string, Touch>
  fields: Map<string, ProjectFieldChange[]>
  looks: Map<string, Looks>
  /** The old names of renamed items, which are reported only under the new name. */
  renamedFrom: Set<string>
  memoryTexts: Map<string, MemoryTexts>
}

const trackers = new Map<string, Tracker>()
const touchKey = (kind: Kind, name: string) => `${kind}:${name}`

function runningTracker(): Tracker | undefined {
  const turn = getTurnContext()
  if (!turn) return undefined
  const key = turnKey(turn)
  const tracker = trackers.get(key) ?? {
    touched: new Map(),
    fields: new Map(),
    looks: new Map(),
    renamedFrom: new Set(),
    memoryTexts: new Map(),
  }
  trackers.set(key, tracker)
  return tracker
}

const lookOf = ({ color, emoji, icon, name }: ProjectLook): ProjectLook => ({
  name,
  ...(color && { color }),
  ...(emoji && { emoji }),
  ...(icon && { icon }),
})

/** `before` is absent if the command created the project. */
type ProjectLooks = { id: string; before?: ProjectLook; after: ProjectLook }

export function recordProjectChange(given: ProjectLooks, changes: readonly ProjectFieldChange[]): void {
  const [after, before, id] = [lookOf(given.after), given.before && lookOf(given.before), given.id]
  const tracker = runningTracker()
  if (!tracker) return
  const { fields, looks, renamedFrom, touched } = tracker
  const nameBefore = before?.name ?? after.name
  const taken = looks.get(nameBefore)
  const merged = new Map((fields.get(nameBefore) ?? []).map((change) => [change.field, change]))
  for (const change of changes) {
    merged.set(change.field, { ...change, before: merged.has(change.field) ? merged.get(change.field)!.before : change.before })
  }
  fields.delete(nameBefore)
  looks.delete(nameBefore)
  fields.set(after.name, Array.from(merged.values()))
  const first = taken ? taken.before : before
  looks.set(after.name, { id, ...(first && { before: first }), after })

  const touchBefore = touched.get(touchKey('project', nameBefore))
  if (nameBefore !== after.name) {
    touched.delete(touchKey('project', nameBefore))
    renamedFrom.add(nameBefore)
    renamedFrom.delete(after.name)
  }
  const key = touchKey('project', after.name)
  const existedBefore = touchBefore?.existedBefore ?? before !== undefined
  if (!touched.has(key)) touched.set(key, { existedBefore, kind: 'project', name: after.name })
}

export function recordMemoryChange(name: string, { after, before }: MemoryTexts): void {
  const tracker = runningTracker()
  if (!tracker) return
  const texts = { before: tracker.memoryTexts.has(name) ? tracker.memoryTexts.get(name)!.before : before, after }
  tracker.memoryTexts.set(name, texts)
  const key = touchKey('memory', name)
  if (!tracker.touched.has(key)) tracker.touched.set(key, { existedBefore: texts.before !== null, kind: 'memory', name })
}

/**
 * Like `recordMemoryChange`, for a change that may be somebody else's. Doesn't replace a change that the turn certainly made. Returns
 * whether it was recorded.
 */
export function recordLikelyMemoryChange(name: string, texts: MemoryTexts): boolean {
  if (runningTracker()?.memoryTexts.has(name)) return false
  recordMemoryChange(name, texts)
  return true
}

/** Records a skill or an app that the running turn is about to change. */
export function recordSetupTouch(touch: Touch): void {
  const touched = runningTracker()?.touched
  const key = touchKey(touch.kind, touch.name)
  if (touched && !touched.has(key)) touched.set(key, touch)
}

type Turn = { chatId: string; sessionId: string }

/** Returns everything that a turn has changed, in order, and stops tracking the turn. */
export async function consumeSetupChanges(turn: Turn, isThereNow: (touch: Touch) => Promise<boolean> | boolean): Promise<SetupChange[]> {
  const key = turnKey(turn as Parameters<typeof turnKey>[0])
  const tracker = trackers.get(key)
  trackers.delete(key)
  if (!tracker) return []
  const changes = await Promise.all(
    Array.from(tracker.touched.values())
      .filter(({ kind, name }) => kind !== 'project' || !tracker.renamedFrom.has(name))
      .map(async (touch) => {
        // The person may have deleted a memory that the turn saved.
        const memory = touch.kind === 'memory' ? tracker.memoryTexts.get(touch.name) : undefined
        return changeOf(touch, memory ? memory.after !== null : await isThereNow(touch), tracker)
      }),
  )
  return changes
    .filter((change) => change !== undefined)
    .toSorted((one, other) => one.kind.localeCompare(other.kind) || one.name.localeCompare(other.name))
}

function changeOf({ existedBefore, kind, name }: Touch, isThere: boolean, tracker: Tracker): SetupChange | undefined {
  if (!existedBefore && !isThere) return undefined
  const change = !existedBefore ? 'added' : isThere ? 'changed' : 'removed'
  const fields = change === 'changed' ? (tracker.fields.get(name) ?? []).filter(({ after, before }) => after !== before) : []
  const looks = change === 'removed' ? undefined : tracker.looks.get(name)
  const memory = kind === 'memory' ? tracker.memoryTexts.get(name) : undefined
  return {
    change,
    kind,
    name,
    ...(kind === 'project' && fields.length > 0 && { fields }),
    ...(kind === 'project' && looks && { project: change === 'added' ? { after: looks.after, id: looks.id } : looks }),
    ...(memory && { memory }),
  }
}
