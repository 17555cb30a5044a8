/*
 * Defines the screens at `/apps` and `/apps/$slug`, which can both open beside a chat, and the
 * addresses that lead to them.
 */
import { pathOf } from './address.ts'
import { screenKind, singleScreen } from './screen-kind.ts'

export const apps = { ...singleScreen('apps', '/apps', 'apps'), besideChats: true }

export const app = screenKind({
  path: '/apps/$slug',
  read: ({ parameters: { slug } }) => ({ kind: 'app' as const, slug }),
  identityOf: ({ parameters }) => `app:${parameters.slug}`,
  besideChats: true,
})

export const APPS_HREF = apps.path
export const appHref = (slug: string) => pathOf(app.path, { slug })
