import { useAtomValue, useStore } from 'jotai'
import { PenLine } from 'lucide-react'
import type { Draft } from '../../../../shared/drafts.ts'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { draftsAtom } from '../../../common/base/drafts.ts'
import { isFor, stagedAsksAtom } from '../../../common/comments/staged-comments.ts'
import { useStripActions } from '../../../common/tabs/app-tabs/use-app-tabs.ts'
import { focusComposerWhenDrawn } from '../../../kit/keyboard-focus/keyboard-hold.ts'
import { composeGroupsAtom } from '../../../common/tabs/compose-state.ts'
import { nameOfDraft } from '../drafts/draft-title.ts'
import { discardedAtom } from '../drafts/discarded.ts'
import { isLeftEmpty } from '../drafts/holds-something.ts'
import { isForNewChat } from './new-chat-box.ts'

const MOST_SHOWN = 3

/** The newest unsent drafts for new chats. */
const unsentDrafts = (drafts: readonly Draft[], asksOf: (draft: Draft) => number, except?: string): Draft[] =>
  drafts
    .filter(
      (draft) => draft.id !== except && isForNewChat(draft) && (draft.words.trim() !== '' || draft.attached?.length || asksOf(draft) > 0),
    )
    .toSorted((one, other) => other.updatedAt - one.updatedAt)
    .slice(0, MOST_SHOWN)

/** Links to unsent drafts, below the box of a new chat. */
export function UnsentDrafts({ except }: { except?: string }) {
  const asks = useAtomValue(stagedAsksAtom)
  const asksOf = ({ id }: Draft) => asks.filter((ask) => isFor(ask, { kind: 'draft', draftId: id })).length
  const [discarded, out] = [useAtomValue(discardedAtom), useAtomValue(composeGroupsAtom)]
  const store = useStore()
  const offered = useAtomValue(draftsAtom).filter(
    (draft) => !discarded.has(draft.id) && !out.has(draftGroupOf(draft.id)) && !isLeftEmpty(store, draft),
  )
  const drafts = unsentDrafts(offered, asksOf, except)
  const { navigate } = useStripActions()
  if (!drafts.length) return null
  return (
    <section aria-label="Not sent yet" className="mx-auto w-[min(var(--transcript-column)+26px,100%-24px)] pt-5 select-none">
      <h2 className="px-[13px] pb-1 text-xs text-muted-foreground">Not sent yet</h2>
      <ul className="divide-y divide-border">
        {drafts.map((draft) => (
          <li key={draft.id}>
            <button
              className="flex h-9 w-full min-w-0 items-center gap-2.5 px-[13px] text-left text-sm text-soft-foreground hover:bg-accent hover:text-foreground"
              onClick={() => {
                navigate(draftHref(draft.id))
                focusComposerWhenDrawn()
              }}
              type="button"
            >
              <PenLine className="shrink-0 text-muted-foreground" size={16} />
              <span className="truncate">{nameOfDraft(draft, asksOf(draft))}</span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
