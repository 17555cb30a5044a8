import type { Logger } from '@tesselwick/shared/logger.ts'
import { changePreferences, readPreferences, type Proxy } from './preferences.ts'

/**
 * The browser forgets an extension's proxy when it ends, and would load pages directly until the extension sets it again. So the one that was
 * in force becomes the profile's own, which holds from the first request on. Returns the id of its extension. Call this before the browser
 * starts: it reads these settings only then.
 */
export async function keepExtensionProxy(profile: string, logger: Pick<Logger, 'warn'>): Promise<string | undefined> {
  let owner: string | undefined
  await changePreferences(
    profile,
    async (held) => {
      const extensions = held.extensions?.settings ?? (await readPreferences(profile, 'Secure Preferences')).extensions?.settings ?? {}
      const [id, latest] =
        Object.entries(extensions)
          .filter(([, one]) => one.preferences?.proxy && !one.disable_reasons?.length)
          .toSorted(([, one], [, other]) => Number(one.last_update_time) - Number(other.last_update_time))
          .at(-1) ?? []
      owner = id
      return { ...held, proxy: latest?.preferences?.proxy && withoutOwnPages(latest.preferences.proxy) }
    },
    logger,
  )
  return owner
}

/** The app's own pages come from this computer. With a proxy for such pages, too, no window might open. */
const withoutOwnPages = (proxy: Proxy): Proxy =>
  proxy.bypass_list === undefined ? proxy : { ...proxy, bypass_list: proxy.bypass_list.replaceAll(/<-loopback>[;,]?/g, '') }

/**
 * Runs in the app's own extension. Drops the profile's own proxy, at once or as soon as no extension sets one: until then, the browser
 * refuses to change it. It is sent as text, so it may use nothing from outside itself.
 */
export function dropOwnProxy(): void {
  type Pref = { key: string; value: { mode: string }; controlledBy?: string }
  const { settingsPrivate: settings } = (
    globalThis as unknown as {
      chrome: {
        settingsPrivate: {
          getPref(key: string): Promise<Pref>
          setPref(key: string, value: object): Promise<boolean>
          onPrefsChanged: { addListener(hear: (changed: Pref[]) => void): void }
        }
      }
    }
  ).chrome
  const look = ({ controlledBy, key, value }: Pref) => {
    if (key === 'proxy' && !controlledBy && value.mode !== 'system') void settings.setPref('proxy', { mode: 'system' })
  }
  settings.onPrefsChanged.addListener((changed) => changed.forEach(look))
  void settings.getPref('proxy').then(look)
}
