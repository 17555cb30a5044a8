import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { viewContextModelNote } from './texts/screen.ts'
import { projectModelNote, workspaceInstructionsModelNote } from './texts/standing.ts'
import { browserStatusModelNote } from './texts/tabs.ts'

/** `shellPath` returns a path on this computer as the agent's shell spells it. */
export type NoteOptions = { shellPath: (hostPath: string) => string }

export type StateName = 'browserStatus' | 'project' | 'viewContext' | 'workspaceInstructions'
type StateNotes = {
  [Name in StateName]: {
    /** Whether the state has nothing to tell. An empty state is still told if something was told before. */
    isEmpty: (data: DataParts[Name]) => boolean
    note: (data: DataParts[Name], options: NoteOptions) => string
  }
}

/** Parts that repeat a whole state with every message. The agent reads one only if it differs from the last. */
export const STATE_NOTES: StateNotes = {
  browserStatus: { isEmpty: ({ closed, tabs }) => !tabs.length && !closed?.length, note: browserStatusModelNote },
  project: { isEmpty: ({ project }) => !project, note: (data, { shellPath }) => projectModelNote(data, shellPath) },
  viewContext: { isEmpty: isConversationAlone, note: (data, { shellPath }) => viewContextModelNote(data, shellPath) },
  workspaceInstructions: { isEmpty: ({ byAgents, instructions }) => !instructions && !byAgents, note: workspaceInstructionsModelNote },
}

function isConversationAlone({ chat, question, screen, ...lists }: DataParts['viewContext']): boolean {
  const { attached, chosen, lateAnswers, questions, tabs, unreadQuestions } = lists
  const isListed = [attached, chosen, lateAnswers, questions, tabs, unreadQuestions].some((each) => each?.length)
  return screen === 'conversation' && !chat && !question && !isListed
}

type BoundState = { name: StateName; isEmpty: () => boolean; note: (options: NoteOptions) => string }

export function stateOf(part: SessionMessagePart): BoundState | undefined {
  switch (part.type) {
    case 'data-browserStatus':
      return bound('browserStatus', part.data)
    case 'data-project':
      return bound('project', part.data)
    case 'data-viewContext':
      return bound('viewContext', part.data)
    case 'data-workspaceInstructions':
      return bound('workspaceInstructions', part.data)
    default:
      return undefined
  }
}

function bound<Name extends StateName>(name: Name, data: DataParts[Name]): BoundState {
  const { isEmpty, note } = STATE_NOTES[name]
  return { name, isEmpty: () => isEmpty(data), note: (options) => note(data, options) }
}
