import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { hostPathOfComputerFileUrl, isShownAsThumbnail } from './app-files.ts'

/**
 * The addresses of the app's private host work only in one run, and only in the app's own windows. So they must not get into a document or
 * onto the clipboard. There, a picture's file has a `file:` address, and icons and other small pictures are left out.
 */
const HOST = String.raw`https?:\/\/files\.localhost(?::\d+)?\/`
const OWN = new RegExp(`^${HOST}`, 'i')

/** What to write in place of an address: the same one, unless it is the private host's. Undefined if nothing lasts of it. */
export function lastingAddress(address: string): string | undefined {
  if (!OWN.test(address)) return address
  const hostPath = hostPathOfComputerFileUrl(address)
  if (hostPath === undefined || (/[?&;](?:thumbnail|storyboard)=/.test(address) && !isShownAsThumbnail(hostPath))) return undefined
  // Within Markdown, brackets could end the address.
  return fileUrlOf(hostPath).replaceAll('(', '%28').replaceAll(')', '%29')
}

/** Limits how far a text without ends is searched for one, again and again. */
const TAG = /<img\b(?:"[^"]*"|'[^']*'|[^'">]){0,1000}>/gi
const SOURCE = /\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i
const QUOTED = new RegExp(`"(${HOST}[^"]*)"`, 'gi')
/** Markdown allows pairs of brackets within an address, and single ones after a backslash. */
const PLAIN = String.raw`${HOST}(?:\\.|[^\s"<>()\\]|\((?:\\.|[^\s"<>()\\])*\))*`
const MARKDOWN_PICTURE = new RegExp(String.raw`!\[(?:\\.|[^\]\\]){0,1000}\]\(\s*<?(${PLAIN})>?(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)`, 'gi')

/** A text, in Markdown or HTML, with lasting addresses in place of the private host's, and without pictures that have none. */
export function withLastingAddresses(text: string): string {
  if (!/files\.localhost/i.test(text)) return text
  const lasting = (address: string) => lastingAddress(address.replace(/\\(.)/g, '$1'))
  return text
    .replace(TAG, (tag) => {
      const [, double, single, bare] = SOURCE.exec(tag) ?? []
      return lasting(double ?? single ?? bare ?? tag) === undefined ? '' : tag
    })
    .replace(MARKDOWN_PICTURE, (picture, address: string) => (lasting(address) === undefined ? '' : picture))
    .replace(QUOTED, (_, address: string) => `"${lasting(address) ?? ''}"`)
    .replace(new RegExp(PLAIN, 'gi'), (address) => lasting(address) ?? '')
}
