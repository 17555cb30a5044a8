import { createContext, type ComponentType } from 'react'
import type { DraftPath } from '../../../shared/drafts.ts'

/**
 * What composers need of the window around them. Each is optional: without it the control or the mark that needs it is left out.
 */
export type ComposerServices = {
  /** Draws a skill named in the words; `tabIndex` is -1 there. */
  SkillMention?: ComponentType<{ name: string; tabIndex?: number }>
  /** What an app that the window knows is called. */
  appName?: (slug: string) => string | undefined
  /** Asks the person for a folder; nothing when they choose none. */
  chooseFolder?: () => Promise<string | undefined>
  /** Those of some absolute paths at which nothing lies. */
  missingPaths?: (paths: string[]) => Promise<string[]>
  /** Shows what is attached large. */
  look?: (item: DraftPath) => void
}
export const ComposerServicesContext = createContext<ComposerServices>({})
