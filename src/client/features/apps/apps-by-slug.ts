import { atom, useAtomValue } from 'jotai'
import type { CatalogMark } from '../../../shared/apps/categories.ts'
import type { ListedApp } from '../../../shared/apps/listed-app.ts'

/** What any screen needs to name an app. */
type AppBySlug = {
  name: string
  home?: string
  icon?: string
  site?: string
  /**
   * Only for apps of the workspace. `local` says whether the app's server runs on this computer, and `title` tells it from other apps of
   * the same service.
   */
  local?: boolean
  title?: string
}
type AppsBySlug = Readonly<Record<string, AppBySlug>>

/** Every app that a screen can name: the services in the directory, overridden by the workspace's own apps. */
export const appsBySlugAtom = atom<AppsBySlug>({})
export const useAppsBySlug = (): AppsBySlug => useAtomValue(appsBySlugAtom)

export type NamedApp = AppBySlug & { slug: string }

/** The same apps as a list for searching. The workspace's own apps come first; only they have a title. */
const namedAppsAtom = atom((get): readonly NamedApp[] => {
  const apps = Object.entries(get(appsBySlugAtom)).map(([slug, app]) => ({ ...app, slug }))
  return [...apps.filter(({ title }) => title !== undefined), ...apps.filter(({ title }) => title === undefined)]
})
export const useNamedApps = (): readonly NamedApp[] => useAtomValue(namedAppsAtom)

export function appsBySlug(directory: readonly CatalogMark[] = [], apps: readonly ListedApp[] = []): AppsBySlug {
  return Object.fromEntries([
    ...directory.map(({ domain, home, icon, name, slug }) => [slug, { name, home, icon, site: `https://${domain}` }] as const),
    ...apps.map((app) => {
      const { home, icon, name, site, slug, type } = app
      return [slug, { name, home, icon, site, local: type === 'mcp-local', title: titleAmong(app, apps) }] as const
    }),
  ])
}

/** Whether the workspace has another account of the same service. */
export const isOneOfSeveral = ({ service, slug }: ListedApp, apps: readonly ListedApp[]): boolean =>
  service !== undefined && apps.some((other) => other.slug !== slug && other.service === service)

/** Adds the account's name if there are several of the same service. */
const titleAmong = (app: ListedApp, apps: readonly ListedApp[]): string =>
  app.account && isOneOfSeveral(app, apps) ? `${app.name} · ${app.account}` : app.name
