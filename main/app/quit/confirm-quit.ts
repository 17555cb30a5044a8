import { captureFor } from '../../base/capture-exception.ts'
import { APP_NAME } from '../launch/build.ts'

/** What a quit would stop, told by the rooms that run it. */
export type RunningWork = {
  isDictationInProgress: () => boolean
  /** Agents in a turn. */
  countRunningAgents: () => number | Promise<number>
  hasUnsavedDrafts: () => boolean
  /** The commands that chats left running. */
  runningJobNames: () => readonly string[] | Promise<readonly string[]>
}
/** Answers whether the person wants to quit. */
export type AskToQuit = (prompt: QuitPrompt) => Promise<boolean>

/** Each answers true to go on quitting. */
export function createQuitConfirmations(work: RunningWork, ask: AskToQuit) {
  return {
    confirmQuitWhileDictating: async (): Promise<boolean> => {
      if (!work.isDictationInProgress()) return true
      return ask({ message: 'Quit while dictating?', detail: 'Your dictation will be lost.' })
    },
    confirmQuitWithUnsavedDrafts: async (): Promise<boolean> => {
      if (!work.hasUnsavedDrafts()) return true
      return ask({ message: 'Quit without saving?', detail: 'What you wrote last could not be saved to the disk. It will be lost.' })
    },
    confirmQuitWithRunningWork: async (): Promise<boolean> => {
      let prompt: QuitPrompt | undefined
      try {
        prompt = quitPrompt({ agentCount: await work.countRunningAgents(), jobNames: await work.runningJobNames() })
      } catch (error) {
        // A quit is never held up by a fault of ours.
        captureFor('quit')(error)
        return true
      }
      return prompt ? ask(prompt) : true
    },
  }
}

/** So many commands are named; the others are counted. */
export const NAMED_JOBS_MAX = 5

type QuitPrompt = { message: string; detail: string }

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
