import { atom } from 'jotai'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { draftGroupOf, siteGroupOf } from '../../../../shared/tab-groups.ts'
import { appTabsAtom } from '../app-tabs/app-tabs-atom.ts'

/** The group whose tabs stand beside what an address of the strip shows: a chat's, a draft's, a site's pages. */
export function groupOfHref(href: string): string | undefined {
  const screen = matchScreen(href)
  switch (screen.kind) {
    case 'chat':
      return screen.chat
    case 'inbox':
      return screen.draft === undefined ? undefined : draftGroupOf(screen.draft)
    case 'site':
      return siteGroupOf(screen.id)
    default:
      return undefined
  }
}

export const groupOnScreenAtom = atom((get) => {
  const { selectedId, tabs } = get(appTabsAtom)
  const up = tabs.find(({ id }) => id === selectedId)
  return up && groupOfHref(up.pathname)
})
