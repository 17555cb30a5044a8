import type { getDefaultStore } from 'jotai'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { chatFiltersAtom } from '../list/filters.ts'
import { newChatBoxesAtom } from '../new-chat/boxes.ts'

type Store = Pick<ReturnType<typeof getDefaultStore>, 'get' | 'set'>

/** Sets or removes the project for the new chat in a tab. */
export function pickNewChatProject(store: Store, { projectId, tabId }: { projectId?: string; tabId: string }): void {
  store.set(newChatBoxesAtom, (boxes) => {
    const { projectId: _, ...box } = boxes[tabId] ?? { draftId: null }
    return { ...boxes, [tabId]: { ...box, ...(projectId !== undefined && { projectId }) } }
  })
}

/** Puts the new chat that has just been begun in this window into the project that the inbox shows. */
export function fileNewChatAsListed(store: Store): void {
  const { project } = store.get(chatFiltersAtom)
  const { selectedId } = store.get(appTabsAtom)
  if (project !== undefined && selectedId !== null) pickNewChatProject(store, { projectId: project, tabId: selectedId })
}
