import { useQueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { openerOf } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { setArchived } from '../../../common/chats/set-archived.ts'
import { late } from '../../../kit/ui/late.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { MessageScrollerButton, useMessageScrollerScrollable } from '../transcript/message-scroller/index.ts'
import { ChatSeparatorRow } from '../transcript/notes/separator.tsx'
import { OpenerView } from '../transcript/turn/opener-view.tsx'
import { ThinkingRow } from '../transcript/turn/thinking-row.tsx'
import { useLackingParts } from './use-lacking-parts.ts'

export const FailedMessages = late(async () => (await import('./failed-messages.tsx')).FailedMessages)

/**
 * The classes of a transcript's viewport. The column is a grid track: if the rows had the width themselves, the browser wouldn't keep the
 * scroll position while the width changes.
 */
export const TRANSCRIPT_COLUMN =
  'grid grid-cols-[min(var(--transcript-column),100cqw-50px)] auto-rows-max justify-center [scrollbar-gutter:stable_both-edges]'

/** The message that started a chat, laid out exactly as the chat's first turn will be. */
export function SentPrompt({ chatId, message }: { chatId: string; message: TranscriptMessage }) {
  const { createdAt } = message.metadata
  return (
    <div className="flex flex-col gap-2.5" data-slot="sent-prompt">
      <div>
        <ChatSeparatorRow at={createdAt} timed />
        <OpenerView chatId={chatId} opener={openerOf(message)} />
      </div>
      <ThinkingRow since={createdAt} />
    </div>
  )
}

/** Scrolls to the end of the transcript. `waiting` says that the chat waits there for the person. */
export const JumpToLatest = ({ busy, waiting }: { busy: boolean; waiting: boolean }) => (
  <div className="pointer-events-none absolute inset-x-0 bottom-2 z-10 grid place-items-center">
    <MessageScrollerButton busy={busy} className="pointer-events-auto" waiting={waiting} />
  </div>
)

export function TranscriptTopFade() {
  const { start } = useMessageScrollerScrollable()
  return (
    <div
      aria-hidden
      className={cn(
        'pointer-events-none absolute inset-x-0 top-0 right-3 z-10 h-6 bg-linear-to-b from-background to-transparent transition-opacity',
        !start && 'opacity-0',
      )}
    />
  )
}

export function NoMessages({ chatId }: { chatId: ChatId }) {
  // There are some, which can't be read yet.
  if (useLackingParts(chatId).length) return null
  return <p className="grid min-h-40 place-items-center text-sm text-muted-foreground">No messages yet</p>
}

/** Takes the place of the composer in an archived chat. */
export function ArchivedFoot({ chatId, onStop }: { chatId: ChatId; onStop: (() => void) | undefined }) {
  const client = useQueryClient()
  return (
    <div className="flex justify-center border-t border-border px-4 text-sm text-soft-foreground">
      <div className="flex min-h-14 items-center gap-3" data-slot="archived-foot">
        This chat is archived.
        {onStop && (
          <Button onClick={onStop} size="sm" type="button" variant="outline">
            Stop
          </Button>
        )}
        <Button onClick={() => void setArchived(client, { id: chatId }, false)} size="sm" type="button">
          Unarchive
        </Button>
      </div>
    </div>
  )
}

export const LoadingMessages = () => (
  <Delayed ms={500}>
    <div className="grid place-items-center py-6 text-muted-foreground transition-opacity starting:opacity-0" data-placeholder="">
      <Spinner delay={0} />
    </div>
  </Delayed>
)
