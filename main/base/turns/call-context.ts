import { AsyncLocalStorage } from 'node:async_hooks'
import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { HandOff } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { OfSession } from './turn-hook.ts'

// One store for everything that belongs to one call of the agent and must reach whatever the call
// starts, however deep. Calls of several chats run at the same time; none sees another's.

/** A run as it is recorded; how often it ran and failed is counted by whoever collects. */
export type StartedCommandRun = Omit<CommandRun, 'count' | 'failed' | 'exitCode' | 'stderr'>

export type CommandRunCollector = {
  record: (run: StartedCommandRun) => void
  recordFailure: (run: StartedCommandRun, exitCode: number, stderr?: string) => void
  /** What the shell's worker recorded for this call; stands in for what it reported before. */
  setRemote: (rows: CommandRun[]) => void
  rows: () => CommandRun[]
}

/** The guide of a connected app, with the whole message that the model was given. */
export type AppGuideHandOff = { app: string; guide: string; message: string }

/** Hears of each tree of processes that the call's commands start, by its first process. */
export type TreeListener = { started: (pid: number) => void; settled: (pid: number) => void }

/** What a native program is held to: folders beyond what the rules open, and the rules. */
export type NativeReach = {
  readOnly: string[]
  readWrite: string[]
  rules: RuleSet
  temp?: ChatTemp
  /** All that the program started ends with it. */
  leavesNothing?: true
}

/**
 * On Linux, in the sandbox: the chat's one folder that all of its programs and tools know as `/tmp` and `/var/tmp`, and what lies below
 * the computer's own and stays at its path for them.
 */
export type ChatTemp = { folder: string; kept: string[] }

export type Call = {
  /** The session whose turn the call belongs to. */
  turn?: OfSession
  commandRuns?: CommandRunCollector
  /** The command that a process start is recorded under, and the row that stands for it by now. */
  dispatched?: { name: string; source: CommandRun['source']; row?: StartedCommandRun }
  /** Ids of the asks that the call raised. */
  raisedAsks?: Set<string>
  /** Tasks that it started or wrote to. */
  handOffs?: HandOff[]
  /** Hears of those that came once the call had been answered. */
  lateHandOff?: { current?: () => void }
  guideHandOffs?: AppGuideHandOff[]
  /** What its browser commands leave to be read once the command has ended; the browser's room owns the shape. */
  browserFollowUp?: { current?: unknown }
  /** Takes the output of running programs piece by piece; the writer waits for it. */
  outputSink?: (text: string) => void | Promise<void>
  treeListener?: TreeListener
  /** `null`: chosen to run outside the sandbox. Absent: no sandbox holds programs here. */
  nativeReach?: NativeReach | null
  /** In the shell's worker: the run that the code belongs to. */
  execId?: number
}

const calls = new AsyncLocalStorage<Readonly<Call>>()
const NO_CALL: Readonly<Call> = Object.freeze({})

/** What belongs to the call in which the code runs; empty outside every call. */
export function currentCall(): Readonly<Call> {
  return calls.getStore() ?? NO_CALL
}

/** Runs `work`, and all it starts, with these members in place of the call's own and the others as they are. */
export function withinCall<Answer>(members: Call, work: () => Answer): Answer {
  return calls.run({ ...currentCall(), ...members }, work)
}

/** Keeps the call for work that begins elsewhere, such as on a message of the shell's worker. */
export function captureCall(): <Answer>(work: () => Answer) => Answer {
  return AsyncLocalStorage.snapshot()
}

/** Runs `work` for a session's turn: everything that it starts knows which chat and session it works for. */
export function withTurnContext<Answer>({ chatId, sessionId }: OfSession, work: () => Answer): Answer {
  return withinCall({ turn: { chatId, sessionId } }, work)
}

/** The session whose turn the code works for; nothing outside a turn. */
export const getTurnContext = (): OfSession | undefined => currentCall().turn

/** Names what is kept for a session's running turn. */
export const turnKey = ({ chatId, sessionId }: OfSession): string => `${chatId}:${sessionId}`
