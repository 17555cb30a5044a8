import type { DeviceId } from '../ids/device-id.ts'
import { thisDevice } from '../files/open-places.ts'
import type { FoldedSession } from '../records/fold/folded-chat.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { endedWithApp } from '../session-message/broken-off.ts'
import { isToolPart } from '../session-message/predicates.ts'
import { transcriptMessage } from '../transcript/transcript-message.ts'
import { opensTurn } from '../transcript/turns/opener.ts'

/** Another computer that has begun a turn and not ended it. `at` is when its records last grew, or 0 if the app was closed there in the turn. */
export type UnfinishedElsewhere = { device: DeviceId; at: number }

/**
 * Finds the computer whose agent is in the session's last turn, or was when it stopped. Nobody hears of its end if that computer was
 * switched off. Undefined if the turn has ended, or if it is this computer's own.
 */
export function unfinishedElsewhere({ messages, updatedAt, writtenBy }: FoldedSession): UnfinishedElsewhere | undefined {
  // News that nobody has answered is no turn.
  const last = messages.findLast((message) => message.role === 'assistant' || opensTurn(message))
  const device = last && isUnfinished(last) ? writtenBy.get(last.id) : undefined
  return device && device !== thisDevice() ? { device, at: endedWithApp(last!) ? 0 : updatedAt.getTime() } : undefined
}

/** Whether the agent still had something to say after this message. A reply only gets into the records with its first call or its end. */
function isUnfinished(message: SessionMessage): boolean {
  const { endedAt, error, finishedAt, finishReason } = message.metadata
  if (message.role === 'user') return true
  if (error) return endedWithApp(message)
  if (!finishedAt && !endedAt) return true
  if (finishReason !== 'tool-calls' && finishReason !== 'length') return false
  // After these, the agent waits for its tasks or for the person.
  const waits = transcriptMessage(message)?.parts.some(
    (part) => isToolPart(part) || (part.type === 'step' && (part.putsUpCard || (part.startedTasks ?? part.sentTasks))),
  )
  return !waits
}
