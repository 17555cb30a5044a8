/*
 * Carries out `kill` for the jobs and process numbers of one session. The arguments become a
 * signal with targets, a request for the list of signals, or an error. Targets are handled one
 * after another, and what each has to say is collected as lines marked as failed or not. The stop
 * signals lead to code that ends the program and says whether this was confirmed, while other
 * signals are delivered without a word. A process number must first be traced to a job or a
 * left-over program of the session.
 */
import { constants } from 'node:os'
import { shortDuration } from '@tesselwick/shared/duration-words.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { defineCommand, type ShellCommand } from '../../contracts.ts'
import { killBackgroundProcess } from '../../processes/background/background-processes.ts'
import { shownCommand } from '../../processes/background/process-record.ts'
import { listBackgroundProcesses, sessionPrograms } from '../../processes/background/registry.ts'
import { jobOwning, type Job } from '../../processes/job-owning.ts'
import { leftOfSession } from '../../processes/left/left-of-session.ts'
import { readProcessTable, type ProcessTable } from '../../processes/process-table.ts'
import { terminateProcess, terminateWithDescendants } from '../../processes/process-trees.ts'
import { isLauncher, processExists, programGroup, signalProcess, signalPrograms } from '../../processes/signals.ts'
import { normalizeId } from './job-ids.ts'

const KILL_COMMAND = 'kill'

/** The short name of a signal, or "0". */
type Signal = string
/**
 * `failed` decides where the text goes, stderr or stdout, and a single failed line makes the whole
 * command exit with 1.
 */
type Line = { failed: boolean; text: string }
type Parsed =
  | { kind: 'signal'; signal: Signal; targets: string[] }
  | { kind: 'list'; asked: string[] }
  | { kind: 'invalid'; message: string }

/** Stops or signals programs that this session started, and no others on the computer. */
export function createKillCommand({ sessionId }: { sessionId: SessionId }): ShellCommand {
  return defineCommand(KILL_COMMAND, async (args) => {
    const parsed = parseKillArgs(args)
    if (parsed.kind === 'invalid') return usageFailure(parsed.message)
    if (parsed.kind === 'list') return listSignals(parsed.asked)
    if (!parsed.targets.length) return usageFailure('no process given. `jobs -l` lists what you can stop.')

    // Read at the first process number and then shared by the later ones, so all numbers of one
    // call are judged by the same snapshot. A call with job ids alone doesn't read it here.
    let table: Promise<ProcessTable | undefined> | undefined
    const lines: Line[] = []
    for (const target of parsed.targets) {
      const id = normalizeId(target)
      if (id) lines.push(...(await signalJob(id, sessionId, parsed.signal)))
      else if (/^\d+$/.test(target) && Number(target) > 0) {
        table ??= readProcessTable()
        lines.push(...(await signalPid(Number(target), sessionId, parsed.signal, await table)))
      } else lines.push(failed(`kill: ${target}: arguments must be process ids or job ids (bg_1, %1).`))
    }
    // A failed target doesn't end the loop above, so `kill bg_1 abc` can stop the job, complain
    // about `abc` on stderr and exit with 1.
    const textOf = (wanted: boolean) => lines.flatMap((line) => (line.failed === wanted ? [`${line.text}\n`] : [])).join('')
    return { exitCode: lines.some((line) => line.failed) ? 1 : 0, stdout: textOf(false), stderr: textOf(true) }
  })
}

function parseKillArgs(args: string[]): Parsed {
  let signal: Signal = 'TERM'
  const targets: string[] = []
  for (let index = 0; index < args.length; index++) {
    const argument = args[index]
    if (argument === '--') {
      targets.push(...args.slice(index + 1))
      break
    }
    // Ends the parsing at once: everything after it is a signal to look up, and a signal or target
    // given before it has no effect.
    if (argument === '-l' || argument === '-L') return { kind: 'list', asked: args.slice(index + 1) }
    const takesNext = argument === '-s' || argument === '-n'
    // After the first target, a word with a dash is a target too: `kill 12 -9` gives the targets
    // `12` and `-9`, and the second is then rejected as no id. `-s` and `-n` are still read as
    // options there.
    if (!takesNext && (!argument.startsWith('-') || targets.length)) {
      targets.push(argument)
      continue
    }
    // `-9`, `-s 9` and `-n 9` all arrive here as `9`. `++index` steps over the value, so that the
    // loop doesn't take it for a target.
    const specification = takesNext ? (args[++index] ?? '') : argument.slice(1)
    const name = signalName(specification)
    if (!name) return { kind: 'invalid', message: invalidSignal(specification) }
    signal = name
  }
  return { kind: 'signal', signal, targets }
}

