import { parse } from 'tldts'
import { getFileType } from '../file-visuals/file-kinds.ts'
import { siteFromWords } from './site-from-words.ts'

/**
 * Returns the web page that a message stands for which is nothing but its address. Without “https://”, it must end like a site, which “node.js”
 * and “e.g.” don't. Import this only on demand, because it contains the list of all public domain suffixes.
 */
export function pageOfMessage(message: string): string | undefined {
  const words = message.trim()
  const url = siteFromWords(words)?.url
  if (url === undefined || /^https?:\/\//i.test(words)) return url
  const { hostname, isIcann, isIp } = parse(url)
  // The browser also takes “1.2.3” for four numbers.
  const isWhole = isIp && words.includes(hostname ?? '')
  return /^https?:/.test(url) && (isIcann || isWhole || hostname === 'localhost') && !isRatherFile(words) ? url : undefined
}

/** Some names end like a site and like a file, such as “README.md”. Of those in “.org” and “.pl”, most are sites. */
function isRatherFile(words: string): boolean {
  const name = words.replace(/:\d+$/, '')
  return !/^www\.|\/|\.(?:org|pl)$/i.test(name) && getFileType({ filename: name }) !== 'unknown'
}
