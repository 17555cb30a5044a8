import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { developerNotes, mayBeNote, type DeveloperNoteBody } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { drawnMessages } from '@tesselwick/workspace/lib/transcript/drawn-messages.ts'
import { turnsOf, type TurnCache } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import type { PartLookup, TranscriptRecords } from '../../../components/transcript/records-context.ts'
import type { Frame, Scenario } from '../-scenarios/frame.ts'

/** Restated with every message; only what differs from the last is told. */
const STATES = new Set(['data-browserStatus', 'data-project', 'data-viewContext', 'data-workspaceInstructions'])

/** What the agent was told up to a frame. `known`: the parts that told it something, where the chat itself has the words. */
export function notesOfFrame(
  { isAgentRunning, messages }: Frame,
  { known, parts, turnCache }: { known: Scenario['notes']; parts: PartLookup; turnCache: TurnCache },
): TranscriptRecords['developerNotes'] {
  const sessionId = messages.at(-1)?.metadata.sessionId
  if (!sessionId) return undefined
  const turns = turnsOf(drawnMessages(messages), { isRunning: isAgentRunning, sessionId }, turnCache)
  if (known)
    return { notes: developerNotes(messages, { isNote: ({ metadata }) => known.has(metadata.id), sessionId, turns }), bodies: 'asked' }
  const repeated = repeatedStates(messages.flatMap((message) => message.parts))
  const notes = developerNotes(messages, { isNote: (part) => mayBeNote(part) && !repeated.has(part), sessionId, turns })
  return { notes, bodies: { get: (id) => writtenBody(parts.get(id)) } }
}

function repeatedStates(parts: readonly SessionMessagePart[]): ReadonlySet<SessionMessagePart> {
  const told = new Map<string, string>()
  return new Set(
    parts.filter((part) => {
      if (!STATES.has(part.type) || !('data' in part)) return false
      const state = JSON.stringify(part.data)
      const isRepeated = told.get(part.type) === state
      told.set(part.type, state)
      return isRepeated
    }),
  )
}

/** No model ever read a written chat: its notes show what the words would be made of. */
function writtenBody(part: SessionMessagePart | undefined): DeveloperNoteBody | undefined {
  if (part?.type === 'data-requestNote') return { text: part.data.text, wasSent: true }
  return part && 'data' in part ? { detail: JSON.stringify(part.data, null, 2), wasSent: false } : undefined
}
