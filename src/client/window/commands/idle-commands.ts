import type { ChordId } from '../../../shared/window-chords.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { COLUMN_TOGGLE_ATTRIBUTE } from '../../common/tabs/left-column.tsx'
import type { Store } from '../../common/tabs/app-tabs/walk-tab.ts'
import { canEditPageOnScreen } from '../../features/browser/page-editor/page-edits.ts'
import { findTargetForKeyboard } from '../../kit/find/find-target.ts'
import { printerInSight } from './print-in-sight.ts'
import { canStepInSight, pageInSight } from './window-areas.ts'

/** Commands that do nothing in some tabs. In the app's menu, their rows are dim there. */
const CAN_RUN: Partial<Record<ChordId, (store: Store) => boolean>> = {
  back: () => canStepInSight('back'),
  forward: () => canStepInSight('forward'),
  editPage: () => canEditPageOnScreen(),
  findNext: () => findTargetForKeyboard() !== undefined,
  findPrevious: () => findTargetForKeyboard() !== undefined,
  nextTab: (store) => store.get(appTabsAtom).tabs.length > 1,
  previousTab: (store) => store.get(appTabsAtom).tabs.length > 1,
  printPage: (store) => printerInSight(store) !== undefined,
  reloadPage: () => pageInSight() !== undefined,
  toggleInbox: () => !document.querySelector(`[${COLUMN_TOGGLE_ATTRIBUTE}]:disabled`),
}

export const isIdleCommand = (chord: ChordId | undefined, store: Store): boolean => chord !== undefined && CAN_RUN[chord]?.(store) === false
