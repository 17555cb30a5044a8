/*
 * Gathers what can be done with a draft across the tab strip, the small windows, the draft's own
 * tabs and the stored state. Putting away keeps a draft that has content and deletes an empty one.
 * Discarding hides it at once but delays the deletion until the toast ends or the app is leaving,
 * so that Undo can still restore it where it stood.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useStore, type createStore } from 'jotai'
import { useMemo } from 'react'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { draftsAtom, removeDraftAtom } from '../../../atoms/drafts.ts'
import { api } from '../../../lib/bridge-api.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { toast } from '../../ui/toast/index.ts'
import type { AppTabs } from '../app-tabs/app-tabs.ts'
import { useStripActions } from '../app-tabs/use-app-tabs.ts'
import { isFor, stagedAsksAtom } from '../asks/staged-asks.ts'
import { showInbox } from '../chat-columns/show-inbox.ts'
import { chatFiltersAtom, NO_FILTERS } from '../chat-list/filters.ts'
import { composeAtom, groupOfEntry, remove } from '../compose-windows/compose-state.ts'
import { leaveTab, popOut } from '../compose-windows/pop-out.ts'
import { draftSnapshotsAtom } from '../new-chat/boxes.ts'
import { useWindowTabActions } from '../use-window-tabs/use-window-tabs.ts'
import type { WindowTabs } from '../use-window-tabs/window-tabs.ts'
import { discardedAtom } from './discarded.ts'
import { isLeftEmpty } from './holds-something.ts'

type Services = { store: ReturnType<typeof createStore>; strip: AppTabs; windowTabs: WindowTabs }
type DraftActions = ReturnType<typeof createDraftActions>

function createDraftActions({ store, strip, windowTabs }: Services) {
  const draftOf = (id: string) => store.get(draftsAtom).find((draft) => draft.id === id)
  const closeWindow = (group: string) => store.set(composeAtom, (entries) => remove(entries, group))
  const isOut = (group: string) => store.get(composeAtom).some((entry) => groupOfEntry(entry) === group)
  const popOutDraft = (draftId: string) => popOut({ kind: 'draft', draftId }, { store, strip })

  /** Deletes a draft with its tabs, and with the asks waiting for it. */
  function deleteDraft(id: string): Promise<void> {
    const group = draftGroupOf(id)
    closeWindow(group)
    windowTabs.dropGroup(group)
    // The box's snapshot goes too, since it is held by draft id apart from the draft.
    store.set(draftSnapshotsAtom, ({ [id]: _gone, ...others }) => others)
    // When no ask was for this draft, the same array is returned, so the atom keeps its value.
    store.set(stagedAsksAtom, (asks) => {
      const kept = asks.filter((ask) => !isFor(ask, { kind: 'draft', draftId: id }))
      return kept.length === asks.length ? asks : kept
    })
    return store.set(removeDraftAtom, id)
  }

  return {
    deleteDraft,
    popOutDraft,
    popOutChat: (chatId: ChatId) => popOut({ kind: 'chat', chatId }, { store, strip }),
    /** Moves a conversation from its small window back into the window itself. */
    bringBack: (group: string, href: string): void => {
      closeWindow(group)
      strip.showOrNavigate(href)
    },
    /** Closes a draft's small window. If it has any content, even text still being dictated, the draft is kept. */
    putAway: (id: string, { isDictating = false } = {}): void => {
      const draft = draftOf(id)
      // Dictation counts as content before any word has arrived: an empty draft is kept while it
      // is true. A draft that is no longer found still goes through deletion, which clears its
      // window, tabs and asks.
      if (!isDictating && (!draft || isLeftEmpty(store, draft))) return void deleteDraft(id).catch(captureException)
      closeWindow(draftGroupOf(id))
      const view = () => {
        store.set(chatFiltersAtom, { ...NO_FILTERS, place: 'drafts' })
        showInbox({ store, strip })
      }
      toast('Your draft is saved in Drafts', { action: { label: 'View', onClick: view } })
    },
    /** Discards a draft. It is deleted once the person can no longer undo it. */
    discard: (id: string): void => {
      // A second discard while the first is pending does nothing, so one draft has one toast and
      // one wait.
      if (store.get(discardedAtom).has(id)) return
      const group = draftGroupOf(id)
      // Read before closeWindow removes the entry, because Undo needs to know whether a small
      // window was open.
      const wasOut = isOut(group)
      const wasUp = leaveTab(draftHref(id), { store, strip })
      closeWindow(group)
      store.set(discardedAtom, (ids) => new Set([...ids, id]))
      const settled = Promise.withResolvers<void>()
      let isSettled = false
      // Undo, the toast's end and leaving can each call this, and closing the toast may follow
      // Undo. The first call decides; later ones get the same promise.
      const settle = (isKept: boolean) => {
        if (isSettled) return settled.promise
        isSettled = true
        // A failed deletion is reported and then counts as done, so the steps below still run and
        // whoever waits is released.
        const deleted = isKept ? Promise.resolve() : deleteDraft(id).catch(captureException)
        // Being a promise callback, this runs after stopWaiting has been assigned, even if settle
        // were called during its registration.
        void deleted.then(() => {
          store.set(discardedAtom, (ids) => new Set([...ids].filter((each) => each !== id)))
          stopWaiting?.()
          settled.resolve()
        })
        // Undo restores each place the draft was taken from: its small window, its tab, or
        // neither.
        if (isKept && wasOut) popOutDraft(id)
        if (isKept && wasUp) strip.navigate(draftHref(id))
        return settled.promise
      }
      // The returned promise resolves after the deletion has finished, which lets the leaving side
      // wait for it. Without the bridge there is nothing to stop later.
      const stopWaiting = api?.onLeaving(() => settle(false))
      toast('Your draft was discarded', {
        action: { label: 'Undo', onClick: () => void settle(true) },
        onAutoClose: () => void settle(false),
        onDismiss: () => void settle(false),
      })
    },
  }
}

export function useDrafts(): DraftActions {
  const store = useStore()
  const strip = useStripActions()
  const windowTabs = useWindowTabActions()
  // The actions keep their identity while the three services do, so they can stand in dependency
  // lists.
  return useMemo(() => createDraftActions({ store, strip, windowTabs }), [store, strip, windowTabs])
}
