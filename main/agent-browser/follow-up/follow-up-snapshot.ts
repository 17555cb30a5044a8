/*
 * Turns the output of a snapshot taken after a change into a short text for the model, of kind
 * unchanged, delta or full. The first line decides the route: a fixed phrase ends early, an
 * opening brace leads to validation as a delta, and everything else, including JSON that fails
 * validation, is treated as a full snapshot with its selects folded. Both routes cut at whole
 * lines to stay within a character budget and report how many lines were left out.
 */
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import type { PageAfter } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { z } from 'zod'
import { foldSnapshotText } from './snapshot-tree.ts'

// In characters.
const GONE_CHAR_BUDGET = 400
const DELTA_CHAR_BUDGET = 4000
const FULL_SNAPSHOT_CHAR_BUDGET = 12_000

/** The program's own line for a page without changes. */
const UNCHANGED = /^unchanged \(revision \d+\)$/
const NO_CONTROLS = '(no interactive elements)'

/**
 * Only the fields used below are checked, and zod drops the others, such as revisions. A node
 * without a name gets an empty one, so a summary line can still be written for it.
 */
const DeltaSchema = z.object({
  changes: z.array(
    z.object({
      op: z.enum(['add', 'remove', 'replace']),
      ref: z.string(),
      node: z.object({ name: z.string().default(''), role: z.string() }).optional(),
      field: z.string().optional(),
      value: z.unknown().optional(),
    }),
  ),
  treeChange: z.object({ lines: z.array(z.string()) }),
})
type Delta = z.infer<typeof DeltaSchema>

/** Turns the output of `snapshot -i --delta` after a change into what the model reads. Undefined if the page has no controls. */
export function parseFollowUpSnapshot(output: string, after: string): PageAfter | undefined {
  // Without this, a final newline would count as one more line, and the line for a page without
  // controls would no longer stand alone.
  const text = output.trimEnd()
  const [first, ...others] = text.split('\n')
  if (!first || (first === NO_CONTROLS && !others.length)) return undefined
  if (UNCHANGED.test(first)) return { after, kind: 'unchanged', text: '' }
  const delta = first.trimStart().startsWith('{') ? parseDelta(text) : undefined
  return delta ? { after, kind: 'delta', ...changesOf(delta) } : { after, kind: 'full', ...leading(foldSnapshotText(text).split('\n')) }
}

function parseDelta(text: string): Delta | undefined {
  return DeltaSchema.safeParse(jsonOf(text)).data
}

/** New elements appear twice, as changes and as lines of the tree. The tree's lines show where they are. */
function changesOf({ changes, treeChange }: Delta): Pick<PageAfter, 'omittedLines' | 'summarized' | 'text'> {
  // Removed elements are named by ref, so the model knows which refs it can no longer use. This
  // line has its own budget and doesn't count towards the one for the tree.
  const gone = goneLine(changes.flatMap(({ op, ref }) => (op === 'remove' ? ref : [])))
  const lines = treeChange.lines.join('\n')
  if (lines.length <= DELTA_CHAR_BUDGET) return { text: [...gone, ...treeChange.lines].join('\n') }
  // The summary gives up the elements' places in the tree for one line per change. Removals yield
  // no line here because `gone` already names them.
  const { text, ...cut } = leading(changes.flatMap(summaryLine), DELTA_CHAR_BUDGET)
  // The filter avoids a blank line if no summary line exists or fits.
  return { summarized: true, ...cut, text: [...gone, text].filter(Boolean).join('\n') }
}

function goneLine(refs: readonly string[]): string[] {
  if (!refs.length) return []
  const named = withinBudget(refs, GONE_CHAR_BUDGET, ', ')
  const others = refs.length - named.length
  return [`No longer on the page: ${named.join(', ')}${others ? `, and ${others} more` : ''}`]
}

function summaryLine({ field = 'name', node, op, ref, value }: Delta['changes'][number]): string[] {
  if (op === 'add' && node) return [`- ${node.role} ${JSON.stringify(node.name)} [ref=${ref.slice(1)}]`]
  if (op === 'replace') return [`- ${ref} ${field} is now ${typeof value === 'string' && value ? JSON.stringify(value) : 'empty'}`]
  return []
}

/**
 * `omittedLines` is left out rather than set to 0 when everything fits.
 */
function leading(lines: readonly string[], budget = FULL_SNAPSHOT_CHAR_BUDGET): Pick<PageAfter, 'omittedLines' | 'text'> {
  const kept = withinBudget(lines, budget)
  const omittedLines = lines.length - kept.length
  return { ...(omittedLines > 0 && { omittedLines }), text: kept.join('\n') }
}

/** The first texts that fit into a number of characters once joined. */
function withinBudget(texts: readonly string[], budget: number, separator = '\n'): string[] {
  // Starts one separator below zero because the first text has none before it: two refs of 3
  // characters joined by ", " count as 3, then 8.
  let length = -separator.length
  // Stops at the first text that overflows, even if a later one would fit, so the result is an
  // unbroken start. If the very first is too long, nothing is kept.
  const end = texts.findIndex((text) => (length += separator.length + text.length) > budget)
  return texts.slice(0, end < 0 ? undefined : end)
}
