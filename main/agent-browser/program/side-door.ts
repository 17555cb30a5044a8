import path from 'node:path'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import type { RunWords } from '../command/connection.ts'
import { parseAgentBrowserArgs } from '../command/invocation.ts'
import { daemonPid } from './daemons.ts'
import { agentBrowserSocketDir } from './places.ts'

// Each daemon opens a port on which every program of this computer can watch and drive its tabs, ask for their secret address and have it
// start any program, outside every sandbox. Nothing keeps it from that. So it begins without the address, and does nothing but close the
// port until it has.

type Door = { pid: number | undefined; flags: string }

/** By session, the daemon whose port was closed. */
const closedDoors = new Map<SessionId, Door>()

export const SIDE_DOOR_SUBCOMMAND = 'stream'

/** The program reads it anew before each thing that a daemon is asked to do. */
export const daemonPolicyPath = (sessionId: SessionId): string => path.join(agentBrowserSocketDir(), `${sessionId}.policy.json`)
const ONLY_CLOSES = JSON.stringify({ default: 'deny', allow: ['stream_disable'] })
const DOES_ALL = JSON.stringify({ default: 'allow' })

/** Where a run comes with another one of these, the program puts a new daemon in the place of the session's. */
const DAEMON_FLAGS: ReadonlySet<string> = new Set(['--no-auto-dialog'])

const pidOf = (sessionId: SessionId) => daemonPid(agentBrowserSocketDir(), sessionId)

/** Whether no daemon of the session answers strangers. */
export const isSideDoorClosed = (sessionId: SessionId): boolean => pidOf(sessionId) === closedDoors.get(sessionId)?.pid

/** `alone` runs the program without the address of the session's tabs. */
export function withSideDoorClosed({ alone, run, sessionId }: { alone: RunWords; run: RunWords; sessionId: SessionId }): RunWords {
  /** Answers what the program said where the port stays open. */
  const close = (flags: readonly string[], signal?: AbortSignal) =>
    inTurn(`side door ${sessionId}`, async () => {
      const closed = closedDoors.get(sessionId)
      if (closed?.pid !== undefined && isSideDoorClosed(sessionId) && closed.flags === flags.join(' ')) return undefined
      closedDoors.delete(sessionId)
      writeWholeFile(daemonPolicyPath(sessionId), ONLY_CLOSES)
      const answer = await alone([...flags, SIDE_DOOR_SUBCOMMAND, 'disable'], { signal })
      if (answer.exitCode !== 0 && !isClosedAlready(answer.stderr)) return answer
      closedDoors.set(sessionId, { pid: pidOf(sessionId), flags: flags.join(' ') })
      writeWholeFile(daemonPolicyPath(sessionId), DOES_ALL)
      return undefined
    })
  return async (args, given) => {
    const flags = daemonFlagsOf(args)
    const failed = await close(flags, given?.signal)
    if (failed) return failed
    const result = await run(args, given)
    // Its daemon ended just before, and the program has started another one.
    if (pidOf(sessionId) !== undefined && !isSideDoorClosed(sessionId)) await close(flags)
    return result
  }
}

/** In the program's own words: whoever found the port can have closed it. */
const isClosedAlready = (output: string) => /Streaming is not enabled/.test(output)

const daemonFlagsOf = (args: readonly string[]) =>
  parseAgentBrowserArgs(args).globalFlags.flatMap(({ name, value }) => (DAEMON_FLAGS.has(name) ? [name, ...(value ? [value] : [])] : []))
