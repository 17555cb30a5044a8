import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { withoutPageEditParam } from '../../../src/shared/browser/page-edit-address.ts'
import type { Layout, Mount } from '../../shell/contracts.ts'
import { mountsOf } from '../../shell/paths/layout.ts'

/** In place of the address of a file that the agent has no path for. */
export const OUTSIDE_FILE_ADDRESS = '(a file on this computer, outside your folders)'

/** Any other local address, up to what can't stand in one that a browser wrote. */
const OTHER_ADDRESS = String.raw`file://[^\s"'<>)\]]+`
/** A name goes on here, so what was matched is only the beginning of it. */
const NAME_ENDS = String.raw`(?![\p{L}\p{N}_%.-])`

/**
 * What the agent's browser prints, with the local addresses in it as the agent writes paths: it can hand them straight back. A file
 * outside its folders is named only as that.
 */
export function agentSpellingOfFileUrls(text: string, layout: Layout): string {
  const plain = withoutPageEditParam(text)
  if (!plain.includes('file://')) return plain
  // A folder inside another comes first.
  const mounts = mountsOf(layout).toSorted((one, other) => other.hostRoot.length - one.hostRoot.length)
  const places = mounts.flatMap((mount) => placesOf(mount).map((pattern) => ({ mount, pattern })))
  const address = new RegExp([...places.map(({ pattern }) => `(${pattern}${NAME_ENDS})`), OTHER_ADDRESS].join('|'), 'gu')
  return plain.replace(address, (_, ...groups) => {
    const found = places.find((_place, index) => groups[index] !== undefined)
    return found ? `file://${found.mount.shellRoot === '/' ? '' : found.mount.shellRoot}` : OUTSIDE_FILE_ADDRESS
  })
}

/** The folder's address in every way of writing it, and as the agent itself writes it. */
const placesOf = ({ hostRoot, shellRoot }: Mount): string[] =>
  Array.from(new Set([hostRoot, shellRoot]), (root) => patternOf(fileUrlOf(root), isWindowsPath(root)))

/** Browsers leave some characters as they are that others encode, so both forms of each fit. */
function patternOf(address: string, anyCase: boolean): string {
  const names = address.slice('file://'.length).replace(/\/$/, '').split('/')
  const either = (character: string) => {
    const encoded = encodeURIComponent(character)
    const cases = anyCase ? [character.toLowerCase(), character.toUpperCase()] : []
    const forms = new Set([character, encoded, encoded.toLowerCase().replace(/^[^%].*/, character), ...cases])
    return `(?:${Array.from(forms, (form) => RegExp.escape(form)).join('|')})`
  }
  return `file://${names.map((name) => Array.from(decodeURIComponent(name), either).join('')).join('/')}`
}
