import path from 'node:path'

/** Lies in a chat's record folder and moves with it: what the agent writes down before its window is full. */
export const HANDOFF_NOTES_FILE_NAME = 'handoff-notes.md'

export const handoffNotesFile = (recordFolder: string): string => path.join(recordFolder, HANDOFF_NOTES_FILE_NAME)
