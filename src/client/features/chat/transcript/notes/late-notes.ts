import { late } from '../../../../kit/ui/late.tsx'

// These notes show project icons, which a window doesn't load at its start.

export const InstructionsChangesNote = late(async () => (await import('./instructions-changes-note.tsx')).InstructionsChangesNote)
export const SetupChangesNote = late(async () => (await import('./setup-changes-note.tsx')).SetupChangesNote)
