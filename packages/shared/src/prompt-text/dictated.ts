/** These marks enclose dictated words in a prompt's text, so that a draft can tell them from typed ones. */
export const DICTATED_PATTERN = /<dictated>([^<\n]*)<\/dictated>/g

// Includes "[", because links and mentions are parsed first and dictated words must never be taken for one.
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '[': '&#91;' }
const UNESCAPES = new Map(Object.entries(ESCAPES).map(([character, escape]) => [escape, character]))

export function dictatedToken(words: string): string {
  return `<dictated>${words.replace(/[&<[]/g, (character) => ESCAPES[character])}</dictated>`
}

const unescaped = (run: string) => run.replace(/&(?:amp|lt|#91);/g, (escape) => UNESCAPES.get(escape)!)

/** Splits a line into typed and dictated words. */
export function splitDictatedText(line: string): { dictated: boolean; text: string }[] {
  const runs: { dictated: boolean; text: string }[] = []
  let done = 0
  for (const match of line.matchAll(DICTATED_PATTERN)) {
    if (match.index > done) runs.push({ dictated: false, text: line.slice(done, match.index) })
    runs.push({ dictated: true, text: unescaped(match[1]) })
    done = match.index + match[0].length
  }
  if (done < line.length) runs.push({ dictated: false, text: line.slice(done) })
  return runs
}

/** Removes the marks around dictated words, for models and titles. */
export function stripDictatedMarks(text: string): string {
  return text.replace(DICTATED_PATTERN, (_, run: string) => unescaped(run))
}
