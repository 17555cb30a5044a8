import { webSearchUrl } from '../../shared/browser/web-search.ts'

/** What the address bar opens as it is typed. Under any other scheme words could run as a script, or start a program. */
const OPENED_AS_TYPED = /^(?:(?:https?|file|view-source|chrome-extension):\/\/|about:)/i
const HOST = /^(?:[\p{L}\p{N}_-]+(?:\.[\p{L}\p{N}_-]+)+\.?|localhost|\[[\da-f:.]+\])(?::\d{1,5})?$/iu
/** A number with a point is no host: a person asks what it is. */
const NUMBER = /^\d+(?:\.\d+)?$/

const looksLikeHost = (authority: string) => HOST.test(authority) && !NUMBER.test(authority)
const isLoopbackHost = (authority: string) =>
  /^(?:localhost|(?:[\w-]+\.)+localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\])(?::\d+)?$/i.test(authority)

export const webSearchLabel = (words: string): string => `Search the web for “${words}”`

/** The address that the address bar's words open; nothing for empty words. */
export function resolveUrlOrSearch(typed: string): string | undefined {
  const words = typed.trim()
  if (!words) return undefined
  const authority = words.split(/[/?#]/, 1)[0]
  const address = OPENED_AS_TYPED.test(words)
    ? words
    : looksLikeHost(authority) && `${isLoopbackHost(authority) ? 'http' : 'https'}://${words}`
  // What is no address after all, such as one with a blank in its host, would open nothing.
  return address && URL.canParse(address) ? address : webSearchUrl(words)
}
