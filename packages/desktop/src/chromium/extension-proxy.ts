import { readFile, rename, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Logger } from '@tesselwick/shared/logger.ts'

/** A proxy as the browser's settings hold it. */
type Proxy = { mode?: string; bypass_list?: string }
type Settings = {
  proxy?: Proxy
  extensions?: { settings?: Record<string, { disable_reasons?: unknown[]; last_update_time?: string; preferences?: { proxy?: Proxy } }> }
}

/**
 * The browser forgets an extension's proxy when it ends, and would load pages directly until the extension sets it again. So the one that was
 * in force becomes the profile's own, which holds from the first request on. Returns the id of its extension. Call this before the browser
 * starts: it reads these settings only then.
 */
export async function keepExtensionProxy(profile: string, logger: Pick<Logger, 'error'>): Promise<string | undefined> {
  const folder = path.join(profile, 'Default')
  const file = path.join(folder, 'Preferences')
  const read = async (name: string) => JSON.parse(await readFile(name, 'utf8').catch(ofNewProfile)) as Settings
  try {
    const held = await read(file)
    // Where the browser signs some of its settings, these are in a file of their own.
    const extensions = held.extensions?.settings ?? (await read(path.join(folder, 'Secure Preferences'))).extensions?.settings ?? {}
    const [id, latest] =
      Object.entries(extensions)
        .filter(([, one]) => one.preferences?.proxy && !one.disable_reasons?.length)
        .toSorted(([, one], [, other]) => Number(one.last_update_time) - Number(other.last_update_time))
        .at(-1) ?? []
    const proxy = latest?.preferences?.proxy && withoutOwnPages(latest.preferences.proxy)
    if (!isDeepStrictEqual(held.proxy, proxy)) {
      await writeFile(`${file}.new`, JSON.stringify({ ...held, proxy }), { mode: 0o600 })
      await rename(`${file}.new`, file)
    }
    return id
  } catch (error) {
    logger.error('The proxy of an extension could not be kept', error)
    return undefined
  }
}

/** The app's own pages come from this computer. With a proxy for such pages, too, no window might open. */
const withoutOwnPages = (proxy: Proxy): Proxy =>
  proxy.bypass_list === undefined ? proxy : { ...proxy, bypass_list: proxy.bypass_list.replaceAll(/<-loopback>[;,]?/g, '') }

function ofNewProfile(error: NodeJS.ErrnoException): string {
  if (error.code === 'ENOENT') return '{}'
  throw error
}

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
