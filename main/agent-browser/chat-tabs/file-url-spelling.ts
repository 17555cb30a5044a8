import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { withoutPageEditParam } from '../../../src/shared/browser/page-edit-address.ts'
import type { Layout, Mount } from '../../shell/contracts.ts'
import { mountsOf } from '../../shell/paths/layout.ts'

/** Replaces the address of a file that the agent has no path for. */
export const OUTSIDE_FILE_ADDRESS = '(a file on this computer, outside your folders)'

/** Any other local address, up to a character that an address written by a browser can't contain. */
const OTHER_ADDRESS = String.raw`file://[^\s"'<>)\]]+`
/** Prevents a match on only the beginning of a longer name. */
const NAME_ENDS = String.raw`(?![\p{L}\p{N}_%.-])`

/**
 * Rewrites local addresses in the browser's output as the paths that the agent uses, so that it can pass them straight back. Files outside
 * its folders are not named.
 */
export function agentSpellingOfFileUrls(text: string, layout: Layout): string {
  const plain = withoutPageEditParam(text)
  if (!plain.includes('file://')) return plain
  // Inner folders come before the folders that contain them.
  const mounts = mountsOf(layout).toSorted((one, other) => other.hostRoot.length - one.hostRoot.length)
  const places = mounts.flatMap((mount) => placesOf(mount).map((pattern) => ({ mount, pattern })))
  const address = new RegExp([...places.map(({ pattern }) => `(${pattern}${NAME_ENDS})`), OTHER_ADDRESS].join('|'), 'gu')
  return plain.replace(address, (_, ...groups) => {
    const found = places.find((_place, index) => groups[index] !== undefined)
    return found ? `file://${found.mount.shellRoot === '/' ? '' : found.mount.shellRoot}` : OUTSIDE_FILE_ADDRESS
  })
}

/** The folder's address in each spelling, including the agent's own. */
const placesOf = ({ hostRoot, shellRoot }: Mount): string[] =>
  Array.from(new Set([hostRoot, shellRoot]), (root) => patternOf(fileUrlOf(root), isWindowsPath(root)))

/** Browsers differ in which characters they encode, so the pattern matches both forms. */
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
