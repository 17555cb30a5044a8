import type { AppMention } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { splitAppMentions } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { DICTATED_PATTERN, splitDictatedText } from '@tesselwick/shared/prompt-text/dictated.ts'
import { splitLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { skillMentionLabel, splitSkillMention } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { splitSlashCommands } from '../../../lib/slash-commands.ts'
import { splitPaths } from '../../../lib/typed-path/paths-in-text.ts'

export type WordSegment =
  | { type: 'text'; text: string }
  /** `path`: the place that was meant, without the escapes and addresses in which it may be written. */
  | { type: 'path'; path: string; text: string }
  | { type: 'link'; label: string; href: string }
  | { type: 'app'; app: AppMention }
  /** A slash and a name as they were typed: a skill's only once one answers to it. */
  | { type: 'slash'; name: string }
  | { type: 'skill'; name: string }

/** A line of a sent message as what it names and the words between, in the order in which the composer reads it back. */
export function segmentsOf(line: string, platform: string): WordSegment[] {
  return splitSkillMention(line).flatMap((part): WordSegment[] =>
    part.kind === 'skill'
      ? [{ type: 'skill', name: part.name }]
      : splitSlashCommands(part.text).flatMap((own) => (own.type === 'slash' ? [own] : wordsWithApps(own.text, platform))),
  )
}

const wordsWithApps = (text: string, platform: string): WordSegment[] =>
  splitAppMentions(text).flatMap((own): WordSegment[] =>
    own.kind === 'app' ? [{ type: 'app', app: own.app }] : splitDictatedText(own.text).flatMap((run) => typedWords(run, platform)),
  )

function typedWords({ dictated, text }: { dictated: boolean; text: string }, platform: string): WordSegment[] {
  // What was said is words, whatever it looks like.
  if (dictated) return [{ type: 'text', text }]
  return splitLinks(text).flatMap((part): WordSegment[] => {
    if (part.kind === 'link') return [{ type: 'link', label: part.label, href: part.href }]
    return splitPaths(part.text, platform).map((piece) => (piece.type === 'path' ? { ...piece, path: piece.path.written } : piece))
  })
}

/** A sent message as plain words: what was named goes by its name, and what was typed stays as it is. */
export const plainWords = (text: string): string =>
  splitSkillMention(text.trim())
    .flatMap((part) => (part.kind === 'skill' ? skillMentionLabel(part.name) : splitAppMentions(part.text).map(namedOrTyped)))
    .join('')
const namedOrTyped = (own: ReturnType<typeof splitAppMentions>[number]) =>
  own.kind === 'app'
    ? own.app.name
    : splitDictatedText(own.text)
        .map((run) => run.text)
        .join('')

/** Whether nothing of a message was typed. */
export const isAllDictated = (text: string): boolean => {
  const typed = text.replace(DICTATED_PATTERN, '')
  return typed !== text && typed.trim() === ''
}

const HELD_WHOLE_CHARS = 40
const HELD_LEAD_CHARS = 16

/** How much of a path stays on the line of its icon. */
export function heldHead(path: string): string {
  if (path.length <= HELD_WHOLE_CHARS) return path
  const lead = /^[^\\/]*[\\/]?[^\\/]*/.exec(path)![0]
  return lead.length <= HELD_LEAD_CHARS ? lead : String.fromCodePoint(path.codePointAt(0)!)
}
