/*
 * Gathers the agent's share of the app into one object of the shape `Room`: the procedures it
 * offers, what it gives to and needs from the rest, and what happens when chats end or are
 * removed. The work itself is done in the imported modules. The one piece of logic here is
 * starting the background work and handing back the way to end it.
 */
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { Room } from '../room.ts'
import { removeProgramFolders } from './after-turn/program-folders.ts'
import { chatsAtRest } from './after-turn/procedures.ts'
import { nameWithFirstMessage } from './after-turn/titles/titles.ts'
import { nameOfNewChat } from './contracts.ts'
import { notesOfSessions } from './developer-notes/procedures.ts'
import { agent, createMessage, takeBackMessage } from './procedures.ts'
import { appsSource, furtherCommands, imageOptions, skillsSource } from '../base/turns/setup-sources.ts'
import { journalGoes } from '../shell/changes/journal.ts'
import { noteAgentsInstructions } from '../shell/file-system/standing-instructions.ts'
import { agentsAtWork } from './session/agents-at-work.ts'
import { runningAgents } from './session/running-workspace.ts'
import { taskCapabilities } from './tasks/command/task-capabilities.ts'
import { taskBrowser } from './tasks/services.ts'
import { tasksOfChats } from './tasks/procedures.ts'
import { forgetHeldUpTurn, isComputerOffline, retryHeldUpTurns } from './held-up/held-up-turns.ts'
import { keepCutOffs } from './tasks/reports/interrupted.ts'
import { noteInstructionsOfAgent } from './turn-changes/agents-instructions.ts'
import { tellLastChanges } from './turn-changes/late-changes.ts'
import { endTasksOf, startTasks } from './tasks/start-tasks.ts'

/**
 * `live` comes after the spread of `chatsAtRest` and would win over an entry of that name, while
 * in `message` the spread comes last and would win over `create` and `takeBack`.
 */
export const agentRoom = {
  procedures: {
    workspace: {
      agent,
      chats: { ...chatsAtRest, live: tasksOfChats },
      message: { create: createMessage, takeBack: takeBackMessage, ...notesOfSessions },
    },
  },
  capabilities: taskCapabilities,
  gives: [
    chatAgents.from(runningAgents),
    nameOfNewChat.from(nameWithFirstMessage),
    noteAgentsInstructions.from(noteInstructionsOfAgent),
    journalGoes.from(tellLastChanges),
  ],
  needs: [appsSource, furtherCommands, imageOptions, isComputerOffline, nameOfNewChat, skillsSource, taskBrowser],
  endsWithChat: [endTasksOf, async ({ chatId }) => forgetHeldUpTurn(chatId)],
  removedWithChat: [({ chatId, staying }) => removeProgramFolders(chatId, staying)],
  holds: agentsAtWork,
  opens: keepCutOffs,
  // Starts both at once, tasks first, and returns one function that ends them in the same order.
  follows(started) {
    const ends = [startTasks(started), retryHeldUpTurns(started)]
    return () => ends.forEach((end) => end())
  },
} satisfies Room
