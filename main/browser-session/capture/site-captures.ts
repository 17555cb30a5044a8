import { z } from 'zod'
import { CAPTURE_KINDS, type CaptureKind } from '../../../src/shared/browser/captures.ts'
import { movedAddress, movedPath } from '../../base/files/moves/moved-path.ts'
import type { Move } from '../../base/files/moves.ts'
import { logger } from '../../base/logger.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'

/** An unreadable setting counts as "block", because that may be what it was. */
const KeptSettingSchema = z.enum(['allow', 'block']).optional().catch('block')
const SiteSchema = z
  .object({
    audio: KeptSettingSchema,
    video: KeptSettingSchema,
    audioDevice: z.string().optional().catch(undefined),
    videoDevice: z.string().optional().catch(undefined),
  })
  .catch({ audio: 'block', video: 'block' })
export type SiteCapture = z.infer<typeof SiteSchema>

/** By origin. Sites to ask about have no setting. */
const SiteCaptureStoreSchema = z.object({ sites: z.record(z.string(), SiteSchema).default({}) })
export type SiteCaptureStore = SettingsStore<z.infer<typeof SiteCaptureStoreSchema>>

/** The person's microphone and camera settings for each site. */
export const openSiteCaptures = (folder: string): SiteCaptureStore =>
  createSettingsStore({
    folder,
    name: 'site-capture',
    schema: SiteCaptureStoreSchema,
    title: 'site capture settings',
    decrypt(text) {
      try {
        JSON.parse(text)
        return text
      } catch {
        logger.error('Failed to parse site capture settings')
        return JSON.stringify({ sites: neversIn(text) })
      }
    },
  })

/** Keeps the settings of a page on this computer when the person moves its file. */
export function moveSiteCaptures(store: SiteCaptureStore, { by, ...move }: Move): void {
  if (by !== 'person') return
  const before = store.get('sites')
  const after = Object.entries(before).map(
    ([origin, setting]) => [movedAddress(origin, (place) => movedPath(place, move)), setting] as const,
  )
  if (after.some(([origin]) => !Object.hasOwn(before, origin))) store.set('sites', Object.fromEntries(after))
}

/** Recovers the blocked devices from a file that was cut off. */
function neversIn(text: string): Record<string, SiteCapture> {
  const sites: Record<string, SiteCapture> = {}
  for (const [, origin, entry] of text.matchAll(/"([a-z]+:\/\/[^"\\]+)"\s*:\s*\{([^}]*)/gi)) {
    const isNever = (kind: CaptureKind) => new RegExp(`"${kind}"\\s*:\\s*"block"`).test(entry)
    const kinds = CAPTURE_KINDS.filter(isNever)
    if (kinds.length) sites[origin] = Object.fromEntries(kinds.map((kind) => [kind, 'block']))
  }
  return sites
}
