import { atom } from 'jotai'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { windowScreenAt } from '../../../common/screen-names/window-screens.tsx'
import { chatFiltersAtom } from '../list/filters.ts'

/** The project that the inbox shows, as long as the inbox belongs to what is on screen. Files, the browser and apps are in no project. */
export const projectInWindowAtom = atom((get) => {
  const { selectedId, tabs } = get(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  return tab && windowScreenAt(tab.pathname).of.place === 'chat' ? get(chatFiltersAtom).project : undefined
})
