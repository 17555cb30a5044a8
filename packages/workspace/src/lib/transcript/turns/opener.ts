import type { DataPartName, DataParts } from '../../session-message/data-parts/catalogue.ts'
import type { SentChip } from '../../session-message/data-parts/sent-with-message.ts'
import type { DataPart, SessionMessagePart, TextPart } from '../../session-message/part.ts'
import { dataPartVisibility, isDataPart, joinedMidTurn } from '../../session-message/predicates.ts'
import type { StepPart } from '../step-part.ts'
import type { TranscriptMessage } from '../transcript-message.ts'

/** The message from the person, or from a task's chat, that started a turn. */
export type TurnOpener = {
  message: TranscriptMessage
  text?: TextPart
  files: DataParts['attachments']['files']
  folders: NonNullable<DataParts['attachments']['folders']>
  /** What the chat's agent wrote to the task. */
  fromChat?: DataParts['fromChat']
  /** What the person had open and attached to the message. */
  chips: SentChip[]
  notes: DataPart[]
  joinedMidTurn: boolean
}

type AnyMessage = { role: string; parts: readonly (SessionMessagePart | StepPart)[] }

/** Whether a message starts a turn of its own. All other messages with the role `user` are news from the app to the agent. */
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
  const attachments = noteDataOf(message, 'attachments')
  const fromChat = noteDataOf(message, 'fromChat')
  return {
    message,
    ...(text ? { text } : {}),
    files: attachments?.files ?? [],
    folders: attachments?.folders ?? [],
    ...(fromChat ? { fromChat } : {}),
    chips: noteDataOf(message, 'viewContext')?.attached ?? [],
    notes: message.parts.filter((part): part is DataPart => isDataPart(part) && drawsNote(part)),
    joinedMidTurn: joinedMidTurn(message),
  }
}

/** The data of a message's first note with this name. */
export function noteDataOf<Name extends DataPartName>(
  { parts }: Pick<TranscriptMessage, 'parts'>,
  name: Name,
): DataParts[Name] | undefined {
  const part = parts.find(({ type }) => type === `data-${name}`)
  return part && 'data' in part ? (part.data as DataParts[Name]) : undefined
}

/** News for the agent that has no row, because the agent's reply tells the person about it. */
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
