import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { catalogEntryForApp } from '../directory/lookup.ts'
import { catalogIconFor, getDirectoryIconsDir } from '../icons/directory-icons.ts'
import { findAppIcon } from '../icons/own-icon.ts'
import { loadApp } from '../records/read-apps.ts'

/** The picture that stands for an app on a page outside the app's windows, as a data address. */
export async function appMark(slug: string): Promise<string | undefined> {
  const loaded = await loadApp(slug)
  if (!loaded.ok) return undefined
  const own = await findAppIcon(slug).catch(() => undefined)
  if (own) return dataAddress(own.bytes, own.fileName)
  const entry = catalogEntryForApp(slug, loaded.value.manifest)
  const icon = entry && (await catalogIconFor(entry))
  if (!icon) return undefined
  const name = path.posix.basename(icon)
  return readFile(path.join(getDirectoryIconsDir(), name)).then(
    (bytes) => dataAddress(bytes, name),
    () => undefined,
  )
}

const dataAddress = (bytes: Uint8Array, name: string) =>
  `data:${name.endsWith('.svg') ? 'image/svg+xml' : 'image/png'};base64,${Buffer.from(bytes).toString('base64')}`
