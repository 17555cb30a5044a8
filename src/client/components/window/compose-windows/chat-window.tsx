/*
 * Shows one chat in a small window and turns each way out of it into a change of the shared list
 * of small windows. Closing takes the chat's entry out of that list, while bringing it back also
 * shows the chat's address in the window itself. A blank chat whose words return to a draft gives
 * its entry to that draft, in the same place.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useAtomValue, useSetAtom } from 'jotai'
import { Maximize2, X } from 'lucide-react'
import { flushSync } from 'react-dom'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { chatListOptions } from '../../../lib/chat-list/chat-list-options.ts'
import { ChatScreen } from '../../transcript/chat-screen/index.ts'
import { useDrafts } from '../drafts/use-drafts.ts'
import { viewOfReply } from '../drafts/view-beside.ts'
import { sentWordsAtom } from '../new-chat/boxes.ts'
import { useWordsOfBlankChat } from '../new-chat/words-of-blank-chat.ts'
import { becomeDraft, composeAtom, remove } from './compose-state.ts'
import { SmallWindow, WindowButton, type Standing } from './small-window.tsx'

/** A chat over the window's screens. */
export function ChatWindow({ chatId, standing }: { chatId: ChatId; standing: Standing }) {
  const setEntries = useSetAtom(composeAtom)
  const { bringBack } = useDrafts()
  // Selecting the title alone keeps changes to other rows from drawing this window again. It is
  // undefined until the list is loaded.
  const { data: title } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId)?.title })
  const sentPrompt = useAtomValue(sentWordsAtom)[chatId]
  // A chat's entry has the chat's id as its group, so the id is enough to find it.
  const close = () => setEntries((entries) => remove(entries, chatId))
  useWordsOfBlankChat(chatId, (draftId) =>
    draftId === undefined ? close() : setEntries((entries) => becomeDraft(entries, chatId, draftId)),
  )
  return (
    <SmallWindow
      buttons={
        <>
          <WindowButton icon={Maximize2} label="Bring back" onClick={() => flushSync(() => bringBack(chatId, chatHref(chatId)))} />
          <WindowButton icon={X} label="Close" onClick={close} />
        </>
      }
      group={chatId}
      isTall
      standing={standing}
      title={title || 'Chat'}
    >
      <ChatScreen chatId={chatId} isUp onGone={close} sendContext={() => viewOfReply(chatId)} sentPrompt={sentPrompt} />
    </SmallWindow>
  )
}
