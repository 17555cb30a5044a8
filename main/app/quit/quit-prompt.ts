import { APP_NAME } from '../launch/build.ts'

/** So many commands are named; the others are counted. */
export const NAMED_JOBS_MAX = 5

export type QuitPrompt = { message: string; detail: string }

/** What a person is asked before the app quits; nothing when quitting stops nothing. */
export function quitPrompt({ agentCount, jobNames }: { agentCount: number; jobNames: readonly string[] }): QuitPrompt | undefined {
  const paragraphs: string[] = []
  if (agentCount > 0) paragraphs.push('Active tasks will be interrupted and you may lose in-progress work.')
  if (jobNames.length) {
    const also = paragraphs.length ? ' also' : ''
    const lead =
      jobNames.length === 1
        ? `Quitting${also} stops this command, which is still running:`
        : `Quitting${also} stops these commands, which are still running:`
    const rest = jobNames.length - NAMED_JOBS_MAX
    paragraphs.push([lead, ...jobNames.slice(0, NAMED_JOBS_MAX), ...(rest > 0 ? [`and ${rest} more`] : [])].join('\n'))
  }
  return paragraphs.length ? { message: `Quit ${APP_NAME}?`, detail: paragraphs.join('\n\n') } : undefined
}
