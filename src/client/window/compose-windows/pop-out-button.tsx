import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useStore } from 'jotai'
import { PictureInPicture2 } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { chatHref, draftHref } from '../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../shared/tab-groups.ts'
import { focusHomeIn, registerKeyboardHome } from '../../kit/keyboard-focus/screen-home.ts'
import { useTabId } from '../../kit/hooks/active-tab.ts'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { useDrafts } from '../../features/chat/drafts/use-drafts.ts'
import { newChatBoxesAtom, savesOfBoxes } from '../../features/chat/new-chat/boxes.ts'
import { anotherNewChatAtom } from '../../common/tabs/another-new-chat.ts'
import { newDraft } from '../../common/tabs/openers/begin-draft.ts'

/**
 * The button that moves a conversation to a small window and back. It appears when the pointer is over the conversation's header, or when
 * Tab reaches it.
 */
const PopOutButton = ({ isOut, onToggle }: { isOut: boolean; onToggle: () => void }) => (
  <ToolbarTooltip label={isOut ? 'Bring back' : 'Pop out'}>
    <Button
      aria-pressed={isOut}
      className={isOut ? 'text-brand-ink' : 'opacity-0 transition-opacity focus-visible:opacity-100 in-[header:hover]:opacity-100'}
      onClick={onToggle}
      size="icon"
      type="button"
      variant="ghost-toolbar"
    >
      <PictureInPicture2 size={16} />
    </Button>
  </ToolbarTooltip>
)

export function PopOutChat({ chat }: { chat: ChatId }) {
  const { popOutChat } = useDrafts()
  return <PopOutButton isOut={false} onToggle={() => popOutChat(chat)} />
}

/** Like `PopOutChat`, for the new chat in a tab. */
export function PopOutNewChat() {
  const tabId = useTabId() ?? ''
  const store = useStore()
  const { popOutDraft } = useDrafts()
  const popOut = () => {
    const { draftId, projectId } = store.get(newChatBoxesAtom)[tabId] ?? {}
    const justWritten = draftId ? undefined : savesOfBoxes.get(tabId)?.()
    popOutDraft(draftId ?? justWritten ?? newDraft({ projectId }))
    if (justWritten) store.set(anotherNewChatAtom, { tabId })
  }
  return <PopOutButton isOut={false} onToggle={popOut} />
}

type OutPlaceProps = { chat?: ChatId; draft?: string }

function focusSmallWindow(group: string): void {
  const window = document.querySelector(`[data-compose-window=${CSS.escape(group)}]`)
  if (window) focusHomeIn(window)
}

/** Shown in place of a conversation that is open in a small window. */
export function OutPlace({ chat, draft = '' }: OutPlaceProps) {
  const { bringBack } = useDrafts()
  const [group, href] = chat === undefined ? [draftGroupOf(draft), draftHref(draft)] : [chat, chatHref(chat)]
  const place = useRef<HTMLDivElement>(null)
  // Whoever comes here to write does so in the small window.
  useEffect(() => (place.current ? registerKeyboardHome(place.current, () => focusSmallWindow(group)) : undefined), [group])
  return (
    <div
      className="grid h-full place-content-center justify-items-center gap-3 text-base text-soft-foreground"
      data-keyboard-home
      ref={place}
    >
      This chat is in a small window.
      <Button onClick={() => bringBack(group, href)} type="button">
        Bring back
      </Button>
    </div>
  )
}
