import { z } from 'zod'
import { APP_TABS_KEY, CLOSED_SITES_KEY, WINDOW_KEPT_FILE } from '../../../../shared/kept-files.ts'
import { keptAtom, keptInOtherWindows } from '../../base/kept-state.ts'
import { siteGroupsInStrips } from '../model/strip-model.ts'
import { WindowTabSchema, type WindowTab } from '../model/window-tab.ts'

type PutAwaySites = Readonly<Record<string, readonly WindowTab[]>>
const PutAwaySitesSchema = z.record(z.string(), z.array(WindowTabSchema).catch([]))

/** The pages that a site's group had when its strip tab was closed, by group, so that the tab can be reopened with them. */
export const putAwaySitesAtom = keptAtom<PutAwaySites>(
  WINDOW_KEPT_FILE,
  CLOSED_SITES_KEY,
  {},
  (value) => PutAwaySitesSchema.safeParse(value).data ?? {},
)

/** The site groups of other windows' tabs, including closed windows that can be reopened. */
export const siteGroupsInOtherWindows = (): Set<string> => siteGroupsInStrips(keptInOtherWindows(APP_TABS_KEY))
