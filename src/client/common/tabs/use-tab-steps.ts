/*
 * Merges the nested histories around a group tab into one back and one forward control. The same
 * lookup decides whether a step is possible and which history takes it, so `go` does nothing where
 * the matching flag is false.
 */
import type { TabSteps } from '../../kit/ui/nav-controls.tsx'
import type { WindowTab } from './model/window-tab.ts'
import { stepOf, stepStackOf, type GuestHistory, type OuterHistory } from './tab-steps.ts'
import { useWindowTabActions } from './window-tabs/use-window-tabs.ts'

/** Back and forward for a group tab. The row's buttons, the mouse's buttons and the keys all follow this rule. */
export function useTabSteps(tab: WindowTab | undefined, { guest, outer }: { guest?: GuestHistory; outer?: OuterHistory } = {}): TabSteps {
  const { stepTab, stepVisitOf } = useWindowTabActions()
  const stack = stepStackOf(tab, { ...(guest && { guest }), ...(outer && { outer }) })
  return {
    canGoBack: stepOf(stack, 'back') !== undefined,
    canGoForward: stepOf(stack, 'forward') !== undefined,
    go(direction) {
      const by = direction === 'back' ? -1 : 1
      // The innermost history that can move wins: if the guest can't go back and the screen is at
      // index 1, back moves the screen to 0.
      switch (stepOf(stack, direction)) {
        case 'guest':
          return guest?.go(direction)
        case 'screen':
          return tab && void stepTab(tab.id, by)
        case 'visits':
          return tab && stepVisitOf(tab.id, by)
        case 'outer':
          return outer?.go(direction)
        case undefined:
      }
    },
  }
}