const invalidSignal = (specification: string) => `${specification}: invalid signal specification`

/**
 * With arguments, translates each one: `kill -l 15 TERM` prints `TERM` and then `15`. One unknown
 * signal discards the answers collected so far. Without arguments, prints the whole table.
 */
function listSignals(asked: string[]) {
  const answers: (string | number)[] = []
  for (const specification of asked) {
    const name = signalName(specification)
    const number = name && signalNumber(name)
    // `0` has a name but no entry in the table, so it is refused here although it is valid for
    // sending.
    if (!number) return usageFailure(invalidSignal(specification))
    answers.push(/^\d+$/.test(specification) ? name : number)
  }
  if (asked.length) return { exitCode: 0, stdout: answers.map((answer) => `${answer}\n`).join(''), stderr: '' }
  const cells = [...signalTable].map(([number, name]) => `${String(number).padStart(2)}) SIG${name}`)
  // Five cells to a row: 31 signals make 7 rows, the last with one cell.
  const rows = Array.from({ length: Math.ceil(cells.length / 5) }, (_row, row) => cells.slice(row * 5, row * 5 + 5).join('\t'))
  return { exitCode: 0, stdout: rows.map((row) => `${row}\n`).join(''), stderr: '' }
}

async function signalJob(id: string, sessionId: SessionId, signal: Signal): Promise<Line[]> {
  // The stop signals all take the same way, so `-INT` and `-KILL` don't differ for a job.
  if (STOP_SIGNALS.has(signal)) return [await stopJob(id, sessionId)]
  const info = listBackgroundProcesses(sessionId).find((process) => process.id === id)
  if (!info) return [noSuchJob(id)]
  if (info.status !== 'running') return [failed(`kill: ${id} is no longer running.`)]
  // Signal 0 only asks whether the job is running, which the line above has settled. No lines
  // means success without output.
  if (signal === '0') return []
  if (!info.pids.length) return [failed(`kill: ${id} has no program running to send SIG${signal} to.`)]
  const table = await readProcessTable()
  // A job can have several programs, and each failure gets its own line. One that can't be reached
  // doesn't keep the signal from the next.
  return info.pids.flatMap((pid) => deliver(`kill: ${id}: `, () => signalGroupOf(pid, signal, table)))
}

/**
 * Stops the whole job. `pid` only changes the wording, for a caller who named a process instead of
 * the job: `4321 (bg_1)`.
 */
async function stopJob(id: string, sessionId: SessionId, pid?: number): Promise<Line> {
  const killed = await killBackgroundProcess({ by: 'agent', id, sessionId })
  if (!killed) return noSuchJob(id)
  const name = pid === undefined ? id : `${pid} (${id})`
  const command = shownCommand(killed.info.command)
  const after = shortDuration(killed.info.durationMs)
  // An unconfirmed stop is told as a normal line, so it doesn't change the exit code.
  if (!killed.terminationConfirmed)
    return told(`Could not confirm ${name} (\`${command}\`) stopped after ${after}; it may still be running.`)
  return told(
    killed.stoppedByThisCall ? `Stopped ${name} (\`${command}\`) after ${after}.` : `${name} (\`${command}\`) had already finished.`,
  )
}

/**
 * The order of the checks matters: existence first, then signal 0, which sends nothing and needs
 * no owner, and only then the owner, without which nothing is signalled or stopped.
 */
