import { chatOfSession } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { AtStake, EndingScope } from '../../../../src/shared/at-stake-words.ts'
import { commandName } from '../../../../src/shared/command-name.ts'
import { runningLeaders } from '../background/background-run.ts'
import { allRecords } from '../background/registry.ts'
import { jobOwning } from '../job-owning.ts'
import { isLauncher } from '../signals.ts'
import { readMarkedPrograms, type MarkedProgram } from './marked-programs.ts'
import { runName } from './program-marks.ts'

/** The processes left running by a session's finished commands. The first process of each tree comes first. */
export async function leftOfSession(sessionId: SessionId): Promise<MarkedProgram[]> {
  return (await leftRunning()).filter((program) => program.sessionId === sessionId)
}

/**
 * The commands that agents left running, oldest first: those in the background, each by the agent's description or the first line of its
 * command, then the programs that finished commands left behind.
 */
export async function programsLeftRunning(scope: EndingScope): Promise<AtStake[]> {
  if (scope.kind !== 'app' && scope.kind !== 'chat') return []
  const isMeant = (chatId: string | undefined) => scope.kind === 'app' || chatId === scope.id
  const background = allRecords()
    .filter(({ chatId, status }) => status === 'running' && isMeant(chatId))
    .toSorted((one, other) => one.handle.startedAt - other.handle.startedAt)
    .map(({ handle }) => commandName(handle))
  const left = firstOnes(await leftRunning()).filter(({ sessionId }) => isMeant(chatOfSession(sessionId as SessionId)))
  return [...background, ...left.map(({ command }) => command)].map((name) => ({ kind: 'program', name, fate: 'lost' }))
}

/** Whether anything that an agent started is still running, in the background or left by a command. */
export const hasLeftPrograms = async (): Promise<boolean> =>
  allRecords().some(({ status }) => status === 'running') || (await leftRunning()).length > 0

export const firstOnes = (programs: readonly MarkedProgram[]): MarkedProgram[] => {
  const pids = new Set(programs.map(({ pid }) => pid))
  return programs.filter(({ ppid }) => !pids.has(ppid))
}

async function leftRunning() {
  // Take this list first: a command that ends during the look still counts as running.
  const before = runningLeaders()
  const own = (await readMarkedPrograms()).filter(({ run }) => run === runName())
  const table = new Map(own.map((program) => [program.pid, program]))
  const running = [{ running: before.union(runningLeaders()), ended: new Set<number>() }]
  return own.filter((program) => !isLauncher(program) && !jobOwning(program.pid, running, table))
}
