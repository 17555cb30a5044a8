/*
 * Prepares search results for the model within a fixed amount of text. Lines that several results
 * share are removed first, and what remains is measured against the budget and shortened if it is
 * too long. The resulting texts keep the order and number of the sources, so a caller can match
 * them by index, put them back into the sources and format those. The count of removed lines is
 * returned too, for the note that explains the gap.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ExcerptSourceSchema, WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import type { z } from 'zod'

export type ExcerptSource = z.infer<typeof ExcerptSourceSchema>

/** The most text that the model reads from all results of one search together. */
export const SEARCH_TEXT_BUDGET = 24_000
/** A line that this many results share is boilerplate. */
const SHARED_BY = 3

type BudgetedText = {
  /** One text for each result, in order. */
  texts: string[]
  clipped: boolean
  /** How many lines of shared boilerplate were left out. */
  droppedLines: number
  /**
   * Measured after boilerplate is dropped, and includes the text of results that are shown as a
   * pointer.
   */
  originalCharacters: number
  retainedCharacters: number
}

/** Returns the texts of a search as the model reads them. Repeated boilerplate is dropped, and a long result can't crowd out later ones. */
export function budgetSearchText(results: WebSearchResults): BudgetedText {
  // A summary is handled as a single source, so it is too few to have shared lines.
  const sources = results.kind === 'excerpts' ? results.sources : [{ text: results.text }]
  const { droppedLines, texts: whole } = dropSharedBoilerplate(sources)
  const originalCharacters = whole.reduce((sum, { length }) => sum + length, 0)
  const pointers = sources.map((source) => ('sameAs' in source && source.sameAs ? pointerTo(source.sameAs) : undefined))
  if (originalCharacters <= SEARCH_TEXT_BUDGET) {
    const texts = whole.map((text, index) => pointers[index] ?? text)
    return { clipped: false, droppedLines, originalCharacters, retainedCharacters: originalCharacters, texts }
  }
  const allowances = allocateFairShare(
    whole.map(({ length }) => length),
    SEARCH_TEXT_BUDGET,
  )
  let [clipped, retainedCharacters] = [false, 0]
  const texts = whole.map((text, index) => {
    const pointer = pointers[index]
    if (pointer !== undefined) return pointer
    const kept = startOfText(text, allowances[index])
    retainedCharacters += kept.length
    // An untouched text gets no note. For a shortened one, the note comes on top of the allowance
    // and isn't counted as retained.
    if (kept.length === text.length) return text
    clipped = true
    return `${kept}\n\n[Shortened: ${kept.length} of ${text.length} characters shown.]`
  })
  return { clipped, droppedLines, originalCharacters, retainedCharacters, texts }
}

const pointerTo = ({ position, query }: NonNullable<ExcerptSource['sameAs']>) =>
  `[The same excerpt as result ${position} of the earlier search for "${query}".]`

function dropSharedBoilerplate(sources: readonly Pick<ExcerptSource, 'sameAs' | 'text'>[]): { droppedLines: number; texts: string[] } {
  const texts = sources.map(({ text }) => text)
  // Results that are shown as a pointer don't count towards sharing, since the model doesn't read
  // their text here.
  const shown = sources.filter(({ sameAs }) => !sameAs)
  if (shown.length < SHARED_BY) return { droppedLines: 0, texts }
  const sharing = new Map<string, number>()
  for (const { text } of shown) {
    // The set counts a line once per result, so a line that one page repeats isn't taken for
    // shared boilerplate.
    for (const line of new Set(text.split('\n').map((each) => each.trim()))) sharing.set(line, (sharing.get(line) ?? 0) + 1)
  }
  // Spans all results, so the first one that carries a shared line keeps it and later ones lose
  // it.
  const seen = new Set<string>()
  let droppedLines = 0
  const isKept = (written: string) => {
    const line = written.trim()
    // Blank lines stay, however many results have them, so paragraphs remain apart.
    if (!line || (sharing.get(line) ?? 0) < SHARED_BY) return true
    if (seen.has(line)) {
      droppedLines++
      return false
    }
    seen.add(line)
    return true
  }
  // `texts` must come before `droppedLines` here: the filter does the counting, and the properties
  // are evaluated in order. The other way round, the count would be 0.
  return { texts: sources.map(({ sameAs, text }) => (sameAs ? text : text.split('\n').filter(isKept).join('\n'))), droppedLines }
}

/** Divides the budget among texts of these lengths. What short texts don't need goes to the others in equal parts. */
export function allocateFairShare(lengths: readonly number[], budget: number): number[] {
  const shares = lengths.map(() => 0)
  let left = budget
  // Shortest first, so that what a short text leaves over is known before the longer ones get
  // their part. Lengths 10, 0, 100, 100 with a budget of 111 give 0, then 10, which leaves 101 for
  // two: 50 and 51. The shares return in the original order, as 10, 0, 50, 51.
  const byLength = lengths.map((length, index) => ({ index, length })).toSorted((one, other) => one.length - other.length)
  for (const [done, { index, length }] of byLength.entries()) {
    shares[index] = Math.min(length, Math.floor(left / (byLength.length - done)))
    left -= shares[index]
  }
  return shares
}

export const formatExcerpts = (sources: readonly ExcerptSource[]): string =>
  sources
    .map(({ author, favicon, image, publishedDate, text, title }, index) => {
      const facts = [
        publishedDate && `Published or updated: ${publishedDate}`,
        author && `Author: ${author}`,
        image && `Lead image: ${image}`,
        favicon && `Site icon: ${favicon}`,
      ]
      // Empty parts are filtered out, so a result without facts has no gap below its heading.
      return [`### ${index + 1}. ${title || 'Untitled result'}`, facts.filter(Boolean).join('\n'), text.trim()].filter(Boolean).join('\n\n')
    })
    .join('\n\n')

/**
 * The wording "three or more" repeats `SHARED_BY` by hand, so the two must change together.
 */
export function boilerplateNote(count: number): string {
  const [lines, are, them] = count === 1 ? ['line that appeared', 'is', 'it'] : ['lines that appeared', 'are', 'them']
  return `${count} ${lines} in three or more of these results -- site navigation, buttons, and other repeated page furniture -- ${are} shown under the first result carrying ${them} and omitted from the rest. Nothing unique to a page was removed; fetch a source's URL with web_fetch to see one whole.`
}
