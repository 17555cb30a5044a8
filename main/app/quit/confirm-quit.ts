import { captureFor } from '../../base/capture-exception.ts'
import { quitPrompt, type QuitPrompt } from './quit-prompt.ts'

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
