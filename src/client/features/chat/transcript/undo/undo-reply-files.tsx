/*
 * Offers to undo the file changes of the replies under one footer, and carries that out.
 * `UndoOfChat` picks these replies from the chat's query and has `filesGoingBack` merge them into
 * one plan, which feeds both the button's words and the popover. On confirmation, `undoEach` calls
 * the server reply by reply, the queries are refreshed, and a toast reports what happened.
 * `replies` must stay in latest-first order, since both the plan and the undo depend on it.
 */
import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { Undo2 } from 'lucide-react'
import { Fragment, useMemo, useRef, useState } from 'react'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../../kit/ui/popover.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { filesGoingBack, undoEach, undoDescription } from './files-going-back.ts'
import { FilesGoingBack, Opens } from './files-list.tsx'
import { useUndoableReplies } from './use-undoable-replies.ts'

const { fileVersions, undoableReplies, undoProgress, undoReplyFiles } = rpcClient.workspace.chats
type UndoableReply = Awaited<ReturnType<typeof undoableReplies.call>>[number]

type UndoReplyFilesProps = { chatId: string; messages: readonly Pick<TranscriptMessage, 'id'>[] }

/** The button in a reply's footer that restores the files that the reply changed, after showing which ones. */
export function UndoReplyFiles({ chatId, messages }: UndoReplyFilesProps) {
  // An id that doesn't parse draws nothing instead of throwing. The hooks live in a component of
  // their own because they need a valid id and can't be called conditionally.
  const id = ChatIdSchema.safeParse(chatId).data
  return id && <UndoOfChat chatId={id} messages={messages} />
}

