import path from 'node:path'
import type { SessionId } from '../ids/store-id.ts'

/** The notes that an agent writes before its context window is full. The file is in the chat's record folder and moves with it. */
export const HANDOFF_NOTES_FILE_NAME = 'handoff-notes.md'

/** `task`: the session of the task, unless these are the chat's own notes. */
export const handoffNotesFile = (recordFolder: string, task?: SessionId): string =>
  path.join(recordFolder, task ? `${task}-${HANDOFF_NOTES_FILE_NAME}` : HANDOFF_NOTES_FILE_NAME)
