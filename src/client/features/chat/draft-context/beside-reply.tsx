import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useAtomValue, useSetAtom } from 'jotai'
import { useState } from 'react'
import type { DraftPath } from '../../../../shared/drafts.ts'
import { draftsAtom } from '../../../common/base/drafts.ts'
import { useIsFloating } from '../../../common/tabs/floating.ts'
import { givenPagesAtom } from '../../../common/tabs/given-pages.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { includedItemsOf, itemOfTab, linesOfItem } from './context-item.ts'
import { ContextChips } from './context-chips.tsx'
import { lineKeyOf } from './context-lines.ts'
import { chatSuggestionOf, contextItemOf } from './draft-context.ts'
import { finderOfAtom, useTabInView } from './in-view.ts'
import { isLeftOut, leftOutAtom, setLeftOutAtom, shownTabAtom } from './left-out.ts'
import { NOTHING_TAKEN, takeAlongAtom, takenAlongAtom } from './taken-along.ts'

type BesideReplyProps = {
  chatId: ChatId
  attached: readonly DraftPath[]
  onAttach: (items: readonly DraftPath[]) => void
}

/**
 * Shown above a reply box: the tab beside the chat, which is sent with the reply unless the person removes it. In a small window, also
 * offers what is behind that window.
 */
export function BesideReply({ attached, chatId, onAttach }: BesideReplyProps) {
  const finderOf = useAtomValue(finderOfAtom)
  const tab = useAtomValue(shownTabAtom)(chatId)
  const leftOut = useAtomValue(leftOutAtom)[chatId]
  const setLeftOut = useSetAtom(setLeftOutAtom)
  const sent = useSentAlong(chatId)
  const taken = useAtomValue(takenAlongAtom)[chatId] ?? NOTHING_TAKEN
  const takeAlong = useSetAtom(takeAlongAtom)
  const { tabs } = useAtomValue(windowTabsAtom)
  const inView = useTabInView()
  const isFloating = useIsFloating()

  const beside = tab && itemOfTab(tab, { finderOf, group: chatId, held: new Set(attached.map(lineKeyOf)) })
  const shown = new Set(beside && linesOfItem(beside).map(lineKeyOf))
  const given = useAtomValue(givenPagesAtom)[chatId]
  // The agent only reads a page that the person asked about. Adding it to a reply lets the agent act in it, so it is offered until then.
  const mayBeGiven = inView?.kind === 'page' && !includedItemsOf(inView) && !given?.includes(inView.id)
  const held = new Set([
    ...attached.map(lineKeyOf),
    ...shown,
    ...taken.lines.map(lineKeyOf),
    ...(mayBeGiven ? [] : [...sent, ...taken.sent]),
  ])
  const isOut = beside !== undefined && isLeftOut(leftOut, beside.tab)
  const behind = isFloating ? chatSuggestionOf({ chat: chatId, finderOf, held, inView }) : undefined
  const leave = (isNowOut: boolean) => beside && setLeftOut({ group: chatId, isOut: isNowOut, tab: beside.tab })
  const offered = isOut
    ? { item: beside, onTake: () => leave(false) }
    : behind && {
        item: behind,
        onTake: () => (behind.items ? onAttach(behind.items) : takeAlong(chatId, (lines) => [...lines, ...linesOfItem(behind)])),
      }
  const besides = taken.lines.flatMap((line) => (shown.has(lineKeyOf(line)) ? [] : (contextItemOf(line, tabs) ?? [])))
  const items = [...(beside && !isOut ? [beside] : []), ...besides]
  if (!items.length && !offered) return null
  return (
    <ContextChips
      items={items}
      offered={offered}
      onLeaveOut={(item) =>
        item === beside ? leave(true) : takeAlong(chatId, (lines) => lines.filter((line) => lineKeyOf(line) !== item.key))
      }
    />
  )
}

/** What was sent with the chat's replies while the caller was mounted. It isn't offered again. */
function useSentAlong(chatId: ChatId): readonly string[] {
  const drafts = useAtomValue(draftsAtom)
  const [sent, setSent] = useState<readonly string[]>([])
  const leaving = drafts.flatMap((draft) => (draft.sendingTo === chatId ? (draft.attached ?? []).map(lineKeyOf) : []))
  const added = leaving.filter((key) => !sent.includes(key))
  if (added.length) setSent([...sent, ...added])
  return sent
}
