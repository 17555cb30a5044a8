import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { useAtomValue, useSetAtom } from 'jotai'
import { useCallback, useEffect, useEffectEvent } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import type { PageTab } from '../../tab-model/window-tab.ts'
import { pageEditTabsAtom } from './edited-pages.ts'

/** A busy window hears of a press so much later than the page hears of the next one. */
const HEARD_WITHIN_MS = 500
type TurnedOn = {
  /** What the person has done in the page since then is for its editor. */
  since: number
  /** They have no hand at the mouse. */
  isByKeyboard: boolean
}
const turnedOn = new Map<string, TurnedOn>()
export const howEditBegan = (tabId: string): TurnedOn => turnedOn.get(tabId) ?? { since: Date.now(), isByKeyboard: false }

/**
 * The end of the last editing of each page, for which whatever loads it next waits. By then, the page shows what became of its file in the
 * time that is told.
 */
export const editEnds = new Map<BrowserTargetId, Promise<{ since: number; until: number }>>()

/** Whether a tab's page is being edited, and the switch for it. */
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

/** Whether a page is a file that can be edited as a page. */
export function isEditablePage({ url }: Pick<PageTab, 'url'>): boolean {
  const path = url === undefined ? undefined : hostPathOfFileUrl(url)
  return path !== undefined && /\.html?$/i.test(path)
}

let toggleOnScreen: (() => void) | undefined

/** Edits the page that is on screen, or ends that. */
export const togglePageOnScreen = (): void => toggleOnScreen?.()

/** Has the window's chord run the caller's toggle while there is one. */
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
