/*
 * Gives staged asks a draft as their destination and puts the keyboard in its composer. The draft
 * on screen is used if there is one; otherwise a new one is created, receives the asks and is then
 * opened.
 */
import type { createStore } from 'jotai'
import { ulid } from 'ulid'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { draftOfGroup } from '../../../../shared/tab-groups.ts'
import { applyDraftOpsAtom } from '../../../atoms/drafts.ts'
import { toast } from '../../ui/toast/index.ts'
import { groupOnScreenAtom } from '../use-window-tabs/group-on-screen.ts'
import { focusComposerAtEnd } from './focus-composer.ts'
import { stagedAsksAtom } from './staged-asks.ts'

type Neighbours = { openScreen: (href: string) => void; store: Pick<ReturnType<typeof createStore>, 'get' | 'set'> }

/** Has asks go with the draft that is up, or with one that is made for them. */
export function moveAsksToDraft(askIds: readonly string[], { openScreen, store }: Neighbours): void {
  const group = store.get(groupOnScreenAtom)
  const up = group === undefined ? undefined : draftOfGroup(group)
  // One id serves the creation, the asks' destination and the link, so all three meet in the same
  // draft.
  const draftId = up ?? ulid()
  if (up === undefined) {
    const now = Date.now()
    // Not awaited: the asks move and the screen opens meanwhile, and a failed save only shows a
    // toast.
    store
      .set(applyDraftOpsAtom, [{ type: 'create', draft: { id: draftId, words: '', createdAt: now, updatedAt: now, holdsMore: true } }])
      .catch((cause: unknown) => toast.error('Couldn’t save this draft', { cause }))
  }
  // Replaces any earlier destination; ids that are no longer staged match nothing.
  store.set(stagedAsksAtom, (asks) =>
    asks.map((ask) => (askIds.includes(ask.id) ? { ...ask, destination: { kind: 'draft', draftId } } : ask)),
  )
  if (up === undefined) openScreen(draftHref(draftId))
  focusComposerAtEnd()
}
