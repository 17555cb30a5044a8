import { webSearchUrl } from '../../../shared/browser/web-search.ts'

/** What the address bar opens exactly as typed. With any other scheme, the text could run as a script or start a program. */
const OPENED_AS_TYPED = /^(?:(?:https?|file|view-source|chrome-extension):\/\/|about:)/i
const HOST = /^(?:[\p{L}\p{N}_-]+(?:\.[\p{L}\p{N}_-]+)+\.?|localhost|\[[\da-f:.]+\])(?::\d{1,5})?$/iu
/** A device in the person's network, such as "nas:5000". */
const NAME_WITH_PORT = /^(?=[^:]*\p{L})[\p{L}\p{N}_-]+:\d{1,5}$/u
/** A decimal number isn't a host, so it is searched for. */
const NUMBER = /^\d+(?:\.\d+)?$/

const looksLikeHost = (authority: string) => (HOST.test(authority) && !NUMBER.test(authority)) || NAME_WITH_PORT.test(authority)
const isLoopbackHost = (authority: string) =>
  /^(?:localhost|(?:[\w-]+\.)+localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\])(?::\d+)?$/i.test(authority)

export const webSearchLabel = (words: string): string => `Search the web for “${words}”`

/** Returns the address to open for text in the address bar, or undefined if it is empty. */
export function resolveUrlOrSearch(typed: string): string | undefined {
  const words = typed.trim()
  if (!words) return undefined
  const authority = words.split(/[/?#]/, 1)[0]
  const address = OPENED_AS_TYPED.test(words)
    ? words
    : looksLikeHost(authority) && `${isLoopbackHost(authority) ? 'http' : 'https'}://${words}`
  // Search for text that isn't a valid address after all, for example because its host contains a space.
  return address && URL.canParse(address) ? address : webSearchUrl(words)
}
