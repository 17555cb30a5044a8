import { useSetAtom } from 'jotai'
import { useEffect } from 'react'
import { APP_TABS_KEY, WINDOW_KEPT_FILE } from '../../../../shared/kept-files.ts'
import { INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { api } from '../../../lib/bridge-api.ts'
import { keptAtom } from '../../../lib/kept-state.ts'
import { freshTabsModel, readTabsModel } from '../tab-model/strip-model.ts'

/** A strip kept under a key of the window's own file; a window that never had one begins at `pathname`. */
const tabsAtomOf = (key: string, pathname: string) => keptAtom(WINDOW_KEPT_FILE, key, freshTabsModel(pathname), readTabsModel)

/** The tabs of this window's strip. The main process writes it too, when it carries tabs from window to window. */
export const appTabsAtom = tabsAtomOf(APP_TABS_KEY, INBOX_HREF)

/** A window that never had a strip keeps the one it begins with: the main process joins windows by what they keep. */
export function useFirstStripKept(): void {
  const setModel = useSetAtom(appTabsAtom)
  useEffect(() => {
    if (api && api.keptState.initial[WINDOW_KEPT_FILE]?.[APP_TABS_KEY] === undefined) setModel((model) => model)
  }, [setModel])
}
