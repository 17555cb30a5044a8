/*
 * Opens a chat on a given provider with the real tools, the task commands and the follower that
 * startTasks sets up, and adds readers for what the chat said and was told. The capabilities are
 * shared by the whole process, so openTasks replaces them and close puts the earlier ones back.
 * The shell helpers build the tool calls that a scripted reply makes.
 */
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { CAPABILITIES, installCapabilities } from '../../agent-tools/capabilities/registry.ts'
import { TOOLS } from '../../agent-tools/model-tools/tool-set.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { startRun } from '../session/start-run.ts'
import { openTurns, type TurnsOptions } from '../session/turns.fixture.ts'
import { createTurnStages } from '../turn-stages.ts'
import { listChildTasks } from './child-tasks.ts'
import { taskCapabilities } from './command/task-capabilities.ts'
import { keepCutOffs } from './reports/interrupted.ts'
import { reportMissedTaskEnds } from './reports/untold-ends.ts'
import { startTasks } from './start-tasks.ts'

/** Opens a workspace whose chat can have tasks, with the agent's own tools and commands. */
export async function openTasks<Provider extends { address: string; stop: () => Promise<void> }>(
  provider: Provider,
  options: TurnsOptions = {},
) {
  setBashWorkerFactory(startBashWorker)
  // This has to be a copy taken before the next line replaces what is installed, because close
  // restores from it.
  const before = Array.from(CAPABILITIES)
  installCapabilities([...Object.values(TOOLS).map(({ capability }) => capability), ...taskCapabilities])
  keepCutOffs()
  // Options come after the default stages, so a test that passes its own stages also loses the
  // hook for missed ends. Limits are merged one by one instead.
  const turns = await openTurns(provider, {
    stages: createTurnStages({ hooks: [reportMissedTaskEnds()] }),
    ...options,
    // Replies can be held for as long as the test needs tasks to be running.
    limits: { llmRequestChunkTimeoutMs: 60_000, ...options.limits },
  })
  const { actor, chatId, model, sessionId } = turns
  const stop = startRun({ workspaceConfig: actor.workspaceConfig, workspaceRef: actor }, [startTasks])
  unwrap(await ChatWrites.setting(chatId, sessionId, { field: 'model', value: model.uri }))
  return {
    ...turns,
    /** What the chat was told about its tasks, one list for each note. */
    async told(): Promise<TaskEvent[][]> {
      const read = unwrap(await ChatReads.transcript({ chatId, sessionId }))
      // Keeps one inner list for each note, so a test can see which events arrived together.
      return read.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'data-taskEvent' ? [part.data.events] : [])))
    },
    tasks: () => listChildTasks(chatId),
    async said(of = sessionId): Promise<string[]> {
      // For a task, this leaves out what it inherited from its chat. Messages without text are
      // dropped below.
      const read = unwrap(await ChatReads.transcript({ chatId, inherited: false, sessionId: of }))
      return read.flatMap((message) => (message.role === 'assistant' && textForMessage(message)) || [])
    },
    stopFollowing: stop,
    // The follower stops before the turns close, and the capabilities are restored last, when no
    // turn should need them.
    async close() {
      stop()
      await turns.close()
      installCapabilities(before)
    },
  }
}

/** A shell call that starts a task for each argument. */
export const startingTasks = (...words: string[]) => shell(words.map((word) => `tesselwick task new <<'EOF'\nTASK ${word}\nEOF`).join('\n'))
export const shell = (command: string) => ({ tool: 'bash', input: { command, explanation: 'Works on it', activity: 'Working' } })
