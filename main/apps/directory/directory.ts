import { isDeepStrictEqual } from 'node:util'
import { publisher } from '../../base/publisher.ts'
import { bundledMacAppHere } from '../../base/mac/mac-apps.ts'
import { builtInCatalog } from './built-in.ts'
import { AppCatalogDocumentSchema, AppCatalogEntrySchema, type AppCatalogEntry } from './entry.ts'

let served: readonly AppCatalogEntry[] | undefined

/**
 * The services that this computer can connect to. They come from the platform's directory once one has been fetched, and until then from
 * the one that ships with the app.
 */
export const getAppCatalog = (): readonly AppCatalogEntry[] =>
  inForce().filter(({ macApp, onlyOnMac }) => !onlyOnMac || (macApp && bundledMacAppHere(macApp.bundleId)))

const inForce = () => served ?? builtInCatalog.entries

/** Replaces the directory in use with one from the platform, unless the app ships a newer one. */
export function applyServedAppCatalog(document: unknown): 'older' | 'unreadable' | 'used' {
  const read = AppCatalogDocumentSchema.safeParse(document)
  if (!read.success) return 'unreadable'
  if (Date.parse(read.data.revision) < Date.parse(builtInCatalog.revision)) return 'older'
  const entries = read.data.entries.flatMap(readEntry)
  if (!entries.length) return 'unreadable'
  const isNews = !isDeepStrictEqual(entries, inForce())
  served = entries
  if (isNews) publisher.publish('app.catalogChanged', null)
  return 'used'
}

function readEntry(entry: unknown): AppCatalogEntry[] {
  const read = AppCatalogEntrySchema.safeParse(entry)
  if (read.success) return [read.data]
  const slug = typeof entry === 'object' && entry !== null && 'slug' in entry ? entry.slug : undefined
  return builtInCatalog.entries.filter((own) => own.slug === slug).slice(0, 1)
}

/** Goes back to the directory that ships with the app. */
export function forgetServedAppCatalog(): void {
  served = undefined
}
