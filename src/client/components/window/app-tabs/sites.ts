import { atom } from 'jotai'
import { APP_TABS_KEY } from '../../../../shared/kept-files.ts'
import { keptInOtherWindows } from '../../../lib/kept-state.ts'
import { siteGroupsInStrips } from '../tab-model/strip-model.ts'
import type { WindowTab } from '../tab-model/window-tab.ts'

/** The pages that a site's group held when its tab in the strip closed, by group: the tab can come back with them. */
export const putAwaySitesAtom = atom<Readonly<Record<string, readonly WindowTab[]>>>({})

/** The site groups on which tabs of other windows stand, also of closed windows that can come back. */
export const siteGroupsInOtherWindows = (): Set<string> => siteGroupsInStrips(keptInOtherWindows(APP_TABS_KEY))
