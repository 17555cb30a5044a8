import type { createStore } from 'jotai'
import type { Draft } from '../../../../shared/drafts.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { isFor, stagedAsksAtom } from '../asks/staged-asks.ts'
import { draftSnapshotsAtom } from '../new-chat/boxes.ts'
import { tabsIn } from '../tab-model/group-model.ts'
import { isHomeTab } from '../tab-model/window-tab.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'

type Store = Pick<ReturnType<typeof createStore>, 'get'>

/** Whether a draft holds anything that would be missed: words, what is attached or was pasted, or what it names. */
const holdsSomething = ({ attached, context, inFolder, sendingTo, words }: Draft): boolean =>
  sendingTo !== undefined || words.trim() !== '' || [attached, context, inFolder].some((held) => held?.length)

/** Whether something besides its words and attachments goes with a draft: marked places, tabs, and what it names. */
export function holdsMore(store: Store, { context, id }: Draft): boolean {
  return (
    (context?.some((line) => !('path' in line)) ?? false) ||
    store.get(stagedAsksAtom).some((ask) => isFor(ask, { kind: 'draft', draftId: id })) ||
    tabsIn(store.get(windowTabsAtom), draftGroupOf(id)).some((tab) => !isHomeTab(tab))
  )
}

/** Whether nothing was left in a draft. What its box holds now may not be written yet. */
export function isLeftEmpty(store: Store, draft: Draft): boolean {
  const box = store.get(draftSnapshotsAtom)[draft.id]
  return !holdsSomething({ ...draft, words: box?.prompt ?? draft.words }) && !box?.items.length && !holdsMore(store, draft)
}
