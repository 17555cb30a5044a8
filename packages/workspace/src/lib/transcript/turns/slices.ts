import { joinedMidTurn } from '../../session-message/predicates.ts'
import type { TranscriptMessage } from '../transcript-message.ts'
import { opensTurn } from './opener.ts'

/**
 * Cuts a session into its turns. Where a message stands decides, and what it brings:
 *
 * | message | turn |
 * | --- | --- |
 * | the session's first | begins one |
 * | the person's, or the chat's to its task (`opensTurn`) | begins one, also in the middle of another |
 * | a reply | goes on with the turn, a new attempt after a failure or a summary included |
 * | news that the agent heard while it worked (`joinedMidTurn`) | goes on with the turn |
 * | the person's answer to what the turn asked them | goes on with the turn, also after its last words |
 * | other news (a task, a process, an app) after the agent's finished words | begins one, without an opener |
 * | other news after anything else: a call, a stop, a failure, other news | goes on with the turn |
 */
export function turnSlices(messages: readonly TranscriptMessage[]): TranscriptMessage[][] {
  const slices: TranscriptMessage[][] = []
  for (const message of messages) {
    const current = slices.at(-1)
    if (!current || beginsTurn(message, current)) slices.push([message])
    else current.push(message)
  }
  return slices
}

function beginsTurn(message: TranscriptMessage, before: readonly TranscriptMessage[]): boolean {
  if (message.role !== 'user') return false
  if (opensTurn(message)) return true
  return !joinedMidTurn(message) && !isAnswer(message) && endedInWords(before)
}

/** Whether a wake brings what the person did about a card, a sign-in or a page that the agent waited on. */
function isAnswer({ parts }: Pick<TranscriptMessage, 'parts'>): boolean {
  return parts.some((part) => {
    switch (part.type) {
      case 'data-pageTakeover':
      case 'data-permissionAnswer':
      case 'data-questionAnswer':
      case 'data-signedIn':
        return true
      case 'data-appEvent':
        return part.data.ask !== undefined
      default:
        return false
    }
  })
}

/** Whether the newest message of a turn ended with words that the agent finished saying. */
function endedInWords(slice: readonly TranscriptMessage[]): boolean {
  const last = slice.at(-1)
  if (last?.role !== 'assistant' || isStillGoing(last)) return false
  const part = last.parts.findLast(({ type }) => type === 'text' || type === 'step')
  return part?.type === 'text' && /\S/.test(part.text)
}

/** Whether a reply is still being written. One that failed or was stopped is not. */
export function isStillGoing({ metadata, role }: Pick<TranscriptMessage, 'metadata' | 'role'>): boolean {
  return role === 'assistant' && !metadata.finishedAt && !metadata.endedAt && !metadata.error
}
