/*
 * Chooses the picture that stands for an app and returns its address for windows. `iconFor` asks
 * for the app's own icon, then its Mac app's, then the directory's, and goes on when one of the
 * first two fails. Own icons pass through a map of started and finished stores, which all calls on
 * one `createAppIcons` result share.
 */
import { createHash } from 'node:crypto'
import type { AppInfo } from '../../../src/shared/apps/manifest.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openWithHere } from '../../files/open-with/open-with-here.ts'
import { storeIcon } from '../../files/open-with/stored-icons.ts'
import { catalogEntryForApp } from '../directory/lookup.ts'
import { catalogIconFor } from './directory-icons.ts'
import { findAppIcon, type OwnIcon } from './own-icon.ts'

export type AppIconServices = {
  ownIcon: (slug: string) => Promise<OwnIcon | undefined>
  /** Stores a picture where windows can load it, and returns its address. */
  store: (picture: Uint8Array, extension: 'png' | 'svg') => Promise<string | null>
  macAppIcon: (bundleId: string) => Promise<string | null>
  directoryIcon: typeof catalogIconFor
}

/** The icons of apps. Where there is none, windows show the icon of the app's site. */
export function createAppIcons({ directoryIcon, macAppIcon, ownIcon, store }: AppIconServices) {
  const stored = new Map<string, Promise<string | null>>()

  /** Stores each distinct icon only once. */
  function storedOwnIcon({ bytes, fileName }: OwnIcon): Promise<string | null> {
    // The file name belongs in the key because it decides the extension that the bytes are stored
    // with.
    const key = `${fileName}:${createHash('sha256').update(bytes).digest('hex')}`
    const known = stored.get(key)
    if (known) return known
    const storing = store(bytes, fileName === 'icon.svg' ? 'svg' : 'png').catch(() => null)
    // Remembered before it settles, so that two apps asking for the same picture at once share one
    // store.
    stored.set(key, storing)
    // A failed store is forgotten, so the next request tries again instead of getting null for
    // good.
    void storing.then((address) => {
      if (address === null && stored.get(key) === storing) stored.delete(key)
    })
    return storing
  }

  async function iconFor({ manifest, slug }: Pick<AppInfo, 'manifest' | 'slug'>): Promise<{ icon?: string }> {
    const own = await ownIcon(slug).catch(() => undefined)
    const macApp = manifest.type === 'mcp-local' ? manifest.macApp : undefined
    // An own icon that cannot be stored gives null here, which skips the Mac app's icon and leads
    // on to the directory's.
    const icon = own ? await storedOwnIcon(own) : macApp && (await macAppIcon(macApp).catch(() => null))
    if (icon) return { icon }
    const entry = catalogEntryForApp(slug, manifest)
    const mark = entry && (await directoryIcon(entry))
    return mark ? { icon: mark } : {}
  }

  return { iconFor }
}

const programs = () => openWithHere(getWorkspaceConfig().userDataDir)
export const { iconFor } = createAppIcons({
  ownIcon: findAppIcon,
  store: (picture, extension) => storeIcon(picture, extension, programs().iconDirectory),
  macAppIcon: (bundleId) => programs().openWith.getMacAppIconUrl(bundleId),
  directoryIcon: catalogIconFor,
})
