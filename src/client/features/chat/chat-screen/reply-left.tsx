/*
 * Finds the drafts that still belong to a deleted chat and draws nothing when there are none. A
 * click frees them all from that chat and opens the last one as the start of a new chat.
 */
import { useAtomValue, useSetAtom } from 'jotai'
import { useContext } from 'react'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { applyDraftOpsAtom, draftsAtom } from '../../../common/base/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { WindowContext } from '../../../common/tabs/context.ts'

/** Lets the person start a new chat with the reply that they were writing in a deleted one. */
export function ReplyLeft({ chatId }: { chatId: string }) {
  const left = useAtomValue(draftsAtom).filter((draft) => draft.chatId === chatId)
  const applyOps = useSetAtom(applyDraftOpsAtom)
  const window = useContext(WindowContext)
  const last = left.at(-1)
  if (!last) return null
  const begin = () => {
    // Every draft is freed, though only the last is opened, so once the ops are applied the filter
    // finds none. The screen opens without waiting for them.
    applyOps(left.map(({ id }) => ({ type: 'update', id, set: {}, unset: ['chatId', 'sendingTo'] }))).catch(captureException)
    window?.openScreen(draftHref(last.id))
  }
  return (
    <Button onClick={begin} variant="brand">
      Use your reply in a new chat
    </Button>
  )
}
