import { getAppCatalog } from '../../directory/directory.ts'
import type { AppCatalogEntry } from '../../directory/entry.ts'
import { catalogEntryAt } from '../../directory/lookup.ts'
import { APP_COMMAND } from '../words.ts'

type NewApp = { slug: string; endpoint?: string | undefined; service?: string | undefined; web?: string | undefined }

const withoutSlash = (address: string) => address.replace(/\/+$/, '')

/**
 * The directory's entry for the service that a new app is for. Throws a message for the agent if only the agent can tell which service that
 * is.
 */
export function newAppEntry({ endpoint, service, slug, web }: NewApp): AppCatalogEntry | undefined {
  const entries = getAppCatalog()
  const named = (wanted: string) => entries.find((entry) => entry.slug === wanted)
  if (service !== undefined) {
    const entry = named(service)
    if (entry) return entry
    throw new Error(`--service takes a directory slug, and "${service}" is not one. \`${APP_COMMAND} catalog <words>\` finds it.`)
  }
  const own = named(slug)
  if (own) return own
  if (endpoint !== undefined) {
    const serves = ({ interfaces }: AppCatalogEntry) =>
      interfaces.some((way) => way.endpoint !== undefined && withoutSlash(way.endpoint) === withoutSlash(endpoint))
    // For a second account of a service, the slug ends in a number.
    const first = /^(.+)-\d+$/.exec(slug)?.[1]
    const sibling = first === undefined ? undefined : named(first)
    if (sibling && serves(sibling)) return sibling
    const [entry, ...others] = entries.filter(serves)
    if (others.length) {
      const slugs = [entry, ...others].map((one) => one.slug).join(', ')
      throw new Error(
        `${endpoint} serves several of the directory's services (${slugs}), and the slug "${slug}" names none of them. Pass --service with the one this app is for.`,
      )
    }
    if (entry) return entry
  }
  return web === undefined ? undefined : catalogEntryAt(web)
}
