import type { DataPartName, DataParts } from '../../session-message/data-parts/catalogue.ts'
import type { SentChip } from '../../session-message/data-parts/sent-with-message.ts'
import type { DataPart, SessionMessagePart, TextPart } from '../../session-message/part.ts'
import { dataPartVisibility, isDataPart, joinedMidTurn } from '../../session-message/predicates.ts'
import type { StepPart } from '../step-part.ts'
import type { TranscriptMessage } from '../transcript-message.ts'

/** What the person, or the chat of a task, began a turn with. */
export type TurnOpener = {
  message: TranscriptMessage
  text?: TextPart
  files: DataParts['attachments']['files']
  folders: NonNullable<DataParts['attachments']['folders']>
  /** What the chat wrote to its task. */
  fromChat?: DataParts['fromChat']
  /** What the person was looking at and sent along. */
  chips: SentChip[]
  notes: DataPart[]
  joinedMidTurn: boolean
}

type AnyMessage = { role: string; parts: readonly (SessionMessagePart | StepPart)[] }

/** Whether a message begins a turn of its own. Any other message of the role `user` is a wake: news from the app to the agent. */
export function opensTurn({ parts, role }: AnyMessage): boolean {
  return role === 'user' && parts.some(isOpening)
}

function isOpening(part: SessionMessagePart | StepPart): boolean {
  switch (part.type) {
    case 'text':
      return /\S/.test(part.text)
    case 'data-asks':
    case 'data-fromChat':
      return true
    case 'data-attachments': {
      const { files, folders } = part.data
      return files.length > 0 || Boolean(folders?.length)
    }
    default:
      return false
  }
}

export function openerOf(message: TranscriptMessage): TurnOpener {
  const text = message.parts.findLast(
    (part): part is TextPart => part.type === 'text' && (part.state === 'streaming' || /\S/.test(part.text)),
  )
  const attachments = dataOf(message, 'attachments')
  const fromChat = dataOf(message, 'fromChat')
  return {
    message,
    ...(text ? { text } : {}),
    files: attachments?.files ?? [],
    folders: attachments?.folders ?? [],
    ...(fromChat ? { fromChat } : {}),
    chips: dataOf(message, 'viewContext')?.attached ?? [],
    notes: message.parts.filter((part): part is DataPart => isDataPart(part) && drawsNote(part)),
    joinedMidTurn: joinedMidTurn(message),
  }
}

/** The payload of a message's first note of a kind. */
export function dataOf<Name extends DataPartName>({ parts }: Pick<TranscriptMessage, 'parts'>, name: Name): DataParts[Name] | undefined {
  const part = parts.find(({ type }) => type === `data-${name}`)
  return part && 'data' in part ? (part.data as DataParts[Name]) : undefined
}

/** News for the agent. It reaches the person as the reply. */
const TOLD_BY_THE_REPLY: ReadonlySet<string> = new Set<DataPart['type']>([
  'data-appEvent',
  'data-branchedFrom',
  'data-fromChat',
  'data-modelChange',
])

/** Whether a note has a row of its own in the conversation. */
export function drawsNote(part: DataPart): boolean {
  if (dataPartVisibility(part) !== 'always' || TOLD_BY_THE_REPLY.has(part.type)) return false
  return part.type !== 'data-taskEvent' || part.data.events.some(({ stoppedBy }) => stoppedBy === 'app' || stoppedBy === 'person')
}
