const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const HOST = /^(?:[\p{L}\p{N}_-]+(?:\.[\p{L}\p{N}_-]+)+\.?|localhost|\[[\da-f:.]+\])(?::\d{1,5})?$/iu
/** A device in the person's network, such as "nas:5000". */
const NAME_WITH_PORT = /^(?=[^:]*\p{L})[\p{L}\p{N}_-]+:\d{1,5}$/u
/** A decimal number isn't a host, so it is searched for. */
const NUMBER = /^\d+(?:\.\d+)?$/

const looksLikeHost = (authority: string) => (HOST.test(authority) && !NUMBER.test(authority)) || NAME_WITH_PORT.test(authority)
const isLoopbackHost = (authority: string) =>
  /^(?:localhost|(?:[\w-]+\.)+localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\])(?::\d+)?$/i.test(authority)

/** Returns the address that words without a scheme stand for, or undefined if they don't begin with a host. */
export function withScheme(words: string): string | undefined {
  const authority = words.split(/[/?#]/, 1)[0]
  return looksLikeHost(authority) ? `${isLoopbackHost(authority) ? 'http' : 'https'}://${words}` : undefined
}

/** Returns the web address that a text stands for, or undefined if it isn't one. */
export function siteFromWords(words: string): { host: string; url: string } | undefined {
  if (!words || /\s/.test(words)) return undefined
  const url = URL.parse(SCHEME.test(words) ? words : (withScheme(words) ?? ''))
  return url ? { host: url.host, url: url.href } : undefined
}
