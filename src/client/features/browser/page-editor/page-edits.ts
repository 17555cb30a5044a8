import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { useAtomValue, useSetAtom } from 'jotai'
import { useCallback, useEffect, useEffectEvent } from 'react'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import { pageEditTabsAtom } from './edited-pages.ts'

/** A busy window may receive a click this much later than the page receives the next input. */
const HEARD_WITHIN_MS = 500
type TurnedOn = {
  /** Input in the page after this time is meant for its editor. */
  since: number
  /** The person is using the keyboard, not the mouse. */
  isByKeyboard: boolean
}
const turnedOn = new Map<string, TurnedOn>()
export const howEditBegan = (tabId: string): TurnedOn => turnedOn.get(tabId) ?? { since: Date.now(), isByKeyboard: false }

/**
 * Resolves when the last edit of each page has ended. The next load of that page must wait for it. The result is the period in which the
 * page already showed changes to its file.
 */
export const editEnds = new Map<BrowserTargetId, Promise<{ since: number; until: number }>>()

/** Whether a tab's page is being edited, and a function to turn that on and off. */
export function usePageEdit(tabId: string): { isEditing: boolean; setEditing: (isEditing: boolean, isByKeyboard?: boolean) => void } {
  const setTabs = useSetAtom(pageEditTabsAtom)
  const setEditing = useCallback(
    (isEditing: boolean, isByKeyboard = false) => {
      turnedOn.set(tabId, { since: Date.now() - HEARD_WITHIN_MS, isByKeyboard })
      setTabs(({ [tabId]: _own, ...others }) => (isEditing ? { ...others, [tabId]: true as const } : others))
    },
    [setTabs, tabId],
  )
  return { isEditing: useAtomValue(pageEditTabsAtom)[tabId] === true, setEditing }
}

/** Whether a page is an HTML file that can be edited in place. */
export function isEditablePage({ url }: Pick<PageTab, 'url'>): boolean {
  const path = url === undefined ? undefined : hostPathOfFileUrl(url)
  return path !== undefined && /\.html?$/i.test(path)
}

let toggleOnScreen: (() => void) | undefined

/** Starts or stops editing the page on screen. */
export const togglePageOnScreen = (): void => toggleOnScreen?.()

export const canEditPageOnScreen = (): boolean => toggleOnScreen !== undefined

/** Makes the window's shortcut call `toggle` while it is given. */
export function usePageEditToggleOnScreen(toggle: (() => void) | null): void {
  const latest = useEffectEvent(() => toggle?.())
  const isUp = toggle !== null
  useEffect(() => {
    if (!isUp) return undefined
    const run = () => latest()
    toggleOnScreen = run
    return () => {
      if (toggleOnScreen === run) toggleOnScreen = undefined
    }
  }, [isUp])
}
