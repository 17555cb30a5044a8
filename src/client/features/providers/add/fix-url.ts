const SCHEME = /https?:[\\/]+/gi
/** Characters that a pasted address may be wrapped in. Square brackets stay where they belong to an IPv6 address (`http://[::1]:8080`). */
const WRAPPING = /[\s<>"'`“”‘’«»(){}|]|\[(?![\da-f:.]+\])|(?<!\[[\da-f:.]+)\]/gi
/** Servers on this computer speak plain HTTP. */
const ON_THIS_COMPUTER = /^(localhost|127(\.\d+){3}|\[::1\])(?=[:/]|$)/i
/** So do most servers in the person's own network: private addresses, `.local` names and names without a dot. */
const IN_OWN_NETWORK =
  /^(10(\.\d+){3}|192\.168(\.\d+){2}|172\.(1[6-9]|2\d|3[01])(\.\d+){2}|169\.254(\.\d+){2}|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])(\.\d+){2}|\[f(?:[cd]|e[89ab])[\da-f:]+\]|[\w.-]+\.local\.?|[\w-]+)(?=[:/]|$)/i

/** Providers' documentation often shows the full address of a request. The base address ends before this part. */
const CHATS = /\/chat\/completions$/

/**
 * Turns whatever was typed or pasted into a base address to save. `hasKey`: requests to it carry a key, which must not cross the person's
 * network in the clear unless they typed `http://` themselves.
 */
export function fixURL(text: string, { hasKey }: { hasKey: boolean }): string {
  const typed = text.trim()
  if (!typed) return typed
  const scheme = Array.from(typed.matchAll(SCHEME)).at(-1)
  const rest = (scheme ? typed.slice(scheme.index + scheme[0].length) : typed).replace(WRAPPING, '').replaceAll('\\', '/')
  const host = rest.replace(/^\/+/, '')
  const isPlain = scheme ? /^http:/i.test(scheme[0]) : ON_THIS_COMPUTER.test(host) || (!hasKey && IN_OWN_NETWORK.test(host))
  const path = host.replace(/:\/{2,}/g, '://').replace(/(?<!:\/?)\/{2,}/g, '/')
  return `${isPlain ? 'http' : 'https'}://${path}`.replace(/(?<!\/)\/$/, '').replace(CHATS, '')
}
