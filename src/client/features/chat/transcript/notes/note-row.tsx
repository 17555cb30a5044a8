/*
 * Picks the component that draws a data part and first checks that it would show something. The
 * row runs the same check that is exported, so a caller that asks beforehand gets the answer that
 * the drawing follows.
 */
import { memo, type ComponentType, type ReactNode } from 'react'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { drawsNote } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { FileChangesNote, pathsHandedOver } from './file-changes-note.tsx'
import { ChatChangesNote, FolderChangesNote, PermissionAnswerNote, SetupChangesNote } from './late-notes.ts'
import { TaskEventNote } from './task-event-note.tsx'

const SentAsksNote = late(async () => (await import('../../../../common/comments/sent-comments-note.tsx')).SentAsksNote)

/**
 * Ties each entry to the part of its own type, so a component can't be listed under a type whose
 * data it doesn't take.
 */
type NoteOf<Type extends DataPart['type']> = ComponentType<{ chatId?: string; part: Extract<DataPart, { type: Type }> }>

/** The component for each type of note. Types that aren't listed draw nothing. */
const NOTES: { [Type in DataPart['type']]?: NoteOf<Type> } = {
  'data-asks': ({ part }) => <SentAsksNote data={part.data} />,
  'data-chatChanges': ChatChangesNote,
  'data-fileChanges': FileChangesNote,
  'data-folderChanges': FolderChangesNote,
  'data-permissionAnswer': PermissionAnswerNote,
  'data-setupChanges': SetupChangesNote,
  'data-taskEvent': TaskEventNote,
}

/** Whether a note draws anything. If not, it must not take up space. */
export function isNoteDrawn(part: DataPart): boolean {
  if (!drawsNote(part) || NOTES[part.type] === undefined) return false
  if (part.type === 'data-fileChanges') return pathsHandedOver(part).length > 0
  // Folders that were only added draw nothing; at least one must have been removed.
  return part.type !== 'data-folderChanges' || part.data.removed.length > 0
}

/** Draws what happened around a turn as a row. */
function renderDataPart(part: DataPart, chatId?: string): ReactNode {
  if (!isNoteDrawn(part)) return null
  // TypeScript can't link the looked-up component to this part's type, hence the cast. The check
  // above has made sure that the entry exists.
  const Note = NOTES[part.type] as ComponentType<{ chatId?: string; part: DataPart }>
  return <Note chatId={chatId} key={part.metadata.id} part={part} />
}

export const NoteRow = memo(function NoteRow({ chatId, part }: { chatId?: string; part: DataPart }) {
  return renderDataPart(part, chatId)
})
