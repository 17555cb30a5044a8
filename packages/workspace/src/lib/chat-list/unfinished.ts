import type { DeviceId } from '../ids/device-id.ts'
import { thisDevice } from '../files/open-places.ts'
import type { FoldedSession } from '../records/fold/folded-chat.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { endedWithApp } from '../session-message/broken-off.ts'
import { isToolPart } from '../session-message/predicates.ts'
import { transcriptMessage } from '../transcript/transcript-message.ts'
import { opensTurn } from '../transcript/turns/opener.ts'

/** Another computer that has begun a turn and not ended it. `at` is when its records last grew, or 0 if the app was closed there in the turn. */
type UnfinishedElsewhere = { device: DeviceId; at: number }

export type Unfinished = {
  elsewhere?: UnfinishedElsewhere
  /** When this computer began what it hasn't finished. It is at work on it, or was as the app ended. */
  begunHere?: number
}

/**
 * Finds the computer whose agent is in the session's last turn, or was when it stopped. Nobody hears of its end if that computer was
 * switched off. Empty if the turn has ended.
 */
export function unfinishedIn({ messages, updatedAt, writtenBy }: FoldedSession): Unfinished {
  // News that nobody has answered is no turn.
  const index = messages.findLastIndex((message) => message.role === 'assistant' || opensTurn(message))
  const last = messages[index]
  const device = last && isUnfinished(last) ? writtenBy.get(last.id) : undefined
  if (last && device && device !== thisDevice()) return { elsewhere: { device, at: endedWithApp(last) ? 0 : updatedAt.getTime() } }
  const begun = device ? last : messages.slice(index + 1).find((news) => tellsOfCutOffTask(news) && writtenBy.get(news.id) === thisDevice())
  return begun ? { begunHere: begun.metadata.createdAt.getTime() } : {}
}

/** Whether a message says that the end of the app stopped a task, to which the chat had left its work. */
const tellsOfCutOffTask = ({ parts }: SessionMessage) =>
  parts.some((part) => part.type === 'data-taskEvent' && part.data.events.some(({ stoppedBy }) => stoppedBy === 'app'))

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
