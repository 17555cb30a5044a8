import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'

// What a page announces stands in regions that it marks for screen readers. A refused sign-in or a saved form often shows only there,
// and a snapshot of the controls leaves it out.

const READ_REGIONS = ['alert', 'status'].map((role) => `[role=${role}]`).concat('output', '[aria-live=polite]', '[aria-live=assertive]')
const MAX_REGION_CHARS = 2000
/** For all regions, in characters. */
const SAID_BUDGET = 1500
/** The least room that is worth a further region. */
const SAID_MIN_REGION_CHARS = 60

const ReadingSchema = z.object({
  /** When the document loaded, in milliseconds; no other one of the tab has the same. */
  loadedAt: z.number(),
  /** One text for each region. */
  texts: z.array(z.string()),
})
export type RegionsReading = z.infer<typeof ReadingSchema>

/** What a page is asked for its regions, in the frames and shadow roots that its scripts reach too. */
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

/** Parts what a page announced since a step began from what may have stood there before. */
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

/** The texts that fit, the last one cut, and how many more there are. */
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

/** At most so many characters of a text, the mark of the cut among them. */
export const clip = (text: string, length: number): string => (text.length <= length ? text : `${startOfText(text, length - 1).trimEnd()}…`)
