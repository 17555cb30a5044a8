/*
 * Turns a manifest into the name, description and icon to show. Paths taken from the manifest pass
 * through insideFolder before anything is read. A file that can't be read doesn't fail the
 * description: placeholders stay as written, or the icon is null.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { z } from 'zod'
import { insideFolder } from '../inside-folder.ts'
import { parseManifest, type Manifest } from '../manifest.ts'
import type { ExtensionVersion } from './version.ts'

const ICON_MAX_PIXELS = 128
/**
 * One entry without a message text fails the whole parse, and readMessages then returns no
 * messages at all.
 */
const MessagesSchema = z.record(z.string(), z.object({ message: z.string() }))

/** What the person sees of a version, read only from its files. The icon is a data address. */
export async function describeVersion({ manifest, path: folder }: Pick<ExtensionVersion, 'manifest' | 'path'>) {
  const messages = await readMessages(folder, manifest.default_locale)
  // Keys are lowercased here and in readMessages, so __MSG_APPNAME__ finds appName. A replacer
  // function also keeps any $ in a message literal.
  const inWords = (text: string) =>
    text.replaceAll(/__MSG_(\w+?)__/g, (placeholder, key: string) => messages.get(key.toLowerCase()) ?? placeholder)
  return { name: inWords(manifest.name), description: inWords(manifest.description), icon: await readIcon(folder, manifest.icons) }
}

async function readMessages(folder: string, locale: string | undefined): Promise<Map<string, string>> {
  const file = locale === undefined ? undefined : insideFolder(folder, path.join('_locales', locale, 'messages.json'))
  if (!file) return new Map()
  try {
    const messages = MessagesSchema.parse(parseManifest(await readFile(file, 'utf8')))
    return new Map(Object.entries(messages).map(([key, { message }]) => [key.toLowerCase(), message]))
  } catch {
    // The placeholders are then shown as written.
    return new Map()
  }
}

async function readIcon(folder: string, icons: Manifest['icons']): Promise<string | null> {
  // Picks the largest icon up to the limit: of 16, 48, 128 and 256 it takes 128. With only 256
  // there is no name, and the result is null.
  const [, name] =
    Object.entries(icons)
      .filter(([size]) => Number(size) <= ICON_MAX_PIXELS)
      .toSorted(([one], [other]) => Number(one) - Number(other))
      .at(-1) ?? []
  // A leading slash refers to the extension's own folder.
  const file = name === undefined ? undefined : insideFolder(folder, name.replace(/^\/+/, ''))
  const bytes = file && (await readFile(file).catch(() => undefined))
  if (!bytes) return null
  return `data:${file.endsWith('.svg') ? 'image/svg+xml' : 'image/png'};base64,${bytes.toString('base64')}`
}
