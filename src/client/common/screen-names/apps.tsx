/*
 * Describes the list of apps and a single app's screen, whose title and location both come from
 * `appNamed`, so they can't disagree.
 */
import type { ShownScreen } from '../../../shared/screens/screens.ts'
import { AppLinkIcon } from '../links/app-link-icon.tsx'
import { PlaceIcon } from './place-icon.tsx'
import type { ScreenNames, WindowScreen } from './window-screen.ts'

type AppScreen = Extract<ShownScreen, { kind: 'app' }>

export const apps: WindowScreen<unknown> = {
  place: 'apps',
  icon: () => <PlaceIcon place="apps" />,
  title: () => 'Apps',
  location: () => ({ kind: 'apps' }),
}

export const app: WindowScreen<AppScreen> = {
  place: 'apps',
  icon: ({ slug }) => <AppLinkIcon link={{ kind: 'app', name: slug }} />,
  title: (screen, names) => appNamed(screen, names).name,
  location: (screen, names) => ({ kind: 'app', ...appNamed(screen, names) }),
}

function appNamed({ slug }: AppScreen, { appsBySlug = {} }: ScreenNames): { name: string; icon?: string; site?: string } {
  // `Object.hasOwn` keeps a slug such as "constructor" from finding an inherited property. An
  // unknown slug leaves an empty object, so the name falls back to the slug.
  const { icon, name, site, title } = (Object.hasOwn(appsBySlug, slug) && appsBySlug[slug]) || {}
  return { name: title ?? name ?? slug, ...(icon ? { icon } : {}), ...(site ? { site } : {}) }
}
