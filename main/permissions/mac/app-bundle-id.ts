import path from 'node:path'
import { foldCase } from '@tesselwick/shared/folder-names.ts'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { thisMac, type Mac } from './this-mac.ts'

const BUNDLE_ID = /^[\w-]+(?:\.[\w-]+){2,}$/
const LOOKUP_TIMEOUT_MS = 3000

const lookups = new Map<string, Promise<string | undefined>>()

/**
 * The bundle identifier of an installed Mac app; undefined if there is none with this name, and on other systems. Each name is looked up
 * only once.
 */
export async function appBundleId(given: string, mac: Mac = thisMac()): Promise<string | undefined> {
  const name = given.trim()
  if (BUNDLE_ID.test(name)) return name
  if (mac.platform !== 'darwin' || !name) return undefined
  const key = foldCase(name)
  const known = lookups.get(key)
  if (known) return known
  const lookup = lookUp(name, mac)
  lookups.set(key, lookup)
  return lookup
}

async function lookUp(name: string, { home, run }: Mac): Promise<string | undefined> {
  const query = `kMDItemContentType == "com.apple.application-bundle" && kMDItemFSName == "${escaped(name)}.app"c`
  const { stdout } = await run('/usr/bin/mdfind', [query], { timeoutMs: LOOKUP_TIMEOUT_MS })
  const bundle = stdout.split('\n').find((line) => isAppNamed(name, line, home))
  if (!bundle) return undefined
  const plist = path.posix.join(bundle, 'Contents/Info.plist')
  const { code, stdout: id } = await run('/usr/libexec/PlistBuddy', ['-c', 'Print :CFBundleIdentifier', plist], {
    timeoutMs: LOOKUP_TIMEOUT_MS,
  })
  return (code === 0 && id.trim()) || undefined
}

/** Removes wildcards, so that Spotlight can't match another app. */
const escaped = (name: string) => name.replaceAll('"', '').replace(/[*?\\]/g, '\\$&')

/**
 * Whether a bundle is the app with this name. A permission is tied to the app's identifier, which any folder can claim. So only apps in the
 * usual places count, and not what an agent has put into its own folders.
 */
function isAppNamed(name: string, bundle: string, home: string) {
  const isInstalled = ['/Applications', '/System/Applications', '/System/Library/CoreServices', path.posix.join(home, 'Applications')].some(
    (folder) => isBelow(folder, bundle, 'darwin'),
  )
  const wanted = `${name.replaceAll('"', '')}.app`
  return isInstalled && foldCase(path.posix.basename(bundle)) === foldCase(wanted)
}
