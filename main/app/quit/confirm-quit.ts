import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { APP_NAME } from '../launch/build.ts'

/** The work that a quit would interrupt, as reported by the rooms that run it. */
export type RunningWork = {
  isDictationInProgress: () => boolean
  /** How many agents are in a turn. */
  countRunningAgents: () => number | Promise<number>
  /** Whether something that the person wrote exists only in memory, because the disk didn't accept it. */
  hasUnsavedWords: () => boolean
  /** The names of pages that ask not to be closed, because the person may have entered something there. */
  pagesWithEntries: () => Promise<readonly string[]>
  /** Commands that chats left running. */
  runningJobNames: () => readonly string[] | Promise<readonly string[]>
}
/** Returns whether the person wants to quit. */
export type AskToQuit = (prompt: QuitPrompt) => Promise<boolean>

/** Each function returns true if the quit may continue. */
export function createQuitConfirmations(work: RunningWork, ask: AskToQuit) {
  return {
    confirmQuitWhileDictating: async (): Promise<boolean> => {
      if (!work.isDictationInProgress()) return true
      return ask({ message: 'Quit while dictating?', detail: 'Your dictation will be lost.' })
    },
    confirmQuitWithUnsavedWords: async (): Promise<boolean> => {
      if (!work.hasUnsavedWords()) return true
      return ask({ message: 'Quit without saving?', detail: 'Your latest changes couldn’t be saved to the disk. They’ll be lost.' })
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
        // An error in the app must not prevent a quit.
        captureFor('quit')(error)
        return true
      }
      return prompt ? ask(prompt) : true
    },
  }
}

/** The most commands or pages that are listed by name. The rest are counted. */
export const NAMED_JOBS_MAX = 5

function namedLines(names: readonly string[]): string[] {
  const rest = names.length - NAMED_JOBS_MAX
  return [...names.slice(0, NAMED_JOBS_MAX), ...(rest > 0 ? [`and ${rest} more`] : [])]
}

const MAX_PAGE_NAME_LENGTH = 80

/**
 * Returns the warning shown before these pages close, or undefined if there are none. Names are shortened, because a page can choose any
 * name.
 */
export function pageEntriesDetail(names: readonly string[]): string | undefined {
  if (!names.length) return undefined
  const lead = `What you entered in ${names.length === 1 ? 'this page' : 'these pages'} may not be saved:`
  return [lead, ...namedLines(names.map((name) => startOfText(name.replace(/\s+/g, ' '), MAX_PAGE_NAME_LENGTH)))].join('\n')
}

type QuitPrompt = { message: string; detail: string }

/** Returns what to ask the person before the app quits, or undefined if the quit interrupts no work. */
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
