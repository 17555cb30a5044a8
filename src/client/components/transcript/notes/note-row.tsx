import { memo, type ComponentType, type ReactNode } from 'react'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { dataPartVisibility } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { SentAsksNote } from '../../window/asks/sent-asks-note.tsx'
import { ChatChangesNote } from './chat-changes-note.tsx'
import { PermissionAnswerNote } from './permission-answer-note.tsx'

type NoteOf<Type extends DataPart['type']> = ComponentType<{ chatId?: string; part: Extract<DataPart, { type: Type }> }>

/** The notes of a transcript, by what they tell of. What is not listed here draws nothing. */
const NOTES: { [Type in DataPart['type']]?: NoteOf<Type> } = {
  'data-asks': ({ part }) => <SentAsksNote data={part.data} />,
  'data-chatChanges': ChatChangesNote,
  'data-permissionAnswer': PermissionAnswerNote,
}

/** Whether a note has anything to draw, so that it takes no room where it has not. */
export const isNoteDrawn = (part: DataPart): boolean => dataPartVisibility(part) === 'always' && NOTES[part.type] !== undefined

/** What happened around a turn, as a row. */
export function renderDataPart(part: DataPart, chatId?: string): ReactNode {
  if (!isNoteDrawn(part)) return null
  const Note = NOTES[part.type] as ComponentType<{ chatId?: string; part: DataPart }>
  return <Note chatId={chatId} key={part.metadata.id} part={part} />
}

export const NoteRow = memo(function NoteRow({ chatId, part }: { chatId?: string; part: DataPart }) {
  return renderDataPart(part, chatId)
})
