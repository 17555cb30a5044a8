/** Words that dictation wrote stand between these marks in a prompt's text, so that a draft keeps them apart. */
export const DICTATED_PATTERN = /<dictated>([^<\n]*)<\/dictated>/g

// "[" too: what was said must never read as a link or a mention, which are looked for first.
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '[': '&#91;' }
const UNESCAPES = new Map(Object.entries(ESCAPES).map(([character, escape]) => [escape, character]))

export function dictatedToken(words: string): string {
  return `<dictated>${words.replace(/[&<[]/g, (character) => ESCAPES[character])}</dictated>`
}

const unescaped = (run: string) => run.replace(/&(?:amp|lt|#91);/g, (escape) => UNESCAPES.get(escape)!)

/** A line as runs of typed and of dictated words. */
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

/** A prompt as a model or a title reads it, without the marks around dictated words. */
export function stripDictatedMarks(text: string): string {
  return text.replace(DICTATED_PATTERN, (_, run: string) => unescaped(run))
}
