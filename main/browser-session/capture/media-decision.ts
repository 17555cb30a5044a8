import type { CaptureSetting } from '../../../src/shared/browser/captures.ts'

/** The browser itself counts a click as fresh for about as long. */
const JUST_USED_MS = 5000

type MediaFacts = {
  /** What the site may, for each device that it asks for. */
  settings: readonly CaptureSetting[]
  /** The site was let have these devices in this tab already. */
  grantedBefore: boolean
  /** The page is on screen. */
  shown: boolean
  /** How long ago the person last did something in the page. */
  inputAgoMs: number | undefined
}
type MediaDecision = 'blocked' | 'allow' | 'ask' | 'refuse'

/** One device that the site never gets refuses the request for two. The person is asked only over a page that they just used. */
export function mediaDecision({ grantedBefore, inputAgoMs, settings, shown }: MediaFacts): MediaDecision {
  if (settings.includes('block')) return 'blocked'
  if (grantedBefore || settings.every((setting) => setting === 'allow')) return 'allow'
  return shown && inputAgoMs !== undefined && inputAgoMs <= JUST_USED_MS ? 'ask' : 'refuse'
}