async function signalPid(pid: number, sessionId: SessionId, signal: Signal, table: ProcessTable | undefined): Promise<Line[]> {
  // Without a process table, the process itself is probed instead.
  if (table ? !table.has(pid) : !processExists(pid)) return [failed(`kill: (${pid}) - No such process`)]
  if (signal === '0') return []
  const owner = jobOwning(pid, sessionPrograms(sessionId), table) ?? (await leftJob(pid, sessionId))
  if (!owner) return [failed(notOwnProcess(pid))]
  if (!STOP_SIGNALS.has(signal)) return deliver(`kill: (${pid}) - `, () => signalOne(pid, signal, table))
  // A number among the job's running programs stands for the job, so the whole job is stopped and
  // recorded as such. Any other process in a job is ended alone by the code below.
  if (owner.id && owner.running.has(pid)) return [await stopJob(owner.id, sessionId, pid)]
  const name = owner.id ? `${pid} (in ${owner.id})` : String(pid)
  // What a finished command left running counts as one program, however many processes it has.
  const isGone = await (owner.id ? terminateProcess(pid) : terminateWithDescendants(pid))
  return [told(isGone ? `Stopped ${name}.` : `Could not confirm ${name} stopped; it may still be running.`)]
}

/** Finds programs that have left their process group and parent. They still belong to the session. */
async function leftJob(pid: number, sessionId: SessionId): Promise<Job | undefined> {
  const left = await leftOfSession(sessionId)
  // No `id` and empty sets, because there is no job behind it. In `signalPid` this leads to
  // `terminateWithDescendants`.
  return left.some((program) => program.pid === pid) ? { running: new Set(), ended: new Set() } : undefined
}

const fullName = (signal: Signal) => `SIG${signal}` as NodeJS.Signals

/**
 * Signals the program's whole group, except on Windows, where the single process gets the signal.
 */
const signalGroupOf = (pid: number, signal: Signal, table: ProcessTable | undefined) =>
  process.platform === 'win32' ? signalProcess(pid, fullName(signal)) : signalPrograms(programGroup(pid), fullName(signal), table)

/** A signal to the sandbox's launcher is passed on to the program inside. */
function signalOne(pid: number, signal: Signal, table: ProcessTable | undefined) {
  // Without a table no row is found, and the signal goes to the process with this number, launcher
  // or not.
  const row = table?.get(pid)
  return row && isLauncher(row) ? signalPrograms(row.pgid, fullName(signal), table) : signalProcess(pid, fullName(signal))
}

/**
 * Turns the outcome of a signal into lines: none if it was sent, one if there was nobody to
 * receive it or if sending threw. Because the error is caught, the remaining targets still get
 * their turn.
 */
function deliver(prefix: string, send: () => boolean): Line[] {
  try {
    return send() ? [] : [failed(`${prefix}No such process`)]
  } catch (error) {
    return [failed(prefix + messageOf(error))]
  }
}

const notOwnProcess = (pid: number) =>
  `kill: (${pid}) - not a process this conversation started, so it is left alone. \`jobs -l\` lists what you can stop.`
const noSuchJob = (id: string) => failed(`kill: no background process "${id}".`)
const failed = (text: string): Line => ({ failed: true, text })
const told = (text: string): Line => ({ failed: false, text })
const usageFailure = (message: string) => ({ exitCode: 1, stdout: '', stderr: `kill: ${message}\n` })

/** Aliases of signals with a better known name. */
const SIGNAL_ALIASES = new Set(['CLD', 'IOT', 'POLL', 'UNUSED'])
/** Signals meant to stop a program. All others are for the program to interpret. */
const STOP_SIGNALS: ReadonlySet<string> = new Set(['TERM', 'KILL', 'INT', 'QUIT'])

/** The short names of this computer's signals, keyed by number. */
const signalTable: ReadonlyMap<number, string> = new Map(
  Object.entries(constants.signals)
    .map(([name, number]): [number, string] => [number, name.slice('SIG'.length)])
    .filter(([, name]) => !SIGNAL_ALIASES.has(name))
    .filter(([number], index, all) => all.findIndex(([other]) => other === number) === index)
    .toSorted(([one], [other]) => one - other),
)

/** The short name for `15`, `TERM`, `term` or `SIGTERM`. "0" only checks whether the process exists. */
function signalName(specification: string): string | undefined {
  // Going through `Number` makes leading zeros harmless: `015` is looked up as 15, and `00`
  // becomes `0`. A number that this computer has no signal for gives undefined.
  if (/^\d+$/.test(specification)) return Number(specification) === 0 ? '0' : signalTable.get(Number(specification))
  const name = specification.toUpperCase().replace(/^SIG/, '')
  return signalNumber(name) === undefined ? undefined : name
}

const signalNumber = (name: string): number | undefined => [...signalTable].find(([, known]) => known === name)?.[0]
