import type { Plugin } from 'vite'

type Correction = {
  /** Matches the paths of the files with these words. */
  inside: RegExp
  words: RegExp
  by: string | ((words: string, ...groups: string[]) => string)
}

/** The corrections of which no build of this process has found the words. */
const missing = new Set<Correction>()

/** Corrects words of libraries as they are built. */
export function correctedLibraries(name: string, corrections: readonly Correction[]): Plugin {
  for (const correction of corrections) missing.add(correction)
  return {
    name,
    transform: {
      filter: { id: corrections.map(({ inside }) => inside) },
      handler(code, id) {
        const corrected = corrections.reduce((now, correction) => {
          const { by, inside, words } = correction
          if (!inside.test(id) || now.search(words) < 0) return now
          missing.delete(correction)
          return now.replace(words, by as string)
        }, code)
        return corrected === code ? null : { code: corrected, map: null }
      },
    },
  }
}

/**
 * For a build of the whole window, which has all libraries. An update of a library can bring a fault back in other words, so a build that no
 * longer finds some of them fails.
 */
export const allCorrected: Plugin = {
  name: 'all-corrected',
  apply: 'build',
  buildEnd(error) {
    if (error || !missing.size) return
    const lines = Array.from(missing, ({ inside, words }) => `- ${words.source}\n  in ${inside.source}`)
    this.error(
      `The build corrects these words of libraries, which aren’t there any more. See in build/ what each correction is for. If the library still needs it, adapt it, else remove it.\n${lines.join('\n')}`,
    )
  },
}
