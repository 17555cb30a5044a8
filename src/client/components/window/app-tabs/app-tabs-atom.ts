import { APP_TABS_KEY, WINDOW_KEPT_FILE } from '../../../../shared/kept-files.ts'
import { INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { keptAtom } from '../../../lib/kept-state.ts'
import { freshTabsModel, readTabsModel } from '../tab-model/strip-model.ts'

/** A strip kept under a key of the window's own file; a window that never had one begins at `pathname`. */
export const tabsAtomOf = (key: string, pathname: string) => keptAtom(WINDOW_KEPT_FILE, key, freshTabsModel(pathname), readTabsModel)

/** The tabs of this window's strip. The main process writes it too, when it carries tabs from window to window. */
export const appTabsAtom = tabsAtomOf(APP_TABS_KEY, INBOX_HREF)
