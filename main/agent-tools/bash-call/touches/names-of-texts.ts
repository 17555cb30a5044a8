import { existsSync } from 'node:fs'
import path from 'node:path'

const QUOTED = /"([^"\n]*)"|'([^'\n]*)'|`([^`\n]*)`/g
const WORD = /(?:\\.|[^\s"'`\\<>|;&(),=:])+/g
/** Also as Python and JavaScript write them within a text: `{name}`, `%s`. */
const VARIABLE = /\$(?:\{[^}]*\}|\w+|\([^)]*\))|\{[^{},]*\}|%\d*[ds]/g
/** Has something besides the signs of patterns. */
const SAYS_SOMETHING = /[\p{L}\p{N}]/u

/**
 * Returns a check for whether the texts of commands and scripts name a file or folder: by its name, also as a part of a path, or by a pattern such as `*.txt` or
 * `$name.txt`. In which folder it is doesn't matter, since programs change that too.
 */
export function namesOfTexts(texts: readonly string[]): (place: string) => boolean {
  const names = new Set<string>()
  const patterns = new Set<string>()
  for (const text of texts) {
    const quoted = Array.from(text.matchAll(QUOTED), ([, ...each]) => each.find((word) => word !== undefined) ?? '')
    const words = [...quoted, ...(text.match(WORD) ?? []), ...quoted.flatMap((each) => each.match(WORD) ?? [])]
    for (const word of words) {
      for (const name of word
        .replace(VARIABLE, '*')
        .replace(/\\(?=.)/g, '')
        .split('/')) {
        if (!/[*?[{]/.test(name)) names.add(name)
        else if (SAYS_SOMETHING.test(name)) patterns.add(name)
      }
    }
  }
  const isNamed = (place: string): boolean => {
    const name = path.basename(place)
    if (names.has(name) || Array.from(patterns).some((pattern) => path.matchesGlob(name, pattern))) return true
    // What has gone with a folder is named with it.
    const around = path.dirname(place)
    return !existsSync(around) && isNamed(around)
  }
  return isNamed
}
