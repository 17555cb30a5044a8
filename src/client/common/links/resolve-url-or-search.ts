import { webSearchUrl } from '../../../shared/browser/web-search.ts'
import { withScheme } from './site-from-words.ts'

/** What the address bar opens exactly as typed. With any other scheme, the text could run as a script or start a program. */
const OPENED_AS_TYPED = /^(?:(?:https?|file|view-source|chrome-extension):\/\/|about:)/i

export const webSearchLabel = (words: string): string => `Search the web for “${words}”`

/** Returns the address to open for text in the address bar, or undefined if it is empty. */
export function resolveUrlOrSearch(typed: string): string | undefined {
  const words = typed.trim()
  if (!words) return undefined
  const address = OPENED_AS_TYPED.test(words) ? words : withScheme(words)
  // Search for text that isn't a valid address after all, for example because its host contains a space.
  return address && URL.canParse(address) ? address : webSearchUrl(words)
}
