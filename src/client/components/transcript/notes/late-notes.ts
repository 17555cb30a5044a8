import { late } from '../../late.tsx'

// They wear the marks of projects, whose icons a window starts without.

export const InstructionsChangesNote = late(async () => (await import('./instructions-changes-note.tsx')).InstructionsChangesNote)
export const SetupChangesNote = late(async () => (await import('./setup-changes-note.tsx')).SetupChangesNote)
