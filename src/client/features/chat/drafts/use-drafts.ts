/*
 * Builds the actions on drafts from the store, the tab strip and the window tabs, and memoizes
 * them for components. Deleting is the shared last step, which closing an empty draft, finishing a
 * discard and confirming a permanent deletion can all reach. A discard first only puts the id in a
 * shared set, then waits for whichever comes first: the notice ending, an undo, new words or the
 * window leaving. Whether a draft still exists is read from the store again after each server
 * call, not remembered.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useStore, type createStore } from 'jotai'
import { useMemo } from 'react'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { NO_TRASH } from '../../../../shared/drafts.ts'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { draftsAtom, removeDraftAtom } from '../../../common/base/drafts.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { captureException } from '../../../common/base/capture.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { askToDeleteForGood } from '../../../common/files/delete-for-good/ask-to-delete.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import type { AppTabs } from '../../../common/tabs/app-tabs/app-tabs.ts'
import { useStripActions } from '../../../common/tabs/app-tabs/use-app-tabs.ts'
import { isFor, stagedAsksAtom } from '../../../common/comments/staged-comments.ts'
import { showInbox } from '../show-inbox.ts'
import { chatFiltersAtom, NO_FILTERS } from '../list/filters.ts'
import { composeAtom, groupOfEntry, remove } from '../../../common/tabs/compose-state.ts'
import { leaveTab, popOut } from './pop-out.ts'
import { draftSnapshotsAtom } from '../new-chat/boxes.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import type { WindowTabs } from '../../../common/tabs/window-tabs/window-tabs.ts'
import { discardedAtom } from './discarded.ts'
import { isLeftEmpty, mayDrop } from './holds-something.ts'

/** How much of a draft's words names it in a question. */
const NAME_LENGTH = 60

type Services = { store: ReturnType<typeof createStore>; strip: AppTabs; windowTabs: WindowTabs }
type DraftActions = ReturnType<typeof createDraftActions>

