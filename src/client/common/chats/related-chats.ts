import type { DecisionBody, DecisionResponse } from '../../../../main/providers/decision/ask-decision-model.ts'

// Finds chats that match the meaning of a search, although they don't contain its words.

const PER_REQUEST = 40
const MEANINGFUL = 'meaningful'
const MEANINGFUL_AT_LEAST = 0.5
const FITS_AT_LEAST = 0.7
const MOST = 8

/** Asks one question about each chat's title, after a first one about whether the search means anything. */
export function requestsFor(search: string, chats: readonly { title: string }[]): DecisionBody[] {
  const questions: [string, DecisionBody['questions'][string]][] = [
    [
      MEANINGFUL,
      {
        type: 'noul',
        instructions:
          'Does the search in the state name a subject, task, or thing a chat could be about, rather than random keystrokes or filler?',
      },
    ],
    ...chats.map(({ title }, index): [string, DecisionBody['questions'][string]] => [
      String(index),
      { type: 'noul', instructions: `Is the chat titled "${title}" related to what the search in the state names?` },
    ]),
  ]
  const size = Math.ceil(questions.length / Math.ceil(questions.length / PER_REQUEST))
  return Array.from({ length: Math.ceil(questions.length / size) }, (_, part) => ({
    state: { search },
    questions: Object.fromEntries(questions.slice(part * size, (part + 1) * size)),
  }))
}

/** Returns the chats that match, the best first. */
export function fittingChats<Chat>(chats: readonly Chat[], { answers }: Pick<DecisionResponse, 'answers'>): Chat[] {
  if ((answers[MEANINGFUL]?.noul ?? 0) < MEANINGFUL_AT_LEAST) return []
  return chats
    .map((chat, index) => ({ chat, fit: answers[String(index)]?.noul ?? 0 }))
    .filter(({ fit }) => fit >= FITS_AT_LEAST)
    .toSorted((one, other) => other.fit - one.fit)
    .slice(0, MOST)
    .map(({ chat }) => chat)
}
