/*
 * Words what became of background commands and why an earlier run stopped short. One note sums up
 * what still runs and what has ended, another reports commands as they end, and two explain a run
 * that hit the output or step limit. Commands are named by the same helper throughout, so an id
 * and its command look alike wherever the agent meets them.
 */
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { MAX_RUNNING_AGE_MS } from '../../../shell/processes/background/background-processes.ts'
import { shownCommand } from '../../../shell/processes/background/process-record.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'
import { lastedInWords } from '../wording.ts'

// Notes about background commands, of which old results can't tell, and about limits that ended a run.

const named = ({ command, id }: { command: string; id: string }) => `${line(id)} (\`${line(shownCommand(command))}\`)`

/**
 * Expects an entry in at least one of the lists, since the body is empty otherwise and there is no
 * undefined result.
 */
export function backgroundProcessesModelNote({ ended, running }: DataParts['backgroundProcesses']): string {
  const still = running.map((process) => `${named(process)}, running ${lastedInWords(process.runningForMs)}`).join('; ')
  // An empty list leaves an empty string or 0 here, which the filter below drops, so no heading
  // appears without commands.
  const lines = [
    still &&
      `Still running from earlier in this session: ${still}. Do not start a second copy of any of these. Read one with \`fg <id>\`, list them with \`jobs\`, and stop what is no longer needed with \`kill <id>\`.`,
    ended.length &&
      `No longer running: ${ended.map(named).join('; ')}. Anything that depended on one of these -- a URL you gave the user, a watcher you assumed was rebuilding -- is no longer true. Start it again if the work needs it.`,
  ]
  return systemNote`${lines.filter(Boolean).join('\n')}`
}

type JobEvent = DataParts['jobEvent']['events'][number]

export function jobEventModelNote({ events }: DataParts['jobEvent']): string {
  // Settles singular or plural for both the opening and the closing line, which have to agree.
  const isOne = events.length === 1
  const lines = [
    isOne ? 'A command you started has ended in the background:' : 'Commands you started have ended in the background:',
    ...events.map(
      (event) =>
        `- ${named(event)} ${howItEnded(event)} Read what it wrote with \`fg ${line(event.id)}\`; all of it is in \`${line(event.logFilePath)}\`.`,
    ),
    `Nobody typed anything; this note is why you are awake. If the user was waiting on ${isOne ? 'it' : 'one of these'}, read its output and finish what they asked for. Otherwise tell them in a line what came of it.`,
  ]
  return systemNote`${lines.join('\n')}`
}

/**
 * Returns the rest of a sentence that starts with the command's name, so each result begins with a
 * verb and ends with a period. There is no default case: under strict null checks, a new status
 * without a case fails to compile.
 */
function howItEnded({ durationMs, exitCode, status }: Pick<JobEvent, 'durationMs' | 'exitCode' | 'status'>): string {
  const after = lastedInWords(durationMs)
  // Has no period yet, because the two cases that use it continue the sentence differently.
  const atTheCap = `was stopped after ${after}, the most a background process may run (${lastedInWords(MAX_RUNNING_AGE_MS)})`
  switch (status) {
    case 'exited':
    case 'failed':
      // The exit code decides the wording, not the status: a failed command with code 1 reads
      // "finished with exit code 1". Comparing with undefined keeps code 0.
      return exitCode === undefined ? `failed after ${after}.` : `finished with exit code ${exitCode} after ${after}.`
    case 'expired':
      return `${atTheCap}. Nobody asked for it to stop and it did not fail; start it again only if the work still needs it.`
    case 'killed':
      return `ended without an exit code after ${after}.`
    case 'termination-uncertain':
      return `${atTheCap}, and did not confirm it exited; it may still be running.`
  }
}

export function outputLimitModelNote({ continuations }: DataParts['outputLimit']): string {
  // The first cut came before any continuation, hence the 1 added: 2 continuations mean 3 cuts in
  // a row.
  return systemNote`The previous run was cut off at the output limit ${String(continuations + 1)} times in a row and stopped there, not because the task was finished. What was written is above. Pick up from where it stops, and write the rest in several short replies rather than one long one.`
}

export function maxStepsModelNote({ maxStepCount, ofTasks }: DataParts['maxSteps']): string {
  // Tells the agent whether the steps were counted for one run or shared by all tasks of the chat.
  const whose = ofTasks ? 'unattended steps for all tasks of the chat together' : 'unattended steps'
  return systemNote`The previous run stopped after reaching the maximum of ${String(maxStepCount)} ${whose}, not because the task was finished. Review what was done so far and continue the remaining work.`
}
