import { longDuration } from '@tesselwick/shared/duration-words.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { defineCommand, type ShellCommand, type ShellCommandResult } from '../../contracts.ts'
import { MAX_RUNNING_AGE_MS, readBackgroundProcess } from '../../processes/background/background-processes.ts'
import type { BackgroundProcessInfo } from '../../processes/background/process-record.ts'
import { listBackgroundProcesses } from '../../processes/background/registry.ts'
import { takeBack } from '../../processes/left/turn-of-call.ts'
import { collapseProgress } from '../../output/filter-shell-output.ts'
import { jobStarting, normalizeId } from './job-ids.ts'
import { atLeastOneSecond, stopper } from './process-words.ts'

export const FG_COMMAND = 'fg'
/** The shell's `wait` runs this command with this word as its first argument. */
export const CALLED_AS_WAIT = '--called-as-wait'

/** Time for the answer to arrive before the `bash` call moves to the background. */
const YIELD_MARGIN_MS = 1000
/** The exit status of a program that was ended by SIGTERM. */
const ENDED_BY_SIGNAL = 143
/** The exit status for a timeout, as `timeout` uses it. */
const NOT_ENDED = 124

/** Starts a wait that ends when a message arrives for the session. Call `release` when it is over. */
type InterruptibleWait = (sessionId: SessionId) => { signal: AbortSignal; release: () => void }

/** Reads what background processes have written since the last read. Waits for more as long as the call's time allows. */
export function createFgCommand(options: {
  remainingYieldMs: () => number
  sessionId: SessionId
  interruptibleWait: InterruptibleWait
}): ShellCommand {
  const { remainingYieldMs, sessionId, interruptibleWait } = options
  return defineCommand(FG_COMMAND, async (given, { signal }) => {
    const { name, names, timeoutMs } = parseFgArgs(given)
    if (Number.isNaN(timeoutMs)) return failure(`${name}: --timeout takes a number of milliseconds.`)
    // The time left for each process. If the call took longer than that, it would move to the background together with the output.
    const waitMs = () => Math.max(0, Math.min(timeoutMs ?? Infinity, remainingYieldMs() - YIELD_MARGIN_MS))
    const running = () => listBackgroundProcesses(sessionId).filter(({ status }) => status === 'running')
    const wanted = names.length ? names : running().map(({ id }) => id)
    if (!wanted.length) return { exitCode: 0, stdout: 'No background processes to wait for.\n', stderr: '' }

    const message = interruptibleWait(sessionId)
    const waitSignal = AbortSignal.any([message.signal, ...(signal ? [signal] : [])])
    const sections: string[] = []
    let exitCode = 0
    let hasFailed = false
    let isTooEarly = false
    const jobs = wanted.map((argument) => {
      const isPid = /^\d+$/.test(argument)
      return { argument, id: isPid ? jobStarting(Number(argument), sessionId) : normalizeId(argument), isPid }
    })
    // Before it waits for the first, since the others work on meanwhile.
    for (const { id } of jobs) if (id) takeBack(sessionId, id)
    try {
      for (const { argument, id, isPid } of jobs) {
        const read = id && (await readBackgroundProcess({ id, sessionId, signal: waitSignal, waitMs: waitMs() }))
        if (read) {
          sections.push(formatRead(read))
          exitCode = foregroundExitCode(read.info)
          // The commands after a `wait` must not start yet.
          isTooEarly ||= name !== FG_COMMAND && read.info.status === 'running'
        } else {
          hasFailed = true
          sections.push(
            isPid
              ? `${name}: pid ${argument} is not a background process this conversation started. \`jobs -l\` lists them.`
              : `${name}: no background process "${argument}".`,
          )
        }
        if (waitSignal.aborted) break
      }
    } finally {
      message.release()
    }
    if (message.signal.aborted) {
      sections.push('[A message arrived for you, so this wait ended early; it follows this result. The process is still running.]')
    }
    const text = `${sections.join('\n\n')}\n`
    return hasFailed ? { exitCode: 1, stdout: '', stderr: text } : { exitCode: isTooEarly ? NOT_ENDED : exitCode, stdout: text, stderr: '' }
  })
}

/** `timeoutMs` is NaN if the timeout isn't a number. */
function parseFgArgs(given: string[]) {
  const isWait = given[0] === CALLED_AS_WAIT
  const names: string[] = []
  let timeoutMs: number | undefined
  const args = isWait ? given.slice(1) : given
  for (let index = 0; index < args.length; index++) {
    const argument = args[index]
    if (argument === '--timeout') timeoutMs = readTimeout(args[++index])
    else if (argument.startsWith('--timeout=')) timeoutMs = readTimeout(argument.slice('--timeout='.length))
    else if (!argument.startsWith('-')) names.push(argument)
  }
  return { name: isWait ? 'wait' : FG_COMMAND, names, timeoutMs }
}

const readTimeout = (value = '') => (/^\d+(?:\.\d+)?$/.test(value) ? Number(value) : Number.NaN)

function formatRead({ info, omittedBytes, output }: { info: BackgroundProcessInfo; omittedBytes: number; output: string }): string {
  const notices = [
    omittedBytes && `[${omittedBytes} bytes of earlier output were dropped because output outpaced your reads; see ${info.logFilePath}]`,
    info.logWriteError && `[The process log could not be written: ${info.logWriteError}]`,
    info.logOmittedBytes && `[The bounded process log omitted ${info.logOmittedBytes} bytes.]`,
  ].filter(Boolean)
  const nothing = info.status === 'running' ? 'No new output since your last read.' : `No further output. Process log: ${info.logFilePath}`
  return [howItStands(info), '', ...notices, collapseProgress(output).replace(/[\r\n]+$/, '') || nothing].join('\n')
}

function howItStands(info: BackgroundProcessInfo): string {
  const { id, status, exitCode } = info
  const elapsed = longDuration(atLeastOneSecond(info.durationMs))
  switch (status) {
    case 'running':
      return `${id} is still running (${elapsed} so far).`
    case 'termination-uncertain':
      return `${id} did not confirm termination after ${elapsed}; it may still be running.`
    case 'expired':
      return `${id} was stopped after ${elapsed} because a background process may run for at most ${longDuration(MAX_RUNNING_AGE_MS)}. Nobody asked for it to stop and it did not fail; start it again if the work still needs it.`
    case 'killed': {
      const advice = info.stoppedBy === 'agent' ? '' : ' Do not start it again unless asked to.'
      return `${id} was stopped by ${stopper(info)} after ${elapsed}; it did not finish.${advice}`
    }
    case 'exited':
    case 'failed':
      return exitCode === undefined
        ? `${id} is no longer running (${status}) after ${elapsed}.`
        : `${id} finished with exit code ${exitCode} after ${elapsed}.`
  }
}

/** The exit status that the command would have had in the foreground. */
function foregroundExitCode({ status, exitCode }: BackgroundProcessInfo): number {
  if (status === 'running') return 0
  if (status === 'killed' || status === 'expired') return ENDED_BY_SIGNAL
  return exitCode ?? 1
}

const failure = (message: string): ShellCommandResult => ({ exitCode: 2, stdout: '', stderr: `${message}\n` })
