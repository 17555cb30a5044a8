import { APP_TABS_KEY } from '../../../../src/shared/kept-files.ts'
import type { AppTab } from '../../../../src/shared/kept-tabs.ts'
import { EditedPagesSchema, type EditedPages } from '../../../../src/shared/tab-carry.ts'
import type { createKeptState } from '../../kept-state/kept-state.ts'
import type { OpenAppWindow } from '../open-app-windows.ts'
import type { WindowPages } from '../window-pages.ts'

/** How long a window may take to answer. */
const TELL_WAIT_MS = 1000

type KeepEditsServices = {
  pages: Pick<WindowPages, 'ask'>
  keptState: Pick<ReturnType<typeof createKeptState>, 'keptTabsOf' | 'setWindowKeptState'>
}

/**
 * Stores which pages in a window's tabs are being edited. Call it before another window redraws these tabs, so that editing continues
 * there.
 */
export async function keepEdits({ id, window }: OpenAppWindow, { keptState, pages }: KeepEditsServices): Promise<void> {
  const edited = EditedPagesSchema.safeParse(await pages.ask(window, { type: 'tellEdits' }, TELL_WAIT_MS)).data ?? {}
  if (!Object.values(edited).some(({ length }) => length)) return
  const model = keptState.keptTabsOf(id)
  keptState.setWindowKeptState(id, APP_TABS_KEY, { ...model, tabs: model.tabs.map((tab) => withEdits(tab, edited)) })
}

/** Adds the edited pages to a tab that will be redrawn. */
export function withEdits(tab: AppTab, edited: EditedPages): AppTab {
  return edited[tab.id]?.length ? { ...tab, editedPages: edited[tab.id] } : tab
}
