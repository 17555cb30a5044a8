/*
 * Turns the result of a `bash` call into what the model reads. `toModelOutput` gets one text from
 * `bashOutputText`, which puts the browser guide first, then the output, the notes in square
 * brackets and the page. The notes tell what the output alone can't: a cut, the exit code,
 * programs left behind, and how to go on with a command that still runs. A screenshot is added
 * last, and only to a text that isn't an error.
 */
import type { ToolModelContent, ToolModelOutput } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { pageAfterText } from '../../../src/shared/browser/page-after.ts'
import { describeImageSize } from '../model-tools/read-file/region.ts'
import { browserSkillText } from './browser-guide.ts'
import { BROWSER_ANSWERS_IN_TURNS } from './bash-services.ts'

/** Returns a finished call's text for the model. A failed command becomes an error. */
function bashOutputText(output: BashOutput): Extract<ToolModelOutput, { type: 'text' | 'error-text' }> {
  const { browserSkill, exitCode, pageAfter, truncated } = output
  // Exit code 0 gets a note too; only an undefined one gets none.
  const notes = [
    truncated && '[The middle of the output was left out. Search it with `rg`, or send it to a file, to see the rest.]',
    exitCode !== undefined && `[exit code ${exitCode}]`,
    ...leftNotes(output),
    ...runningNotes(output),
  ].filter(Boolean)
  // Empty parts drop out before joining. Output of "\n\n" with exit code 0 becomes "(no output)",
  // a blank line and "[exit code 0]"; with a `processId` the placeholder is left out, since output
  // may still come.
  const parts = [
    browserSkill && browserSkillText(browserSkill),
    output.output.replace(/\n+$/, '') || (output.processId ? '' : '(no output)'),
    notes.join('\n'),
    pageAfter && pageAfterText(pageAfter),
  ]
  // 0 and undefined both count as no failure, so a command that still runs gives plain text.
  return { type: exitCode ? 'error-text' : 'text', value: parts.filter(Boolean).join('\n\n') }
}

const leftNotes = ({ leftRunning = [] }: BashOutput) =>
  leftRunning.map(
    ({ command, pid }) => `[It left a program running: ${pid} (\`${command}\`). \`kill ${pid}\` stops it; it ends with the app.]`,
  )

function runningNotes({
  backgrounded,
  logFilePath,
  logOmittedBytes,
  logWriteError,
  movedForMessageFrom,
  omittedBytes,
  pids,
  processId,
}: BashOutput) {
  if (!processId) return []
  // A message takes precedence over `backgrounded` if both are set.
  const why = movedForMessageFrom
    ? `A message arrived for you, so this call returned early; it follows this result. The command is still running as ${processId}`
    : backgrounded
      ? `Running in the background as ${processId}`
      : `Still running after this call's wait, now in the background as ${processId}`
  // If the agent only answers, the turn ends, and long work in the browser breaks off.
  const browser = movedForMessageFrom
    ? `If it works in the browser, answer and call \`fg ${processId}\` in the same step: the browser answers it only during a turn.`
    : BROWSER_ANSWERS_IN_TURNS
  // Counts of 0 and missing values stay in this list as falsy entries, which `bashOutputText`
  // filters out.
  return [
    omittedBytes && `[${omittedBytes} bytes of its output are not shown here.]`,
    `[${why}${pids?.length ? ` (pid ${pids.join(', ')})` : ''}. \`fg ${processId}\` reads on, \`kill ${processId}\` stops it, and ${logFilePath} has what it writes. ${browser}]`,
    logOmittedBytes && `[Its log left out ${logOmittedBytes} bytes.]`,
    logWriteError && `[Its log could not be written: ${logWriteError}]`,
  ]
}

/** Like `bashOutputText`, with the call's screenshot. */
export function toModelOutput({ output }: { output: BashOutput }): ToolModelOutput {
  const text = bashOutputText(output)
  const { screenshot } = output
  // The content form below would replace the type `error-text`, so a failed call keeps its type
  // and goes without the picture.
  if (!screenshot || text.type === 'error-text') return text
  const value: ToolModelContent[] = [
    {
      type: 'text',
      text: `${text.value}\n\nThe screenshot the call took, as \`read_file\` would show it${describeImageSize(screenshot)}:`,
    },
    { type: 'file', data: screenshot.base64Data, mediaType: screenshot.mimeType },
  ]
  return { type: 'content', value }
}
