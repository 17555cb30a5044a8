import { splitBy, type TextSegment } from './split-by.ts'

type SkillSegment = { kind: 'skill'; name: string }
/** A typed slash and a name. It only counts as a mention if a skill has that name. */
type SlashSegment = { kind: 'slash'; name: string }

/** A link with a scheme of its own, whose label and target name the same skill. */
const SKILL_MENTION_PATTERN = /\[\/([^[\]\s]+)\]\(skill:([^()\s]+)\)/g
const BARE_MENTION = /(?<=^|[\s(["'])\/([\p{L}\p{N}](?:[\p{L}\p{N}_:-]*[\p{L}\p{N}_])?)(?=[.,;:!?)\]"']*(?:\s|$))/gu
const EITHER = new RegExp(`${SKILL_MENTION_PATTERN.source}|${BARE_MENTION.source}`, 'gu')

export function skillMentionToken(name: string): string {
  const written = name.replace(/[%[\]()\s]/g, (character) =>
    // ASCII characters are encoded by hand, because `encodeURIComponent` leaves parentheses as they are.
    character < '\x80' ? `%${character.charCodeAt(0).toString(16).padStart(2, '0')}` : encodeURIComponent(character),
  )
  return `[/${written}](skill:${written})`
}

export const skillMentionLabel = (name: string) => `/${name}`

/** Splits a line into mentions of skills and the text between them. */
export function splitSkillMention(line: string): (TextSegment | SkillSegment)[] {
  return splitBy(line, SKILL_MENTION_PATTERN, readMention)
}

/** Like `splitSkillMention`, but also finds mentions that were typed or pasted as plain words. */
export function splitSkillText(line: string): (TextSegment | SkillSegment | SlashSegment)[] {
  return splitBy(line, EITHER, (match) => (match[3] === undefined ? readMention(match) : { kind: 'slash' as const, name: match[3] }))
}

/** Replaces each mention of a skill with its full name, for models. */
export function renderSkillMentionsAsText(text: string, labelOf = skillMentionLabel): string {
  return text.replace(SKILL_MENTION_PATTERN, (token, label: string, target: string) => {
    const name = nameOf(label, target)
    return name === undefined ? token : labelOf(name)
  })
}

/** Does the same for titles. People know a skill by its name, without the source that tells it from others of that name. */
export const nameSkills = (text: string): string =>
  renderSkillMentionsAsText(text, (name) => skillMentionLabel(name.replace(/^[a-z-]+:/, '')))

function readMention(match: RegExpExecArray): SkillSegment | undefined {
  const name = nameOf(match[1], match[2])
  return name === undefined ? undefined : { kind: 'skill', name }
}

function nameOf(label: string, target: string): string | undefined {
  if (label !== target) return undefined
  try {
    return decodeURIComponent(target)
  } catch {
    // Typed by hand with a bare "%", so it isn't a mention.
    return undefined
  }
}
