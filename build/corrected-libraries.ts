import type { Plugin } from 'vite'

type Correction = {
  /** Matches the paths of the files with these words. */
  inside: RegExp
  words: RegExp
  by: string | ((words: string, ...groups: string[]) => string)
}

/**
 * Corrects words of libraries as they are built. An update of a library can bring a fault back in other words, so a build that no longer finds
 * some of them fails.
 */
export function correctedLibraries(name: string, corrections: readonly Correction[]): Plugin {
  const missing = new Set(corrections)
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
    buildEnd(error) {
      const { command, isWorker } = this.environment.config
      // A worker has only some of the libraries.
      if (error || command !== 'build' || isWorker || !missing.size) return
      const lines = Array.from(missing, ({ inside, words }) => `- ${words.source}\n  in ${inside.source}`)
      this.error(
        `The build corrects these words of libraries, which aren’t there any more. See in build/ what each correction is for. If the library still needs it, adapt it, else remove it.\n${lines.join('\n')}`,
      )
    },
  }
}
