import path from 'node:path'
import type { SessionId } from '../ids/store-id.ts'

/** Lies in a chat's record folder and moves with it: what the agent writes down before its window is full. */
export const HANDOFF_NOTES_FILE_NAME = 'handoff-notes.md'

/** `task`: the session of the task whose notes they are, where they are not the chat's own. */
export const handoffNotesFile = (recordFolder: string, task?: SessionId): string =>
  path.join(recordFolder, task ? `${task}-${HANDOFF_NOTES_FILE_NAME}` : HANDOFF_NOTES_FILE_NAME)
