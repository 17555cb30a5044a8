import { useRouter } from '@tanstack/react-router'
import { useStore } from 'jotai'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { useTabId } from '../../../kit/hooks/active-tab.ts'
import { newDraft } from '../../../common/tabs/openers/begin-draft.ts'
import { bindBox, newChatBoxesAtom } from './boxes.ts'

/**
 * Returns a function that creates a draft for the new chat in the caller's tab, so that tabs can be opened beside it before anything is
 * written. It returns their group.
 */
export function useDraftOfTab(): () => string {
  const { history } = useRouter()
  const store = useStore()
  const tabId = useTabId() ?? ''
  return () => {
    const box = store.get(newChatBoxesAtom)[tabId]
    const draftId = box?.draftId ?? newDraft({ projectId: box?.projectId })
    bindBox(store, tabId, draftId)
    history.replace(draftHref(draftId))
    return draftGroupOf(draftId)
  }
}
