import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { SKILL_NAMES, type SkillRecord } from '../../base/skills/skill-record.ts'
import { BUNDLED_SOURCES, sourceRank } from '../../../src/shared/skill-sources.ts'

type CatalogSkill = Pick<SkillRecord, 'description' | 'id' | 'name' | 'qualifiedName' | 'source'>
/** `name` is the skill's id, with which the agent loads it. */
type CatalogEntry = { name: string; description: string }
type SkillCatalog = {
  entries: CatalogEntry[]
  /** How many skills didn't fit at all, and how many descriptions were shortened. */
  omitted: number
  shortened: number
  xml: string
}

/** In characters, for any number of skills. About five thousand tokens. */
const CATALOG_CHAR_BUDGET = 20_000
const CATALOG_TAGS = { availableSkills: 'available_skills' } as const
const OPENING = `<${CATALOG_TAGS.availableSkills}>`
const CLOSING = `</${CATALOG_TAGS.availableSkills}>`
/** Both lines, and the line break after the first. */
const WRAPPER_COST = OPENING.length + CLOSING.length + 1
/** The share of the space that complete descriptions may take. */
const WHOLE_SKILL_RESERVE_SHARE = 0.5
/** These keep their whole description, because other texts of the app rely on the agent knowing when to use them. */
const NAMED_SKILLS: ReadonlySet<string> = new Set([SKILL_NAMES.skillCreator, SKILL_NAMES.tesselwickGuide])

const ENTITIES: Readonly<Record<string, string>> = { '"': '&quot;', '&': '&amp;', '<': '&lt;', '>': '&gt;' }
/** Escapes a text and puts it on one line. */
const escaped = (text: string) => text.replace(/["&<>]/g, (character) => ENTITIES[character]).replace(/\s/g, ' ')
const escapedLength = (text: string) => escaped(text).length
const renderEntry = ({ description, name }: CatalogEntry) => `<skill name="${escaped(name)}">${escaped(description)}</skill>`

/** A list of the skills for the agent, limited to the budget. To make room, descriptions are shortened first, and then left out. */
export function renderSkillCatalog(skills: readonly CatalogSkill[], budget: number = CATALOG_CHAR_BUDGET): SkillCatalog {
  if (!skills.length) return { entries: [], omitted: 0, shortened: 0, xml: `<${CATALOG_TAGS.availableSkills} />` }
  const working = skills.toSorted(inCatalogOrder).map(({ description, id, qualifiedName, source }) => ({
    name: id,
    description,
    shown: description,
    descriptionCost: escapedLength(description),
    nameOnlyCost: renderEntry({ name: id, description: '' }).length + 1,
    bundled: BUNDLED_SOURCES.has(source),
    named: NAMED_SKILLS.has(qualifiedName),
  }))
  type Working = (typeof working)[number]
  const describedBy = (entries: readonly Working[]) => sum(entries.map(({ descriptionCost }) => descriptionCost))
  const room = budget - WRAPPER_COST
  const forDescriptions = room - sum(working.map(({ nameOnlyCost }) => nameOnlyCost))
  if (describedBy(working) <= forDescriptions) return build(working, 0)

  if (forDescriptions >= 0) {
    const reserve = forDescriptions * WHOLE_SKILL_RESERVE_SHARE
    const choices = [working.filter(({ bundled, named }) => bundled || named), working.filter(({ named }) => named)]
    const whole = new Set(choices.find((entries) => describedBy(entries) <= reserve))
    const cap = fairShareLength(
      working.filter((entry) => !whole.has(entry)).map(({ descriptionCost }) => descriptionCost),
      forDescriptions - describedBy(Array.from(whole)),
    )
    const cut = (entry: Working) => ({ ...entry, shown: trimDescriptionToEscapedLength(entry.description, cap) })
    return build(
      working.map((entry) => (whole.has(entry) ? entry : cut(entry))),
      0,
    )
  }

  let left = room
  const fitting = working.filter(({ nameOnlyCost }) => {
    if (nameOnlyCost > left) return false
    left -= nameOnlyCost
    return true
  })
  return build(
    fitting.map((entry) => ({ ...entry, shown: '' })),
    working.length - fitting.length,
  )
}

const inCatalogOrder = (one: CatalogSkill, other: CatalogSkill) =>
  sourceRank(one.source) - sourceRank(other.source) ||
  one.source.localeCompare(other.source) ||
  one.name.localeCompare(other.name) ||
  one.id.localeCompare(other.id)

const sum = (numbers: readonly number[]) => numbers.reduce((total, each) => total + each, 0)

function build(entries: readonly (CatalogEntry & { shown: string })[], omitted: number): SkillCatalog {
  const shown = entries.map((entry) => ({ name: entry.name, description: entry.shown }))
  return {
    entries: shown,
    omitted,
    shortened: entries.filter((entry) => entry.shown !== entry.description).length,
    xml: [OPENING, ...shown.map(renderEntry), CLOSING].join('\n'),
  }
}

/** The length to which texts must be cut so that together they fit the budget. Space that short ones don't need goes to the others. */
export function fairShareLength(lengths: readonly number[], budget: number): number {
  let left = budget
  for (const [index, length] of lengths.toSorted((one, other) => one - other).entries()) {
    const sharers = lengths.length - index
    if (length * sharers > left) return Math.floor(left / sharers)
    left -= length
  }
  return Infinity
}

export function trimDescriptionToEscapedLength(value: string, cap: number): string {
  let [length, left] = [0, cap]
  for (const character of value) {
    left -= escapedLength(character)
    if (left < 0) return truncateAtWordBoundary(value, length)
    length += character.length
  }
  return value
}

/** The ellipsis counts as a part of the text. */
function truncateAtWordBoundary(text: string, most: number): string {
  if (text.length <= most) return text
  if (most < 2) return ''
  const start = startOfText(text, most - 1)
  const word = /\s/.test(text[start.length]) ? start.length : start.search(/\s\S*$/)
  return `${(word > 0 ? start.slice(0, word) : start).trimEnd()}…`
}