function UndoOfChat({ chatId, messages }: { chatId: ChatId; messages: UndoReplyFilesProps['messages'] }) {
  // `data` covers the whole chat, not just this footer. `dataUpdatedAt` travels down as `readAt`
  // to version the thumbnails.
  const { data = [], dataUpdatedAt, refetch } = useUndoableReplies(chatId)
  const [isOpen, setOpen] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  // Joined to a string so that the memo below compares the ids by value. A new `messages` array
  // with the same ids then doesn't cause the plan to be worked out again.
  const own = messages.map(({ id }) => id).join(' ')
  // Several turns can share a footer. Undo the last one first, because its changes are the latest.
  const replies = useMemo(() => data.filter(({ messageId }) => own.split(' ').includes(messageId)).toReversed(), [data, own])
  // There can be thousands of files.
  const files = useMemo(() => filesGoingBack(replies), [replies])
  // Has to come after all hooks, whose number may not differ between renders.
  if (!replies.length) return null
  return (
    <Popover
      onOpenChange={(open) => {
        setOpen(open)
        // The popover shows the plan at hand straight away and is updated when the answer arrives,
        // as files may have changed since the last read.
        if (open) void refetch()
      }}
      open={isOpen}
    >
      <PopoverTrigger asChild>
        <Button
          className="h-6 gap-1 px-1.5 text-xs font-normal text-muted-foreground tabular-nums hover:text-foreground"
          size="sm"
          type="button"
          variant="ghost"
        >
          <Undo2 absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />
          <span className="max-w-64 truncate">{undoDescription(files)}</span>
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="start"
        aria-label="Undo changes to files"
        className="flex w-84 flex-col p-0"
        // Not the first row, which a space would open.
        initialFocus={list}
        maxHeight="26rem"
        ref={list}
      >
        <Confirmation chatId={chatId} files={files} onDone={() => setOpen(false)} readAt={dataUpdatedAt} replies={replies} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * `files` must be the plan made from these same `replies`: the person confirms the former, but the
 * undo runs over the latter.
 */
type ConfirmationProps = {
  chatId: ChatId
  files: ReturnType<typeof filesGoingBack>
  onDone: () => void
  readAt: number
  replies: readonly UndoableReply[]
}

function Confirmation({ chatId, files, onDone, readAt, replies }: ConfirmationProps) {
  const client = useQueryClient()
  const [isUndoing, setUndoing] = useState(false)
  const { back, isUndone, stay } = files
  const opening = { chatId, onOpened: onDone }

  // Runs the undo, refreshes the queries and then reports. Failures of single replies arrive in
  // `refused`; a rejection means that at least one reply failed and nothing was restored or
  // trashed.
  async function undo() {
    setUndoing(true)
    const undone = await undoEach(replies, {
      reasonOf,
      undo: ({ messageId }) => undoReplyFiles.call({ id: chatId, messageId }),
    }).catch((cause: unknown) => {
      toast.error('Couldn’t put the files back', { cause, description: reasonOf(cause) || undefined })
      // Undefined marks the failure already reported by the toast above. The steps below still
      // refresh the queries, then stop before closing the popover, so it stays open for another
      // try.
      return undefined
    })
    // Awaited before `setUndoing(false)`, so the button stays disabled until the active queries
    // have been read again and can't start a second undo from the old plan.
    await Promise.all([fileVersions, undoableReplies].map((procedure) => client.invalidateQueries({ queryKey: procedure.key() })))
    setUndoing(false)
    if (!undone) return
    onDone()
    const { refused, removed, restored, trashed } = undone
    // One line per reason, names first: two read-only files give “plan.txt, songs.txt: It is
    // read-only.”
    const why = Array.from(
      Map.groupBy(refused, ({ reason }) => reason),
      ([reason, files]) => `${namesOf(files.map(({ name }) => name))}: ${reason}`,
    )
    // `stay` is still the plan from the render in which the button was clicked, although the
    // queries have been refreshed by now.
    const stays = stay.map(({ files, reason }) => `${reason}: ${namesOf(files.map(({ name }) => name))}`)
    const went = trashed.length ? `Moved ${namesOf(trashed)} to the ${osConventions().trash}` : undefined
    // The trash is mentioned here only if something was also restored. Otherwise `went` is the
    // toast's title and would be said twice.
    const description = [...(restored.length && went ? [went] : []), ...why, ...stays].join('\n') || undefined
    // The order decides the title: anything restored or trashed makes it a success, with refusals
    // only in the description. Removed folders are named only if nothing else happened, and the
    // last case is left for an undo with no effect.
    if (restored.length) toast.success(`Put back ${namesOf(restored)}`, { description })
    else if (went) toast.success(went, { description })
    else if (refused.length) toast.error('Couldn’t put the files back', { description })
    else if (removed) toast.success(`Removed the empty folder${removed.length === 1 ? '' : 's'} ${namesOf(removed)}`, { description })
    else toast.info('Those files already match how they were before this reply.', { description })
  }

  // The button also stays while `isUndoing`, because the refresh can empty `back` before the undo
  // has ended, and its progress would vanish.
  return (
    <>
      <h3 className="px-3.5 pt-3 pb-1 font-medium last:pb-3">
        {isUndone ? 'This reply’s changes were undone' : back.length ? 'Put back as before this reply' : 'What can’t be put back'}
      </h3>
      {back.length > 0 && (
        <div className="flex min-h-0 flex-col gap-2 overflow-y-auto px-3.5 pt-1 pb-2">
          <FilesGoingBack files={back} readAt={readAt} {...opening} />
        </div>
      )}
      {stay.length > 0 && (
        <div
          className={cn(
            'max-h-32 shrink-0 overflow-y-auto px-3.5 text-xs text-muted-foreground',
            back.length > 0 ? 'border-t border-border pt-2' : 'pt-1',
          )}
        >
          {stay.map(({ files, reason }) => (
            <p className="pb-2 text-pretty" key={reason}>
              <span className="text-soft-foreground">{reason}:</span>{' '}
              {files.slice(0, mostNamed(files)).map(({ isEarlier, name, opens }, at) => (
                <Fragment key={opens ?? name}>
                  {at > 0 && ', '}
                  {(opens === undefined || isEarlier) && name}
                  {isEarlier && ' '}
                  {opens !== undefined && (
                    <Opens
                      className={cn('rounded-xs hover:text-foreground hover:underline', isEarlier && 'text-soft-foreground underline')}
                      path={opens}
                      {...opening}
                    >
                      {isEarlier ? 'Earlier version' : name}
                    </Opens>
                  )}
                </Fragment>
              ))}
              {files.length > mostNamed(files) && ` and ${files.length - mostNamed(files)} more`}
            </p>
          ))}
        </div>
      )}
      {(back.length > 0 || isUndoing) && (
        <div className="flex justify-end border-t border-border p-2">
          <Button disabled={isUndoing} onClick={() => void undo()} size="sm" type="button">
            {isUndoing && <Spinner className="size-3.5" />}
            {isUndoing ? <Progress chatId={chatId} /> : undoDescription(files)}
          </Button>
        </div>
      )}
    </>
  )
}

/** Restoring thousands of files takes a while. */
function Progress({ chatId }: { chatId: ChatId }) {
  // Mounted only during an undo, so the polling every 300 ms ends with it. With `gcTime: 0` the
  // numbers are dropped on unmounting, and the next undo doesn't begin with those of the last.
  const { data } = useQuery({ ...undoProgress.queryOptions({ input: { id: chatId } }), gcTime: 0, refetchInterval: 300 })
  return <span className="tabular-nums">{data ? `${formatNumber(data.done)} of ${formatNumber(data.all)}` : 'Undoing'}</span>
}

/**
 * 12 names are shown in full, but 13 become 10 “and 3 more”. Cutting back to 10 avoids ending with
 * “and 1 more”, which would save hardly any room.
 */
const MOST_NAMED = 12

/** A turn can change hundreds of files, so only some are named. */
const mostNamed = ({ length }: readonly unknown[]) => (length > MOST_NAMED ? MOST_NAMED - 2 : length)
/**
 * For the toasts, which take plain text. The popover applies the same limit itself because its
 * names can be buttons.
 */
const namesOf = (names: readonly string[]) => {
  const most = mostNamed(names)
  return names.slice(0, most).join(', ') + (names.length > most ? ` and ${names.length - most} more` : '')
}
