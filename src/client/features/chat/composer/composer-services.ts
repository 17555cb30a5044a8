import { createContext, type ComponentType } from 'react'
import type { DraftPath } from '../../../../shared/drafts.ts'
import type { ClosedPaths } from './attachments/without-closed.ts'
import type { DictationText } from './prompt-document/dictation.ts'

export type ComposerDictationProps = {
  disabled?: boolean
  onSend: () => void
  /** Called with the current dictation, and with undefined once it is over. */
  onTake: (take: ComposerTake | undefined) => void
  /** Takes the words once they are final. They replace those in `instead`, if these are still there unchanged. */
  onText: (words: string, instead?: string) => void
  /** Remembers what is in the composer now. The returned function tells whether it is still the same. */
  remember: () => () => boolean
}
/** A dictation into the composer, under way or about to start. */
export type ComposerTake = {
  words: DictationText
  /** Sends the message once the words being spoken are in it. Undefined until the microphone is on. */
  send?: () => void
}

/**
 * What composers need from the window around them. All of it is optional: a composer leaves out the controls that it has no service for.
 */
export type ComposerServices = {
  /** The microphone button, and what is shown next to it while it listens. */
  Dictation?: ComponentType<ComposerDictationProps>
  /** Renders a skill named in the text. `tabIndex` is -1 there. */
  SkillMention?: ComponentType<{ name: string; tabIndex?: number }>
  /** The name of an app that the window knows. */
  appName?: (slug: string) => string | undefined
  /** Asks the person for a folder. Resolves to undefined if they choose none. */
  chooseFolder?: () => Promise<string | undefined>
  /** Returns those of the absolute paths that don't exist. */
  missingPaths?: (paths: string[]) => Promise<string[]>
  /** Returns those of the paths that the person's account may not open. */
  closedPaths?: ClosedPaths
  /** Called when the person types a slash to find skills, because an agent may have made one since they were last read. */
  onSlash?: () => void
  /** As long as composers say how to make a new line, returns what notes the first one, and each message. */
  useNewLineHint?: () => { noteNewLine: () => void; noteSent: () => void } | undefined
  /** Opens a large view of an attachment. */
  look?: (item: DraftPath) => void
}
export const ComposerServicesContext = createContext<ComposerServices>({})
