import type { AppMention } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { splitAppMentions } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { DICTATED_PATTERN, splitDictatedText } from '@tesselwick/shared/prompt-text/dictated.ts'
import { splitLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { skillMentionLabel, splitSkillMention } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { splitSlashCommands } from '../../composer/slash-commands.ts'
import { splitPaths } from '../../../../common/files/typed-path/paths-in-text.ts'

export type WordSegment =
  | { type: 'text'; text: string }
  /** `path` is the plain path, without the escapes or address that the text may contain. */
  | { type: 'path'; path: string; text: string }
  | { type: 'link'; label: string; href: string }
  | { type: 'app'; app: AppMention }
  /** A slash and a name as typed. It counts as a skill only if one has that name. */
  | { type: 'slash'; name: string }
  | { type: 'skill'; name: string }

/** Splits a line of a sent message into what it names and the text between, in the same order as the composer. */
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
  // Dictated text is always plain text, whatever it looks like.
  if (dictated) return [{ type: 'text', text }]
  return splitLinks(text).flatMap((part): WordSegment[] => {
    if (part.kind === 'link') return [{ type: 'link', label: part.label, href: part.href }]
    return splitPaths(part.text, platform).map((piece) => (piece.type === 'path' ? { ...piece, path: piece.path.written } : piece))
  })
}

/** A sent message as plain text. Mentions are replaced by their names, and typed text stays as it is. */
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

/** Whether a message was dictated completely. */
export const isAllDictated = (text: string): boolean => {
  const typed = text.replace(DICTATED_PATTERN, '')
  return typed !== text && typed.trim() === ''
}

const HELD_WHOLE_CHARS = 40
const HELD_LEAD_CHARS = 16

/** The beginning of a path that stays on the same line as its icon. */
export function heldHead(path: string): string {
  if (path.length <= HELD_WHOLE_CHARS) return path
  const lead = /^[^\\/]*[\\/]?[^\\/]*/.exec(path)![0]
  return lead.length <= HELD_LEAD_CHARS ? lead : String.fromCodePoint(path.codePointAt(0)!)
}
