import type { Extension } from '@tesselwick/desktop/types/extensions.ts'
import { PAGE_EDIT_PARAM } from '../../../../src/shared/browser/page-edit-address.ts'
import type { BrowserTargetId } from '../../../../src/shared/browser/targets.ts'
import { logger } from '../../../base/logger.ts'
import { guests, type GuestRecord } from '../../../guests/registry.ts'
import type { Manifest } from '../manifest.ts'
import { matchesPattern } from '../match-pattern.ts'
import { hasUnsavedInput } from './unsaved-input.ts'

/** An agent that worked in a page this recently may continue there. */
const AGENT_RECENT_MS = 60_000

export type OpenTabsServices = {
  /** Whether a working agent drives the page. */
  isWorkedInNow: (targetId: BrowserTargetId) => boolean | Promise<boolean>
}

type TabFacts = {
  address: string
  lastAgentCommandAt: number
  isCapturing: boolean
  isWorkedInNow: boolean
  isFullScreen: boolean
  isFromForm: boolean
  isAudible: boolean
}

/** Why a page must not be reloaded for an extension whose content scripts match the patterns. Undefined if it may be. */
export function keepsOpenTab(facts: TabFacts, patterns: readonly string[], now: number): string | undefined {
  if (!patterns.some((pattern) => matchesPattern(facts.address, pattern))) return 'the extension does nothing there'
  if (now - facts.lastAgentCommandAt < AGENT_RECENT_MS) return 'an agent used it just now'
  if (facts.isCapturing) return 'it uses the microphone or the camera'
  if (facts.isWorkedInNow) return 'an agent works in it'
  if (facts.isFromForm) return 'that would send a form again'
  if (facts.address.includes(PAGE_EDIT_PARAM)) return 'it is being edited'
  if (facts.isFullScreen) return 'it fills the screen'
  return facts.isAudible ? 'it plays sound' : undefined
}

/** The browser runs content scripts only in pages loaded after the extension. So this reloads the pages that lose nothing by it. */
export async function reloadOpenTabsFor(extension: Pick<Extension, 'id' | 'name'>, manifest: Manifest, services: OpenTabsServices) {
  const patterns = manifest.content_scripts.flatMap(({ matches }) => matches)
  if (!patterns.length) return
  const left: string[] = []
  let reloaded = 0
  for (const record of guests.records()) {
    const { contents, entry } = record
    const reason =
      keepsOpenTab(await factsOf(record, services), patterns, Date.now()) ??
      ((await hasUnsavedInput(record)) ? 'it has unsaved input' : undefined)
    if (reason !== undefined) left.push(`${entry.targetId} (${reason})`)
    else if (guests.get(contents.targetId) === record && !entry.closing) {
      reloaded++
      // The page has gone meanwhile, or its tab shows why it can't load.
      await contents.command('Page.reload').catch(() => {})
    }
  }
  const leaving = left.length ? `, left ${left.join(', ')}` : ''
  logger.info(`extension ${extension.name} id=${extension.id} installed: reloaded ${reloaded} open tabs${leaving}`)
}

async function factsOf({ contents, entry }: GuestRecord, { isWorkedInNow }: OpenTabsServices): Promise<TabFacts> {
  const { address, isAudible, isFromForm, isFullScreen } = contents.state()
  const isWorkedIn = await Promise.resolve(entry.targetId)
    .then(isWorkedInNow)
    .catch(() => true)
  const { lastAgentCommandAt, usesDevices: isCapturing } = entry
  return { address, isAudible, isCapturing, isFromForm, isFullScreen, isWorkedInNow: isWorkedIn, lastAgentCommandAt }
}