function createDraftActions({ store, strip, windowTabs }: Services) {
  const draftOf = (id: string) => store.get(draftsAtom).find((draft) => draft.id === id)
  const closeWindow = (group: string) => store.set(composeAtom, (entries) => remove(entries, group))
  const isOut = (group: string) => store.get(composeAtom).some((entry) => groupOfEntry(entry) === group)
  const popOutDraft = (draftId: string) => popOut({ kind: 'draft', draftId }, { store, strip })

  /** Deletes a draft with its tabs, and with the asks waiting for it. */
  function deleteDraft(id: string): Promise<void> {
    // Local state goes first and the draft itself last. The returned promise covers only that last
    // step, so if it fails, the window, tabs, box and asks are already gone.
    const group = draftGroupOf(id)
    closeWindow(group)
    windowTabs.dropGroup(group)
    store.set(draftSnapshotsAtom, ({ [id]: _gone, ...others }) => others)
    store.set(stagedAsksAtom, (asks) => {
      const kept = asks.filter((ask) => !isFor(ask, { kind: 'draft', draftId: id }))
      // Returning the same array when no ask belonged to the draft keeps the atom's value
      // identical, so its subscribers aren't woken for nothing.
      return kept.length === asks.length ? asks : kept
    })
    return store.set(removeDraftAtom, id)
  }

  /** Moves a draft to the trash with its words, unless somebody writes in it until then. */
  async function trashDraft(id: string): Promise<void> {
    try {
      await api?.drafts.trash({ draftId: id })
    } catch (cause) {
      // The case is recognized by the text of the message, so `NO_TRASH` has to remain part of it.
      // The person is then asked about permanent deletion instead of seeing an error.
      if (cause instanceof Error && cause.message.includes(NO_TRASH)) return offerToDelete(id)
      toast.error('Couldn’t discard the draft', { cause, description: reasonOf(cause) || undefined })
      return
    }
    // After the server call, local leftovers are removed only if the draft is no longer in the
    // list. A draft that is still listed was kept and must keep its tabs and asks. Without the
    // bridge there is no trash call, so the draft is deleted directly.
    if (!api || !draftOf(id)) await deleteDraft(id).catch(captureException)
  }

  function offerToDelete(id: string): void {
    askToDeleteForGood({
      names: [startOfText(draftOf(id)?.words.trim() ?? '', NAME_LENGTH) || 'your draft'],
      reason: 'There is no trash for this draft, or no room in it.',
      onDelete: async () => {
        await api?.drafts.trash({ draftId: id, forGood: true })
        if (!draftOf(id)) await deleteDraft(id)
      },
    })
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
      // An id without a draft goes through deletion as well, which clears the window and tabs that
      // may exist for it.
      const draft = draftOf(id)
      if (!isDictating && (!draft || mayDrop(store, draft))) return void deleteDraft(id).catch(captureException)
      closeWindow(draftGroupOf(id))
      // This is reached by an empty draft that this computer may not drop. With `isFromElsewhere`
      // set, `mayDrop` is false but `isLeftEmpty` is true, so the window closes without claiming
      // that something was saved.
      if (!isDictating && draft && isLeftEmpty(store, draft)) return
      const view = () => {
        store.set(chatFiltersAtom, { ...NO_FILTERS, place: 'drafts' })
        showInbox({ store, strip })
      }
      toast('Your draft is saved in Drafts', { action: { label: 'View', onClick: view } })
    },
    /** Discards a draft. It goes to the trash once the person can no longer undo it. Writing in it, in another tab, undoes it too. */
    discard: (id: string): void => {
      if (store.get(discardedAtom).has(id)) return
      const group = draftGroupOf(id)
      // Both places are noted before the window closes, because closing removes the entry that
      // `isOut` looks for. `undo` needs them to put the draft back where it was.
      const wasOut = isOut(group)
      const wasUp = leaveTab(draftHref(id), { store, strip })
      closeWindow(group)
      store.set(discardedAtom, (ids) => new Set([...ids, id]))
      // The last words from the tab that was just left may still be on their way to the draft.
      const known = [draftOf(id)?.words, store.get(draftSnapshotsAtom)[id]?.prompt].map((words) => words?.trim())
      const settled = Promise.withResolvers<void>()
      let isSettled = false
      // The first call decides and later ones only get the same promise. If Undo settles with true
      // and the toast then reports its dismissal with false, the draft stays. `stopWatching` and
      // `stopWaiting` are assigned further down, so this must not run before they are.
      const settle = (isKept: boolean) => {
        if (isSettled) return settled.promise
        isSettled = true
        stopWatching()
        const deleted = isKept ? Promise.resolve() : trashDraft(id)
        // The id stays in the set until trashing has finished, so a second discard is ignored
        // meanwhile. `trashDraft` handles a refused trash call itself, so the id is released then
        // too.
        void deleted.then(() => {
          store.set(discardedAtom, (ids) => new Set([...ids].filter((each) => each !== id)))
          stopWaiting?.()
          settled.resolve()
        })
        return settled.promise
      }
      const undo = () => {
        void settle(true)
        if (wasOut) popOutDraft(id)
        if (wasUp) strip.navigate(draftHref(id))
      }
      const stopWaiting = api?.onLeaving(() => settle(false))
      const notice = toast('Your draft was discarded', {
        action: { label: 'Undo', onClick: undo },
        onAutoClose: () => void settle(false),
        onDismiss: () => void settle(false),
      })
      const stopWatching = store.sub(draftsAtom, () => {
        const draft = draftOf(id)
        // Only words that weren't known at the discard count as writing. With "Hi" in the list and
        // "Hi there" in the box, a late save of "Hi there" is ignored, while "Hi there, Sam" keeps
        // the draft.
        if (!draft || known.includes(draft.words.trim())) return
        // Settling as kept has to come before the dismissal, whose callback would otherwise settle
        // with false and trash the draft.
        void settle(true)
        toast.dismiss(notice)
      })
    },
  }
}

export function useDrafts(): DraftActions {
  const store = useStore()
  const strip = useStripActions()
  const windowTabs = useWindowTabActions()
  return useMemo(() => createDraftActions({ store, strip, windowTabs }), [store, strip, windowTabs])
}
