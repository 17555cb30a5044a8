import { late } from '../../../../kit/ui/late.tsx'

// A window doesn’t load these at its start: they show project icons, or rarely stand in its first picture.

export const InstructionsChangesNote = late(async () => (await import('./instructions-changes-note.tsx')).InstructionsChangesNote)
export const SetupChangesNote = late(async () => (await import('./setup-changes-note.tsx')).SetupChangesNote)
export const ChatChangesNote = late(async () => (await import('./chat-changes-note.tsx')).ChatChangesNote)
export const FolderChangesNote = late(async () => (await import('./folder-changes-note.tsx')).FolderChangesNote)
export const PermissionAnswerNote = late(async () => (await import('./permission-answer-note.tsx')).PermissionAnswerNote)
