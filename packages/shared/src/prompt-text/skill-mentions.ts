import { splitBy, type TextSegment } from './split-by.ts'

type SkillSegment = { kind: 'skill'; name: string }
/** A slash and a name written as words: a mention only once a skill answers to the name. */
type SlashSegment = { kind: 'slash'; name: string }

/** A link of its own scheme whose label names the same skill as its target. */
const SKILL_MENTION_PATTERN = /\[\/([^[\]\s]+)\]\(skill:([^()\s]+)\)/g
const BARE_MENTION = /(?<=^|[\s(["'])\/([\p{L}\p{N}](?:[\p{L}\p{N}_:-]*[\p{L}\p{N}_])?)(?=[.,;:!?)\]"']*(?:\s|$))/gu
const EITHER = new RegExp(`${SKILL_MENTION_PATTERN.source}|${BARE_MENTION.source}`, 'gu')

export function skillMentionToken(name: string): string {
  const written = name.replace(/[%[\]()\s]/g, (character) =>
    // Written out for ASCII: `encodeURIComponent` lets parentheses pass.
    character < '\x80' ? `%${character.charCodeAt(0).toString(16).padStart(2, '0')}` : encodeURIComponent(character),
  )
  return `[/${written}](skill:${written})`
}

/** How the mention of a skill reads as plain text. */
export const skillMentionLabel = (name: string) => `/${name}`

/** A line's mention tokens and the words between them. */
export function splitSkillMention(line: string): (TextSegment | SkillSegment)[] {
  return splitBy(line, SKILL_MENTION_PATTERN, readMention)
}

/** As `splitSkillMention`, with the mentions that were typed or pasted as bare words too. */
export function splitSkillText(line: string): (TextSegment | SkillSegment | SlashSegment)[] {
  return splitBy(line, EITHER, (match) => (match[3] === undefined ? readMention(match) : { kind: 'slash' as const, name: match[3] }))
}

/** A prompt as a model or a title reads it, each mention as its label. */
export function renderSkillMentionsAsText(text: string): string {
  return text.replace(SKILL_MENTION_PATTERN, (token, label: string, target: string) => {
    const name = nameOf(label, target)
    return name === undefined ? token : skillMentionLabel(name)
  })
}

function readMention(match: RegExpExecArray): SkillSegment | undefined {
  const name = nameOf(match[1], match[2])
  return name === undefined ? undefined : { kind: 'skill', name }
}

function nameOf(label: string, target: string): string | undefined {
  if (label !== target) return undefined
  try {
    return decodeURIComponent(target)
  } catch {
    // Written by hand, with a bare "%": no mention of ours.
    return undefined
  }
}
