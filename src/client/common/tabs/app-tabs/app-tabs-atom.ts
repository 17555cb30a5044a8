import { useSetAtom } from 'jotai'
import { useEffect } from 'react'
import { APP_TABS_KEY, WINDOW_KEPT_FILE } from '../../../../shared/kept-files.ts'
import { INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { api } from '../../base/bridge-api.ts'
import { keptAtom } from '../../base/kept-state.ts'
import { freshTabsModel, readTabsModel } from '../model/strip-model.ts'

/** A strip that is saved under a key of the window's own file. A window without a saved strip starts at `pathname`. */
const tabsAtomOf = (key: string, pathname: string) => keptAtom(WINDOW_KEPT_FILE, key, freshTabsModel(pathname), readTabsModel)

/** The tabs of this window's strip. The main process also writes it when it moves tabs between windows. */
export const appTabsAtom = tabsAtomOf(APP_TABS_KEY, INBOX_HREF)

/** Saves the initial strip of a new window, because the main process merges windows by what they have saved. */
export function useFirstStripKept(): void {
  const setModel = useSetAtom(appTabsAtom)
  useEffect(() => {
    if (api && api.keptState.initial[WINDOW_KEPT_FILE]?.[APP_TABS_KEY] === undefined) setModel((model) => model)
  }, [setModel])
}
