import type { createStore } from 'jotai'
import type { Draft, DraftContext } from '../../../../shared/drafts.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { pathOf } from '../../../common/attachments/attached-item.ts'
import { isFor, stagedAsksAtom } from '../../../common/comments/staged-comments.ts'
import { linesOfTab } from '../draft-context/context-item.ts'
import { lineKeyOf, pathKeyOf } from '../draft-context/context-lines.ts'
import { draftSnapshotsAtom } from '../new-chat/boxes.ts'
import { tabsIn } from '../../../common/tabs/model/group-model.ts'
import { isHomeTab } from '../../../common/tabs/model/window-tab.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { putInByCommentAtom } from './put-in-by-comment.ts'

type Store = Pick<ReturnType<typeof createStore>, 'get'>

const tabsOf = (store: Store, id: string) => tabsIn(store.get(windowTabsAtom), draftGroupOf(id)).filter((tab) => !isHomeTab(tab))
const hasAsks = (store: Store, id: string) => store.get(stagedAsksAtom).some((ask) => isFor(ask, { kind: 'draft', draftId: id }))

/** Whether a draft includes anything besides text and attachments: asks, tabs or context. */
export const holdsMore = (store: Store, { context, id }: Draft): boolean =>
  (context?.some((line) => !('path' in line)) ?? false) || hasAsks(store, id) || tabsOf(store, id).length > 0

/** Whether a draft can be deleted because it is empty. Only the windows of the computer that began it know all that belongs to it. */
export const mayDrop = (store: Store, draft: Draft): boolean => !draft.isFromElsewhere && isLeftEmpty(store, draft)

/** Whether a draft contains nothing that the person added. Also checks its box, whose content may not have been saved yet. */
export function isLeftEmpty(store: Store, draft: Draft): boolean {
  const { attached = [], context = [], id, inFolder = [], sendingTo } = draft
  const box = store.get(draftSnapshotsAtom)[id]
  const words = (box?.prompt ?? draft.words).trim()
  const { [id]: putIn } = store.get(putInByCommentAtom)
  const isPutIn = (key: string | undefined) => key !== undefined && (putIn?.keys.includes(key) ?? false)
  const arePutIn = (lines: readonly DraftContext[]) => lines.every((line) => isPutIn(lineKeyOf(line)))
  return (
    sendingTo === undefined &&
    (words === '' || words === putIn?.words) &&
    arePutIn([...attached, ...context, ...inFolder]) &&
    (box?.items ?? []).map(pathOf).every((path) => path !== undefined && isPutIn(pathKeyOf(path))) &&
    !hasAsks(store, id) &&
    // A tab that only shows what the draft is about doesn't count.
    tabsOf(store, id).every((tab) => linesOfTab(tab).length > 0 && arePutIn(linesOfTab(tab)))
  )
}
