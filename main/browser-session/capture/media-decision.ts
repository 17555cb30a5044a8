import type { CaptureSetting } from '../../../src/shared/browser/captures.ts'

/** About as long as the browser itself treats a click as recent. */
const JUST_USED_MS = 5000

type MediaFacts = {
  /** The site's setting for each device that it asks for. */
  settings: readonly CaptureSetting[]
  /** The site has already been granted these devices in this tab. */
  grantedBefore: boolean
  /** Whether the page is on screen. */
  shown: boolean
  /** An agent opened the page, or was the last to act in it. */
  isAgents: boolean
  /** How long ago the person last gave the page input. */
  inputAgoMs: number | undefined
}
type MediaDecision = 'blocked' | 'allow' | 'ask' | 'refuse'

/**
 * Decides a request for devices. If the site is blocked from one of two devices, the whole request is refused. The person is only asked
 * about a page that they have just used. What they allowed a site doesn't let an agent listen.
 */
export function mediaDecision({ grantedBefore, inputAgoMs, isAgents, settings, shown }: MediaFacts): MediaDecision {
  if (settings.includes('block')) return 'blocked'
  if (isAgents) return 'refuse'
  if (grantedBefore || settings.every((setting) => setting === 'allow')) return 'allow'
  return shown && inputAgoMs !== undefined && inputAgoMs <= JUST_USED_MS ? 'ask' : 'refuse'
}
