/*
 * Draws a text to HTML in two ways for comparison: whole through one plain pipeline, and block by
 * block from a `MarkdownReading`. Both end in the same serializer and `withoutGaps`, so white
 * space between tags doesn't count. `arriving` produces such a reading from growing prefixes of a
 * text.
 */
import type { Root } from 'hast'
import rehypeKatex from 'rehype-katex'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize from 'rehype-sanitize'
import rehypeStringify from 'rehype-stringify'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { MARKDOWN_SYNTAX } from '@tesselwick/shared/markdown/syntax.ts'
import { blockTree, notesTree } from '../pipeline/block-tree.ts'
import { FORMULA_SYNTAX } from '../pipeline/formula-syntax.ts'
import { plainFormulas } from '../pipeline/plain-formulas.ts'
import { sanitizeSchema } from '../pipeline/sanitize-schema.ts'
import { loadedStages } from '../pipeline/stages.ts'
import { readMarkdown, type MarkdownReading } from './document.ts'

/**
 * Raw HTML must become elements before the sanitizer checks it, and KaTeX runs after, because the
 * sanitizer would strip its markup.
 */
const whole = unified()
  .use(remarkParse)
  .use(MARKDOWN_SYNTAX)
  .use(plainFormulas)
  .use(FORMULA_SYNTAX)
  .use(remarkRehype, { allowDangerousHtml: true, clobberPrefix: '' })
  .use(rehypeRaw)
  .use(rehypeSanitize, sanitizeSchema)
  .use(rehypeKatex, { errorColor: 'currentColor', strict: 'ignore' })
  .use(rehypeStringify)

const withoutGaps = (html: string) =>
  html
    .replace(/>\s+</g, '><')
    .replace(/ data-meta="[^"]*"| data-long=""/g, '')
    .trim()

/** The text, drawn at once by the plain pipeline. Its blocks must have the same result. */
export const drawnWhole = (text: string): string => withoutGaps(String(whole.processSync(text)))

/**
 * Uses the stages loaded at this moment, so await `loadStage` for those that the text needs first.
 */
export function drawn({ blocks, notes }: MarkdownReading): string {
  const trees = blocks.map((block) => blockTree(block, loadedStages()))
  return withoutGaps([...trees, ...(notes ? [notesTree(notes, loadedStages())] : [])].map((tree) => whole.stringify(tree)).join('\n'))
}

/** Random numbers that are the same in every run. */
export function seeded(seed: number): () => number {
  // `>>> 0` keeps the state an unsigned 32-bit number, so results run from 0 to below 1. Seed 0
  // first gives 1013904223 / 2 ** 32, about 0.236.
  let state = seed
  return () => (state = (Math.imul(state, 1664525) + 1013904223) >>> 0) / 2 ** 32
}

type Step = { now: MarkdownReading; before?: MarkdownReading; tree?: Root }

/** A text that arrives in pieces of any length, and is drawn after each. */
export function arriving(text: string, random: () => number, each?: (step: Step) => void): MarkdownReading {
  let before: MarkdownReading | undefined
  for (let end = 0; end < text.length;) {
    // Cubing favours short pieces within 1 to 80 characters: 0.5 gives 1 + 10 = 11. The 1 keeps
    // the loop moving.
    end = Math.min(text.length, end + 1 + Math.floor(random() ** 3 * 80))
    const now = readMarkdown(text.slice(0, end), true, before)
    const last = now.blocks.at(-1)
    // Without `each` the argument isn't evaluated, so no tree is drawn.
    each?.({ now, before, tree: last && blockTree(last, loadedStages(), { isArriving: true }) })
    before = now
  }
  return readMarkdown(text, false, before)
}
