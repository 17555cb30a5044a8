import { skillMentionToken, splitSkillText } from '@tesselwick/shared/prompt-text/skill-mentions.ts'

type SlashSegment = { type: 'text'; text: string } | { type: 'slash'; name: string }

/** Splits a text into plain parts and commands. A command is a slash and a name at any position. A mention of a skill doesn't count. */
export function splitSlashCommands(text: string): SlashSegment[] {
  const segments: SlashSegment[] = []
  const addText = (words: string) => {
    const last = segments.at(-1)
    if (last?.type === 'text') last.text += words
    else if (words) segments.push({ type: 'text', text: words })
  }
  for (const part of splitSkillText(text)) {
    if (part.kind === 'slash') segments.push({ type: 'slash', name: part.name })
    else addText(part.kind === 'skill' ? skillMentionToken(part.name) : part.text)
  }
  return segments
}
