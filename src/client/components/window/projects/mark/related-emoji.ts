import { useMemo } from 'react'
import type { DecisionBody } from '../../../../../../main/providers/decision/ask-decision-model.ts'
import { useDecision } from '../../../../lib/decision/use-decision.ts'
import type { Emoji } from './emoji-set.ts'

/** Skin tones and hair styles: parts of other emoji. */
const COMPONENTS = 2
/** As many as a question can offer and still be read well. */
const CHUNK = 250
const NONE = 'none'
const ACTIVITY = { purpose: 'project-emoji', surface: 'projects' }

/** The emoji are offered in chunks, each of which can name one. */
export function questionsFor(emoji: readonly Emoji[]): DecisionBody['questions'] {
  const offered = emoji.filter(({ group }) => group !== COMPONENTS)
  const chunks = Array.from({ length: Math.ceil(offered.length / CHUNK) }, (_, at) => offered.slice(at * CHUNK, (at + 1) * CHUNK))
  return Object.fromEntries(
    chunks.map((chunk, number) => [
      `emoji-${number}`,
      {
        type: 'choice' as const,
        instructions: 'Which emoji best represents the project named in the state? Pick none if nothing fits.',
        criteria: { [NONE]: 'None of these fit', ...Object.fromEntries(chunk.map(({ label, unicode }) => [unicode, label])) },
      },
    ]),
  )
}

/** The emoji that fit a project's name, for those who reach a model that can say. */
export function useRelatedEmoji(name: string, emoji: readonly Emoji[]): { isAvailable: boolean; suggestions?: Emoji[] } {
  const ask = useMemo(
    () => (name.trim() && emoji.length ? { questions: questionsFor(emoji), state: { project: name.trim() } } : undefined),
    [emoji, name],
  )
  const { available, latest } = useDecision(ask, { activity: ACTIVITY, queryKey: ['project-emoji', name.trim()] })
  const chosen = latest && Object.values(latest.answers).map(({ choice }) => choice)
  return {
    isAvailable: available === true,
    ...(chosen && { suggestions: chosen.flatMap((unicode) => emoji.find((each) => each.unicode === unicode) ?? []) }),
  }
}
