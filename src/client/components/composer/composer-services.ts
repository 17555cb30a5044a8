import { createContext, type ComponentType } from 'react'
import type { DraftPath } from '../../../shared/drafts.ts'
import type { ClosedPaths } from './attachments/without-closed.ts'
import type { LandingWords } from './prompt-document/dictation.ts'

export type ComposerDictationProps = {
  disabled?: boolean
  /** Sends what the composer holds. */
  onSend: () => void
  /** Told of what is going on, and with nothing once it is over. */
  onTake: (take: ComposerTake | undefined) => void
  /** Takes the words once they are final. */
  onText: (words: string) => void
}
/** The person speaks into the composer, or is about to. */
export type ComposerTake = {
  words: LandingWords
  /** Sends the message once what is being said has landed in it. Absent before the microphone is open. */
  send?: () => void
}

/**
 * What composers need of the window around them. Each is optional: without it the control or the mark that needs it is left out.
 */
export type ComposerServices = {
  /** The microphone, and what stands beside it while it listens. */
  Dictation?: ComponentType<ComposerDictationProps>
  /** Draws a skill named in the words; `tabIndex` is -1 there. */
  SkillMention?: ComponentType<{ name: string; tabIndex?: number }>
  /** What an app that the window knows is called. */
  appName?: (slug: string) => string | undefined
  /** Asks the person for a folder; nothing when they choose none. */
  chooseFolder?: () => Promise<string | undefined>
  /** Those of some absolute paths at which nothing lies. */
  missingPaths?: (paths: string[]) => Promise<string[]>
  /** Those of them that the person's account may not open. */
  closedPaths?: ClosedPaths
  /** Told as a slash begins to ask for skills: an agent may have made one since they were read. */
  onSlash?: () => void
  /** Shows what is attached large. */
  look?: (item: DraftPath) => void
}
export const ComposerServicesContext = createContext<ComposerServices>({})
