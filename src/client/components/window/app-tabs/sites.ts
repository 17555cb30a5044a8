import { atom } from 'jotai'
import { APP_TABS_KEY } from '../../../../shared/kept-files.ts'
import { keptInOtherWindows } from '../../../lib/kept-state.ts'
import { siteGroupsInStrips } from '../tab-model/strip-model.ts'
import type { WindowTab } from '../tab-model/window-tab.ts'

/** The pages that a site's group had when its strip tab was closed, by group, so that the tab can be reopened with them. */
export const putAwaySitesAtom = atom<Readonly<Record<string, readonly WindowTab[]>>>({})

/** The site groups of other windows' tabs, including closed windows that can be reopened. */
export const siteGroupsInOtherWindows = (): Set<string> => siteGroupsInStrips(keptInOtherWindows(APP_TABS_KEY))
