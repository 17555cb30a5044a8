const SCHEME = /https?:[\\/]+/gi
/** Characters that a pasted address may be wrapped in. Square brackets stay where they belong to an IPv6 address (`http://[::1]:8080`). */
const WRAPPING = /[\s<>"'`“”‘’«»(){}|]|\[(?![\da-f:.]+\])|(?<!\[[\da-f:.]+)\]/gi
/** Servers on this computer speak plain HTTP. */
const ON_THIS_COMPUTER = /^(localhost|127(\.\d+){3}|\[::1\])(?=[:/]|$)/i

/** Providers' documentation often shows the full address of a request. The base address ends before this part. */
const CHATS = /\/chat\/completions$/

/** Turns whatever was typed or pasted into a base address to save. */
export function fixURL(text: string): string {
  const typed = text.trim()
  if (!typed) return typed
  const scheme = Array.from(typed.matchAll(SCHEME)).at(-1)
  const rest = (scheme ? typed.slice(scheme.index + scheme[0].length) : typed).replace(WRAPPING, '').replaceAll('\\', '/')
  const host = rest.replace(/^\/+/, '')
  const isPlain = scheme ? /^http:/i.test(scheme[0]) : ON_THIS_COMPUTER.test(host)
  const path = host.replace(/:\/{2,}/g, '://').replace(/(?<!:\/?)\/{2,}/g, '/')
  return `${isPlain ? 'http' : 'https'}://${path}`.replace(/(?<!\/)\/$/, '').replace(CHATS, '')
}
