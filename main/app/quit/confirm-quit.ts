import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { APP_NAME } from '../launch/build.ts'

/** What a quit would stop, told by the rooms that run it. */
export type RunningWork = {
  isDictationInProgress: () => boolean
  /** Agents in a turn. */
  countRunningAgents: () => number | Promise<number>
  hasUnsavedDrafts: () => boolean
  /** The names of the pages that ask to be kept, since the person may have entered something there. */
  pagesWithEntries: () => Promise<readonly string[]>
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
    confirmQuitWithPageEntries: async (): Promise<boolean> => {
      const detail = pageEntriesDetail(await work.pagesWithEntries())
      return detail === undefined || ask({ message: `Quit ${APP_NAME}?`, detail })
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

/** So many commands or pages are named; the others are counted. */
export const NAMED_JOBS_MAX = 5

function namedLines(names: readonly string[]): string[] {
  const rest = names.length - NAMED_JOBS_MAX
  return [...names.slice(0, NAMED_JOBS_MAX), ...(rest > 0 ? [`and ${rest} more`] : [])]
}

const MAX_PAGE_NAME_LENGTH = 80

/** What a person is told before the pages of these names close; nothing without any. A page names itself, in as many lines as it likes. */
export function pageEntriesDetail(names: readonly string[]): string | undefined {
  if (!names.length) return undefined
  const lead = `What you entered in ${names.length === 1 ? 'this page' : 'these pages'} may not be saved:`
  return [lead, ...namedLines(names.map((name) => startOfText(name.replace(/\s+/g, ' '), MAX_PAGE_NAME_LENGTH)))].join('\n')
}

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
    paragraphs.push([lead, ...namedLines(jobNames)].join('\n'))
  }
  return paragraphs.length ? { message: `Quit ${APP_NAME}?`, detail: paragraphs.join('\n\n') } : undefined
}
