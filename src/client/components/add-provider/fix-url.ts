const SCHEME = /https?:[\\/]+/gi
/** What a pasted address comes wrapped in. Square brackets stay where they hold an address of numbers (`http://[::1]:8080`). */
const WRAPPING = /[\s<>"'`“”‘’«»(){}|]|\[(?![\da-f:.]+\])|(?<!\[[\da-f:.]+)\]/gi
/** Servers on this computer speak plain HTTP. */
const ON_THIS_COMPUTER = /^(localhost|127(\.\d+){3}|\[::1\])(?=[:/]|$)/i

/** Makers show the whole address of a request, of which this is not the base. */
const CHATS = /\/chat\/completions$/

/** A base address as it is saved, from whatever was typed or pasted for one. */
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
