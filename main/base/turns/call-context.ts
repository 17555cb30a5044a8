import { AsyncLocalStorage } from 'node:async_hooks'
import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { HandOff } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { OfSession } from './turn-hook.ts'

// Stores everything that belongs to one call of the agent and must be available to whatever the call starts. Calls of several chats can run
// at the same time without seeing each other's data.

/** A command run when it is recorded. The collector counts how often it ran and failed. */
export type StartedCommandRun = Omit<CommandRun, 'count' | 'failed' | 'exitCode' | 'stderr'>

export type CommandRunCollector = {
  record: (run: StartedCommandRun) => void
  recordFailure: (run: StartedCommandRun, exitCode: number, stderr?: string) => void
  /** Sets what the shell's worker recorded for this call, replacing its earlier report. */
  setRemote: (rows: CommandRun[]) => void
  rows: () => CommandRun[]
}

/** The guide of a connected app, and the whole message in which the model got it. */
export type AppGuideHandOff = { app: string; guide: string; message: string }

/** Follows each tree of processes that the call's commands start, identified by its first process. */
export type TreeListener = { started: (pid: number) => void; settled: (pid: number) => void }

/** What restricts a native program: the rules, and further folders that it may use. */
export type NativeReach = {
  readOnly: string[]
  readWrite: string[]
  /** Real paths that it may also change, unless somebody has put a link there since. */
  unlessLinked?: string[]
  /** Files that it may only read, whatever the rules say, since the app has to know what agents change in them. */
  forToolsOnly?: string[]
  rules: RuleSet
  /** The folder for copies of what programs would write in a repository that they may only read. */
  gitCopies?: string
  /** Folders that it may only read, and the copies in which it writes instead, except in the folders `kept`. */
  copies?: { at: string; from: string; kept: string[] }[]
  /** Folders in which a script works, besides the one in which it starts. */
  worksIn?: string[]
  temp?: ChatTemp
  /** Whether everything that the program started ends with it. */
  leavesNothing?: true
}

/**
 * On Linux, in the sandbox: the chat's own folder that all of its programs and tools see as `/tmp` and `/var/tmp`. `kept` lists paths in
 * the computer's own temporary folder that remain visible.
 */
export type ChatTemp = { folder: string; kept: string[] }

export type Call = {
  /** The session whose turn the call belongs to. */
  turn?: OfSession
  /**
   * Where everything that the call changes on the disk is noted, and the name by which that is known as the call's. `isReported`: the system
   * also tells what programs change.
   */
  changes?: { journal: string; call: string; isReported?: boolean } | undefined
  commandRuns?: CommandRunCollector
  /** The command under which a process start is recorded, and its row once there is one. */
  dispatched?: { name: string; source: CommandRun['source']; row?: StartedCommandRun }
  raisedAsks?: Set<string>
  /** The tasks that the call started or wrote to. */
  handOffs?: HandOff[]
  /** Called for hand-offs that come after the call has been answered. */
  lateHandOff?: { current?: () => void }
  guideHandOffs?: AppGuideHandOff[]
  /** What browser commands leave to be read when the command has ended. Its type is known only to the browser's room. */
  browserFollowUp?: { current?: unknown }
  /** Receives the output of running programs in pieces. The program waits until each piece has been taken. */
  outputSink?: (text: string) => void | Promise<void>
  treeListener?: TreeListener
  /** `null` means that running without a sandbox was chosen. Undefined means that there is no sandbox on this computer. */
  nativeReach?: NativeReach | null
  /** Set in the shell's worker to the run to which the code belongs. */
  execId?: number
}

const calls = new AsyncLocalStorage<Readonly<Call>>()
const NO_CALL: Readonly<Call> = Object.freeze({})

/** Returns the data of the current call. Empty outside a call. */
export function currentCall(): Readonly<Call> {
  return calls.getStore() ?? NO_CALL
}

/** Runs `work` and everything that it starts with these values. The call's other values stay the same. */
export function withinCall<Answer>(members: Call, work: () => Answer): Answer {
  return calls.run({ ...currentCall(), ...members }, work)
}

/** Runs `work` as no part of the current call, for what goes on by itself. */
export const outsideCalls = <Answer>(work: () => Answer): Answer => calls.run(NO_CALL, work)

/** Captures the current call for work that starts elsewhere, for example when a message from the shell's worker arrives. */
export function captureCall(): <Answer>(work: () => Answer) => Answer {
  return AsyncLocalStorage.snapshot()
}

/** Runs `work` as part of a session's turn. Everything that it starts knows its chat and session. */
export function withTurnContext<Answer>({ chatId, sessionId }: OfSession, work: () => Answer): Answer {
  return withinCall({ turn: { chatId, sessionId } }, work)
}

/** Returns the session for whose turn the code is running, or nothing outside a turn. */
export const getTurnContext = (): OfSession | undefined => currentCall().turn

/** Returns the key for data about a session's running turn. */
export const turnKey = ({ chatId, sessionId }: OfSession): string => `${chatId}:${sessionId}`
