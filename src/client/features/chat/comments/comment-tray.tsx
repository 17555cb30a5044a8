import { useQuery } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { areDraftsHereAtom, draftsAtom } from '../../../common/base/drafts.ts'
import { chatListOptions, hasMoreChatsOptions } from '../../../common/chats/chat-list-options.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { AskPill } from '../../../common/comments/comment-pills.tsx'
import { useLeftComments } from '../../../common/comments/begun-comments.ts'
import { numbered, stagedAsksAtom, useFileAsks, type StagedComment } from '../../../common/comments/staged-comments.ts'
import { useMoveAsks } from '../../../common/comments/use-move-comments.ts'
import { LeftComment } from './left-comment.tsx'

/** The asks that are waiting beside an open file, shown below its viewer. */
export function AskTray({ hostPath }: { hostPath: string }) {
  const hasAsks = [...useFileAsks(hostPath), ...useLeftComments(hostPath)].length > 0
  return hasAsks && <WaitingAsks hostPath={hostPath} />
}

function WaitingAsks({ hostPath }: { hostPath: string }) {
  const asks = useAtomValue(stagedAsksAtom)
  const isWaiting = useIsWaiting()
  const { canMove, label, move } = useMoveAsks()
  const waiting = numbered(asks, ({ path }) => path).filter(({ ask }) => isWaiting(ask))
  const ofFile = waiting.filter(({ ask }) => ask.path === hostPath)
  // A person who commented in several files sends all of it together.
  const elsewhere = waiting.length - ofFile.length
  const ids = waiting.map(({ ask }) => ask.id)
  const left = useLeftComments(hostPath)
  if (!ofFile.length && !left.length) return null
  return (
    <div
      aria-label="Comments on this file"
      className="flex max-h-28 flex-none items-center gap-2 border-t border-border bg-background px-3 py-1.5"
      data-slot="ask-tray"
      role="group"
    >
      <div className="flex max-h-full min-w-0 flex-1 flex-wrap gap-1.5 self-stretch overflow-y-auto">
        {ofFile.map(({ ask, n }) => (
          <AskPill ask={ask} key={ask.id} n={n} />
        ))}
        {left.map((comment) => (
          <LeftComment comment={comment} key={comment.id} />
        ))}
      </div>
      {ofFile.length > 0 && elsewhere > 0 && <span className="shrink-0 text-xs text-muted-foreground">and {elsewhere} in other files</span>}
      {canMove && ofFile.length > 0 && (
        <Button onClick={() => move(ids)} size="sm" variant="secondary">
          {label(waiting.length)}
        </Button>
      )}
    </div>
  )
}

/** Asks whose chat or draft is gone also wait beside their file, because they would appear nowhere else. */
function useIsWaiting(): (ask: StagedComment) => boolean {
  const areDraftsHere = useAtomValue(areDraftsHereAtom)
  const drafts = useAtomValue(draftsAtom)
  const { data: chats } = useQuery({ ...chatListOptions, select: (rows) => rows.map(({ id }) => id) })
  const { data: hasMore } = useQuery(hasMoreChatsOptions)
  return ({ destination }) => {
    switch (destination?.kind) {
      case undefined:
        return true
      case 'draft':
        return areDraftsHere && !drafts.some(({ id }) => id === destination.draftId)
      case 'chat':
        return chats !== undefined && !hasMore && !chats.includes(destination.chatId)
    }
  }
}
