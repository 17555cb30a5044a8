/*
 * Holds the list of makers that add parts about the surroundings to a new message, and defines two
 * of them. A maker receives the new turn and returns its parts. `newMessage` starts the makers
 * together and joins their results in list order, so the order here decides the order of the
 * parts, but no maker may count on an earlier one having finished.
 */
import { modelChangeSincePreviousTurn } from '@tesselwick/workspace/lib/transcript/model-change.ts'
import { isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { createActionsPart } from '../context/actions.ts'
import { detectChatAppChanges } from '../context/apps.ts'
import { detectDateChange, detectEnvironmentChange } from '../context/computer.ts'
import { detectFolderChanges } from '../context/folders.ts'
import { workspaceInstructionsPart } from '../context/instructions.ts'
import { createMemoryPart } from '../context/memory.ts'
import { createBackgroundProcessesPart } from '../context/processes.ts'
import { createProjectPart } from '../context/project.ts'
import { createSetupNewsPart } from '../context/skills.ts'
import { createBrowserStatusPart } from '../context/tabs.ts'
import type { ContextPartMaker } from '../contracts.ts'

/** After this long, the agent is told that the person comes back to the chat. */
const MESSAGE_GAP_MINUTES = 60

const modelChange: ContextPartMaker = ({ history, model }) => {
  // `model` may be absent; `data` is then undefined and no part is made.
  const data = model && modelChangeSincePreviousTurn({ messages: history, model })
  return data ? [{ type: 'data-modelChange', data }] : []
}

const messageGap: ContextPartMaker = ({ createdAt, fromChat, history }) => {
  // A message from another chat has no gap to tell of: `before` stays undefined and the minutes
  // become 0.
  const before = fromChat ? undefined : history.findLast((message) => message.role === 'user' && isTypedByUser(message))
  // Rounds down, so 59 minutes and 59 seconds count as 59 and stay below the limit.
  const minutes = before ? Math.floor((createdAt.getTime() - before.metadata.createdAt.getTime()) / 60_000) : 0
  return minutes >= MESSAGE_GAP_MINUTES ? [{ type: 'data-messageGap', data: { minutes } }] : []
}

/** Tells the agent, with a message, what is new around the conversation. Each room adds its makers here. */
export const CONTEXT_PARTS: readonly ContextPartMaker[] = [
  modelChange,
  messageGap,
  detectDateChange,
  detectEnvironmentChange,
  workspaceInstructionsPart,
  createProjectPart,
  createMemoryPart,
  createSetupNewsPart,
  detectFolderChanges,
  detectChatAppChanges,
  createBackgroundProcessesPart,
  createBrowserStatusPart,
  createActionsPart,
]
