import { atom } from 'jotai'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { draftGroupOf, siteGroupOf } from '../../../../shared/tab-groups.ts'
import { appTabsAtom } from '../app-tabs/app-tabs-atom.ts'

/** The group whose tabs belong beside what a strip address shows: a chat's, a draft's or a site's. */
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
