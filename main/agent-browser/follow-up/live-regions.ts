import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'

// Reads a page's live regions, which it marks for screen readers. A refused sign-in or a saved form often shows only there, and a snapshot
// of the controls leaves them out.

const READ_REGIONS = ['alert', 'status'].map((role) => `[role=${role}]`).concat('output', '[aria-live=polite]', '[aria-live=assertive]')
const MAX_REGION_CHARS = 2000
/** For all regions, in characters. */
const SAID_BUDGET = 1500
/** A further region is left out if less room than this remains. */
const SAID_MIN_REGION_CHARS = 60

const ReadingSchema = z.object({
  /** When the document loaded, in milliseconds. Identifies the document within its tab. */
  loadedAt: z.number(),
  texts: z.array(z.string()),
})
export type RegionsReading = z.infer<typeof ReadingSchema>

/** The script that collects a page's live regions, including those in frames and shadow roots that scripts can reach. */
export const liveRegionsScript = (settleMs: number): string => `(async () => {
  if (${settleMs}) await new Promise((settled) => setTimeout(settled, ${settleMs}))
  const regions = ${JSON.stringify(READ_REGIONS.join())}, texts = []
  const read = (root) => {
    for (const region of root.querySelectorAll(regions)) {
      if (region.parentElement?.closest(regions) || !region.checkVisibility()) continue
      const text = (region.innerText ?? '').slice(0, ${MAX_REGION_CHARS}).replace(/\\s+/g, ' ').trim()
      if (text) texts.push(text)
    }
    for (const element of root.querySelectorAll('*')) {
      const inside = element.shadowRoot ?? (element.localName === 'iframe' && element.contentDocument)
      if (inside) read(inside)
    }
  }
  read(document)
  return { loadedAt: performance.timeOrigin, texts }
})()`

export const liveRegionsArgs = (settleMs: number): string[] => ['eval', liveRegionsScript(settleMs)]

export const regionsReading = (value: unknown): RegionsReading | undefined => ReadingSchema.safeParse(value).data

export const sameDocument = (one: RegionsReading, other: RegionsReading): boolean => one.loadedAt === other.loadedAt

/** Separates what a page announced since a step began from what may have been there before. */
export function liveRegionText(
  stdout: string,
  { before, since }: { before?: unknown; since: number },
): { said?: string; showing?: string } {
  const now = regionsReading(jsonOf(stdout))
  if (!now) return {}
  const earlier = regionsReading(before)
  if (now.loadedAt >= since) return named('said', now.texts)
  return earlier && sameDocument(earlier, now) ? named('said', withoutThose(now.texts, earlier.texts)) : named('showing', now.texts)
}

const named = (as: 'said' | 'showing', texts: readonly string[]) =>
  texts.length ? { [as]: withinSaidBudget(texts, SAID_BUDGET).join('\n') } : {}

/** A text that two regions show counts twice. */
function withoutThose(texts: readonly string[], earlier: readonly string[]): string[] {
  const left = [...earlier]
  return texts.filter((text) => {
    const at = left.indexOf(text)
    if (at >= 0) left.splice(at, 1)
    return at < 0
  })
}

/** The texts that fit, with the last one cut, and how many more there are. */
export function withinSaidBudget(texts: readonly string[], budget: number): string[] {
  const kept: string[] = []
  let left = budget
  for (const [index, text] of texts.entries()) {
    if (left < SAID_MIN_REGION_CHARS) return [...kept, `and ${texts.length - index} more`]
    const fitting = clip(text, left)
    kept.push(fitting)
    left -= fitting.length + 1
  }
  return kept
}

/** Cuts a text to a length that includes the mark of the cut. */
export const clip = (text: string, length: number): string => (text.length <= length ? text : `${startOfText(text, length - 1).trimEnd()}…`)
