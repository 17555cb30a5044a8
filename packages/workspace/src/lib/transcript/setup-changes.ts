import { skillMentionLabel } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { ProjectFieldChange, SetupChange } from '../session-message/data-parts/turn-notes.ts'

// The texts of the cards that say what a turn did to the person's memories, skills, apps and projects.

type Change = Pick<SetupChange, 'change' | 'kind' | 'name'>
type ProjectChange = Pick<SetupChange, 'change' | 'name' | 'fields'>

/** A sentence in three pieces, so that the name can be a link while its item exists. */
type SetupSentence = { before: string; label: string; after: string }

type Verbs = Record<SetupChange['change'], string>
const CREATED: Verbs = { added: 'Created', changed: 'Updated', removed: 'Removed' }
const SAVED: Verbs = { ...CREATED, added: 'Saved' }
const ADDED: Verbs = { ...CREATED, added: 'Added' }
const MEMORIES: Verbs = { added: 'to', changed: 'in', removed: 'from' }

const WORDS = { app: ADDED, memory: SAVED, skill: CREATED, project: CREATED }
/** One word for what happened to an item. */
export const setupChangeWord = (kind: SetupChange['kind'], { change }: Pick<SetupChange, 'change'>): string => WORDS[kind][change]

/** `label` replaces the name as it would normally be shown, such as for a skill that can't be called with a slash. */
export function setupChangeSentence({ change, kind, name }: Change, label?: string): SetupSentence {
  switch (kind) {
    case 'app':
      return { before: `${ADDED[change]} the `, label: label ?? name, after: ' app.' }
    case 'memory':
      return { before: `${SAVED[change]} `, label: label ?? `${name}.md`, after: ` ${MEMORIES[change]} your memories.` }
    case 'skill':
      return { before: `${CREATED[change]} the `, label: label ?? skillMentionLabel(name), after: ' skill.' }
    case 'project':
      return { before: `${CREATED[change]} the `, label: label ?? name, after: ' project.' }
  }
}

const THINGS = {
  memory: { one: 'a memory', many: 'memories', verbs: SAVED },
  skill: { one: 'a skill', many: 'skills', verbs: CREATED },
}

/** "Saved 2 memories", or "Changed 3 memories" if different things happened to them. */
export function setupChangesHeading(kind: keyof typeof THINGS, changes: readonly Pick<SetupChange, 'change'>[]): string {
  const { many, one, verbs } = THINGS[kind]
  const [first, ...others] = new Set(changes.map(({ change }) => change))
  return `${first && !others.length ? verbs[first] : 'Changed'} ${counted(changes.length, one, many)}`
}

/** `mark`: a new emoji or icon. `deleted` and `back`: the project was deleted or restored. */
type ProjectChangeKind = 'created' | 'renamed' | 'deleted' | 'back' | 'mark' | 'color'

const VERBS = { created: 'Created', renamed: 'Renamed', deleted: 'Deleted', back: 'Brought back' } as const

export function projectChangesHeading(changes: readonly ProjectChange[]): string {
  const kinds = new Set(changes.flatMap(kindsOf))
  const projects = counted(changes.length, 'a project', 'projects')
  if (kinds.size && [...kinds].every((kind) => kind === 'mark' || kind === 'color')) {
    const isOne = changes.length === 1
    const marks = isOne ? 'icon' : 'icons'
    const colors = isOne ? 'color' : 'colors'
    const what = kinds.size === 2 ? `${marks} and ${colors}` : kinds.has('mark') ? marks : colors
    return `Changed the ${what} of ${isOne ? changes[0].name : projects}`
  }
  const [only, ...others] = kinds
  return `${only && !others.length && only !== 'mark' && only !== 'color' ? VERBS[only] : 'Changed'} ${projects}`
}

/** Everything that happened to a project, without duplicates. For a new project, only that it was created. */
function kindsOf({ change, fields = [] }: ProjectChange): ProjectChangeKind[] {
  if (change === 'added') return ['created']
  const kinds = fields.flatMap((field) => kindOf(field) ?? [])
  return [...new Set(change === 'removed' ? [...kinds, 'deleted' as const] : kinds)]
}

function kindOf({ after, field }: ProjectFieldChange): ProjectChangeKind | undefined {
  switch (field) {
    case 'name':
      return 'renamed'
    case 'retired':
      return after === true ? 'deleted' : 'back'
    case 'emoji':
    case 'icon':
      return 'mark'
    case 'color':
      return 'color'
    case 'about':
      return undefined
  }
}

export type ProjectChangeLine =
  | { kind: 'created' | 'look' | 'deleted' | 'back'; words: string }
  | { kind: 'renamed'; before: string; after: string }

/** The lines to show under a project. They don't repeat its new icon or color, which the row already shows. */
export function projectChangeLines(change: ProjectChange): ProjectChangeLine[] {
  const kinds = new Set(kindsOf(change))
  if (kinds.has('created')) return [{ kind: 'created', words: 'New project' }]
  const { fields = [] } = change
  const lines: ProjectChangeLine[] = []
  const mark = fields.some(({ after, field }) => field === 'emoji' && after) ? 'Emoji' : 'Icon'
  if (kinds.has('mark')) lines.push({ kind: 'look', words: kinds.has('color') ? `${mark} and color updated` : `${mark} updated` })
  else if (kinds.has('color')) lines.push({ kind: 'look', words: 'Color updated' })
  const name = fields.find(({ field }) => field === 'name')
  if (name) lines.push({ kind: 'renamed', before: String(name.before ?? ''), after: String(name.after ?? '') })
  if (kinds.has('deleted')) lines.push({ kind: 'deleted', words: 'Deleted' })
  if (kinds.has('back')) lines.push({ kind: 'back', words: 'Brought back' })
  return lines
}

type ShownProjectLook = { color?: string; emoji?: string; icon?: string; name?: string }

/** How a project looked before the turn, worked out from its current look and the turn's changes. */
export function projectLookBefore(now: ShownProjectLook, fields: readonly ProjectFieldChange[]): ShownProjectLook {
  const look: ShownProjectLook = {}
  for (const field of ['color', 'emoji', 'icon', 'name'] as const) if (now[field]) look[field] = now[field]
  for (const { before, field } of fields) {
    if (field === 'about' || field === 'retired') continue
    if (typeof before === 'string') look[field] = before
    else if (field !== 'name') delete look[field]
  }
  return look
}

/** The lines that only the new text has. */
export function linesAdded(before: string, after: string): string[] {
  const known = new Set(before.split('\n').map((each) => each.trim()))
  return after.split('\n').filter((each) => each.trim() && !known.has(each.trim()))
}

const counted = (count: number, one: string, many: string) => (count === 1 ? one : `${count} ${many}`)
