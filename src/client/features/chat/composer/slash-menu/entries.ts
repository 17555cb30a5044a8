import type { ReactElement } from 'react'
import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields } from '../../../../kit/find/bounded-fuzzy.ts'
import type { NamedSkill } from '../prompt-document/prompt-text.ts'
import type { SlashMenu, SlashRange } from './slash-range.ts'

/** An action of the composer itself. */
export type ComposerAction = { label: string; icon: ReactElement; onSelect: () => void }
export type ComposerCommand = { name: string; description: string; icon: ReactElement; onSelect: () => void }
export type ComposerApp = { name: string; slug: string; site?: string }
export type ComposerSkill = NamedSkill & {
  name: string
  description: string
  /** Where the skill comes from, and where it is stored. */
  source?: { label: string; location?: string }
}

type Ranges = readonly number[] | undefined
type ActionMatch = { action: ComposerAction; labelRanges: Ranges }
export type SkillMatch = { skill: ComposerSkill; nameRanges: Ranges; descriptionRanges: Ranges }
export type MenuEntry =
  | ({ kind: 'action' } & ActionMatch)
  | { kind: 'command'; command: ComposerCommand }
  | ({ kind: 'skill' } & SkillMatch)
  | { kind: 'app'; app: ComposerApp; ranges: Ranges }

export const entryId = (menuId: string, index: number) => `${menuId}-${index}`

export type MenuSource = {
  actions?: readonly ComposerAction[]
  commands?: readonly ComposerCommand[]
  skills?: readonly ComposerSkill[]
  apps?: readonly ComposerApp[]
}

const MOST_APPS = 6
const MOST_SKILLS = 40
const fuzzy = boundedFuzzy()

/**
 * The entries that the menu offers for a slash word. The composer's actions are offered only at the start of the text or when their name is
 * typed.
 */
export function menuEntries(
  { atStart, query }: SlashRange,
  { actions = [], apps = [], commands = [], skills = [] }: MenuSource,
): MenuEntry[] {
  const offersAll = atStart || query !== ''
  // Later in the text, a slash may well begin a path. "/tmp" there must not offer a skill that only mentions such files in its description.
  const isMeant = ({ descriptionRanges }: SkillMatch) => atStart || !descriptionRanges
  return [
    ...(offersAll ? matchComposerActions(actions, query).map((match) => ({ kind: 'action' as const, ...match })) : []),
    ...(offersAll ? search(commands, query, ({ name }) => name).map(({ item }) => ({ kind: 'command' as const, command: item })) : []),
    ...matchSkills(skills, query)
      .filter(isMeant)
      .slice(0, MOST_SKILLS)
      .map((match) => ({ kind: 'skill' as const, ...match })),
    ...search(apps, query, ({ name }) => name)
      .slice(0, MOST_APPS)
      .map(({ item, ranges }) => ({ kind: 'app' as const, app: item, ranges })),
  ]
}

/**
 * The place of the entry that is highlighted, and that Enter picks. After other words, a slash may just as well end the message, as in "rm -rf /".
 * There, only the arrow keys or the beginning of a name show that the person means an entry.
 */
export function highlightedPlace({ index, isStepped, menu }: SlashMenu, entries: readonly MenuEntry[]): number | undefined {
  const entry = entries.at(index)
  if (!menu || !entry) return undefined
  const { atStart, query } = menu
  const isNamed = query.length >= 2 && namesOf(entry).some((name) => name.toLowerCase().startsWith(query.toLowerCase()))
  return atStart || isStepped || isNamed ? index : undefined
}

function namesOf(entry: MenuEntry): string[] {
  switch (entry.kind) {
    case 'action':
      return [entry.action.label]
    case 'command':
      return [entry.command.name]
    case 'app':
      return [entry.app.name]
    case 'skill':
      return [entry.skill.name, entry.skill.qualifiedName]
  }
}

/** Keeps the actions in order, because a short list that only shrinks is easier to aim at. */
export const matchComposerActions = (actions: readonly ComposerAction[], query: string): ActionMatch[] =>
  search(actions, query, ({ label }) => label)
    .toSorted((a, b) => actions.indexOf(a.item) - actions.indexOf(b.item))
    .map(({ item, ranges }) => ({ action: item, labelRanges: ranges }))

export function matchSkills(
  skills: readonly ComposerSkill[],
  query: string,
  { limit, scope }: { limit?: number; scope?: 'name' } = {},
): SkillMatch[] {
  const fields = ({ description, name, qualifiedName }: ComposerSkill) =>
    joinFuzzyFields(scope === 'name' ? [name] : [qualifiedName, description])
  return search(skills, query, (skill) => fields(skill).haystack)
    .slice(0, limit)
    .map(({ item: skill, ranges }) => {
      const [name, description] = fields(skill).splitRanges(ranges)
      const prefix = scope === 'name' ? 0 : skill.qualifiedName.length - skill.name.length
      return { skill, nameRanges: rangesOverPlainName(name, prefix), descriptionRanges: description }
    })
}

/** Shifts matched ranges to a name without its prefix, and drops what matched in the prefix. */
export function rangesOverPlainName(ranges: Ranges, prefixLength: number): Ranges {
  if (!ranges || prefixLength <= 0) return ranges
  const own: number[] = []
  for (let index = 0; index < ranges.length; index += 2) {
    const [from, to] = [Math.max(0, ranges[index] - prefixLength), ranges[index + 1] - prefixLength]
    if (to > from) own.push(from, to)
  }
  return own.length ? own : undefined
}

/** The matching items, best first. An empty query returns all of them in their own order. */
function search<Item>(items: readonly Item[], query: string, textOf: (item: Item) => string): { item: Item; ranges: Ranges }[] {
  if (query === '') return items.map((item) => ({ item, ranges: undefined }))
  return fuzzyPlaces(fuzzy, items.map(textOf), query).map(({ place, ranges }) => ({ item: items[place], ranges }))
}
