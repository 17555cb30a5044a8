/*
 * Renders the dialog in which a person writes feedback, attaches images, reviews each part, and
 * then sends or saves the result. The message and images live in the draft atom and are changed
 * through `changeFeedback`, while the open review, the query result and the saving state belong to
 * the mounted dialog. One query describes what can go along. Its result is merged with the draft
 * into the listed parts, and the same result is handed on when sending or saving. The dialog shows
 * one of three views, tested in this order: the saved file, a review, or the form.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { ArrowLeft, Minus, X, type LucideIcon } from 'lucide-react'
import { useId, useRef, useState, type ClipboardEvent, type DragEvent } from 'react'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { usePlatform } from '../../common/providers/use-platform.ts'
import { useModalBack } from '../../kit/hooks/use-hold-window.ts'
import { changeFeedback, chatOfDraft, type FeedbackDraft, feedbackDraftAtom } from '../../common/problem-reports/draft.ts'
import { openReportDialog } from '../../common/problem-reports/open.ts'
import type { FeedbackRequest } from '../../common/problem-reports/requests.ts'
import {
  captureDetailsOf,
  type Described,
  discardFeedback,
  feedbackReportOf,
  partsOfDraft,
  sendFeedback,
} from '../../common/problem-reports/send-feedback.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { shouldAttachClipboardItem, splitTransferItems } from '../../common/attachments/transfer-items.ts'
import { IconButton } from '../../kit/ui/icon-button.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { DialogBody, DialogContent, DialogFooter, DialogTitle } from '../../kit/ui/dialog.tsx'
import { Label } from '../../kit/ui/label.tsx'
import { Spinner } from '../../kit/ui/spinner.tsx'
import { Textarea } from '../../kit/ui/textarea.tsx'
import { SavedReport, SavingNotes } from './saved-report.tsx'
import { AttachedImages } from './attached-images.tsx'
import { CAPTURES, PartsList } from './parts-list.tsx'
import { useAttaching } from './use-attaching.ts'
import { useFeedbackName } from './use-feedback-name.ts'
import { FEEDBACK_ACTIONS_MS, type FeedbackItem } from '../../../shared/problem-reports/reports.ts'
import { ChatReview } from './review/chat-review.tsx'
import { DiagnosticsReview } from './review/diagnostics-review.tsx'
import { FieldList } from './review/field-list.tsx'
import { flatten } from './review/fields.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { CLOCK_TIME } from '../../kit/tools/format-time.ts'
import { ActionIcon } from '../activity/marks.tsx'
import { actionText } from '../activity/row-words.ts'
import { forgetUnsentFeedback } from '../../common/problem-reports/unsent.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'

type FeedbackDialogContentProps = { request: FeedbackRequest; onClose: () => void; onExitComplete: () => void }

/** The feedback form, where the person writes a message and decides what is sent with it. Everything is kept in the window's draft. */
export function FeedbackDialogContent({ request, ...props }: FeedbackDialogContentProps) {
  const draft = useAtomValue(feedbackDraftAtom)
  // The comparison is by identity, so nothing is rendered when there is no draft or when the draft
  // was made for another request. The key remounts the dialog for a new draft, which resets the
  // open review, the query and the saving state instead of carrying them over.
  return draft?.request === request && <DraftDialog draft={draft} key={draft.id} {...props} />
}

type DraftDialogProps = Omit<FeedbackDialogContentProps, 'request'> & { draft: FeedbackDraft }

function DraftDialog({ draft, onClose, onExitComplete }: DraftDialogProps) {
  // Serves twice: as the prefix of the message field's id, and in the query key, so that each
  // mounted dialog does its own reading.
  const id = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  /** The part whose review is open, or was open last. */
  const [review, setReview] = useState<{ isOpen: boolean; of: string }>()
  // Chooses between the two ways out of the form. With accounts the button sends, and without them
  // it saves a file.
  const { hasAccounts: canSend } = usePlatform()
  const name = useFeedbackName()
  const attaching = useAttaching(draft)
  const saving = useSaveFeedback()
  // The chat is part of the query key, so a change of chat starts a new reading. It also sets how
  // many placeholder rows appear while reading: two with a chat, one without.
  const chatId = chatOfDraft(draft)
  // The result never counts as stale, so regaining focus doesn't replace what the person may
  // already have reviewed. A new reading of the same chat comes from "Try again". With a `gcTime`
  // of 0 the result is dropped once the dialog is gone, and without retries a failure shows at
  // once.
  const { data, dataUpdatedAt, isError, refetch } = useQuery({
    queryKey: ['feedback', id, chatId],
    // Passing the signal on lets the query library abort the call when nobody needs its result any
    // more, for example because the dialog was closed during the reading.
    queryFn: ({ signal }) => rpcClient.problems.describeFeedback.call({ chatId }, { signal }),
    gcTime: 0,
    retry: false,
    staleTime: Infinity,
  })
  // Three states are told apart from here on: an object once the reading succeeded, null if it
  // failed, and undefined while it is still running. Placeholder rows appear only for undefined,
  // so null must not be merged with it.
  const described = data ?? (isError ? null : undefined)
  const parts = partsOfDraft(draft, described)
  const captures = captureDetailsOf(draft)
  // Looked up by id on each render rather than stored, so the review follows changes to the draft.
  // If the part is no longer in the list, this becomes undefined and the form comes back.
  const reviewed = review?.isOpen ? parts.find(({ item }) => item.id === review.of) : undefined
  // The captures row has no item in `parts`, so it needs its own condition. For example, `{
  // isOpen: true, of: CAPTURES }` with no captures left gives false, and the form is shown instead
  // of an empty review.
  const isReviewing = reviewed !== undefined || (review?.isOpen === true && review.of === CAPTURES && captures.length > 0)
  // Keeps `of` and only clears `isOpen`, because the list uses the last viewed id to put the focus
  // back on the right "View" button.
  const leaveReview = () => setReview((last) => last && { ...last, isOpen: false })
  useModalBack(leaveReview, isReviewing)

  // Shared by pasting and dropping. An event without usable files is left untouched, so that
  // ordinary text still reaches the message field. While a review is open nothing is attached,
  // since the images wouldn't be visible there.
  const take = (event: ClipboardEvent | DragEvent, files: readonly File[]) => {
    if (isReviewing || !files.length) return
    event.preventDefault()
    event.stopPropagation()
    attaching.addImages(files)
  }
  // A clipboard can hold text and files at once, so whether there is text is worked out first and
  // passed along for each item. Text of only whitespace counts as none.
  const paste = (event: ClipboardEvent) => {
    const { items } = event.clipboardData
    const hasText = event.clipboardData.getData('text/plain').trim() !== ''
    take(event, splitTransferItems(items, (item) => shouldAttachClipboardItem(item, hasText)).files)
  }
  // The check at the top is needed because the button uses `aria-disabled`, which leaves it
  // focusable but doesn't stop clicks. It prevents leaving while images are still being read and
  // saving twice. It doesn't wait for the description, so `described` can still be undefined when
  // it is passed on.
  const send = () => {
    if (attaching.isReading || saving.isSaving) return
    if (canSend) sendFeedback(draft, described)
    else saving.save(draft, described)
  }
  // Drops the draft as well as closing. "Finish later" calls only `onClose`, so the draft remains.
  const discard = () => {
    discardFeedback(draft)
    onClose()
  }

  return (
    <DialogContent
      aria-describedby={undefined}
      className="gap-4"
      initialFocus={field}
      maxWidth="34rem"
      onDragOver={(event) => event.dataTransfer.types.includes('Files') && event.preventDefault()}
      onDrop={(event) => take(event, splitTransferItems(event.dataTransfer.items).files)}
      onEscapeKeyDown={(event) => {
        // In a review, Escape goes back one step to the form. Without cancelling the event, the
        // same key press would also close the whole dialog.
        if (!isReviewing) return
        event.preventDefault()
        leaveReview()
      }}
      onExitComplete={onExitComplete}
      onPaste={paste}
    >
      {saving.path !== undefined ? (
        <SavedReport path={saving.path} />
      ) : isReviewing ? (
        <>
          <div className="flex items-center gap-1.5">
            {/* No tooltip, because this button has the focus and Escape would only close the tooltip. */}
            <Button
              aria-label="Back to your feedback"
              autoFocus
              className="-ml-1.5"
              onClick={leaveReview}
              size="icon"
              type="button"
              variant="ghost"
            >
              <ArrowLeft size={16} />
            </Button>
            <DialogTitle>{reviewed?.title ?? 'Window captures'}</DialogTitle>
          </div>
          <DialogBody>
            <PartReview captures={captures} item={reviewed?.item} readAt={dataUpdatedAt} />
          </DialogBody>
        </>
      ) : (
        <>
          <div className="flex items-center gap-0.5">
            <DialogTitle className="flex-1">{name}</DialogTitle>
            <HeadButton icon={Minus} label="Finish later" onClick={onClose} />
            <HeadButton icon={X} label="Discard feedback" onClick={discard} />
          </div>
          <DialogBody className="grid content-start gap-4 text-sm">
            {draft.offered && (
              <OfferedElsewhere
                onKeep={() => changeFeedback(draft.id, () => ({ offered: undefined }))}
                onStartNew={() => startNew(draft, draft.offered)}
              />
            )}
            <div className="grid gap-1.5">
              <Label htmlFor={`${id}-note`}>What would you like to tell us?</Label>
              <Textarea
                className="max-h-60 min-h-24"
                id={`${id}-note`}
                onChange={({ target }) => changeFeedback(draft.id, () => ({ note: target.value }))}
                placeholder="What went well, what went wrong, or what’s missing"
                ref={field}
                value={draft.note}
              />
            </div>
            <AttachedImages
              images={draft.images}
              isReading={attaching.isReading}
              onAddCapture={attaching.addCapture}
              onAddImages={attaching.addImages}
              onRemove={attaching.remove}
              problems={attaching.problems}
            />
            <PartsList
              hasCaptures={captures.length > 0}
              hasFailed={isError}
              lastViewed={review?.of}
              loading={described === undefined ? (chatId === undefined ? 1 : 2) : 0}
              onRetry={() => void refetch()}
              onView={(of) => setReview({ isOpen: true, of })}
              parts={parts}
            />
            <SavingNotes canSend={canSend} problem={saving.problem}>
              This version of Tesselwick doesn’t send feedback itself. You can save it as a file and send it yourself.
            </SavingNotes>
          </DialogBody>
          <DialogFooter>
            <Button
              aria-disabled={attaching.isReading || saving.isSaving}
              className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
              onClick={send}
              type="button"
              variant="brand"
            >
              {saving.isSaving && <Spinner />}
              {canSend ? 'Send' : 'Save as a file…'}
            </Button>
          </DialogFooter>
        </>
      )}
    </DialogContent>
  )
}

/**
 * Discards first and opens second, because the window has a single draft atom. The discarded copy
 * has `offered` cleared, which is why the offered request arrives as its own argument. If it is
 * undefined, the old draft is only discarded.
 */
function startNew(draft: FeedbackDraft, offered: FeedbackRequest | undefined) {
  discardFeedback({ ...draft, offered: undefined })
  if (offered) openReportDialog(offered)
}

const HeadButton = ({ label, ...button }: { icon: LucideIcon; label: string; onClick: () => void }) => (
  <IconButton className="size-7 p-0 text-muted-foreground" tooltip={label} {...button} />
)

/** Asks which of two chats the feedback is about. */
const OfferedElsewhere = ({ onKeep, onStartNew }: { onKeep: () => void; onStartNew: () => void }) => (
  <div className="grid gap-2.5 rounded-xl bg-muted p-3" role="group">
    <p className="text-pretty">
      You already started feedback about another chat. You can finish it first, or start new feedback about this one.
    </p>
    <div className="flex flex-wrap gap-2">
      <Button onClick={onKeep} size="sm" type="button">
        Keep writing
      </Button>
      <Button onClick={onStartNew} size="sm" type="button" variant="ghost">
        Start new
      </Button>
    </div>
  </div>
)

/**
 * Derived from the function, so that what the review asks about has the same shape as what the
 * draft yields.
 */
type Captures = ReturnType<typeof captureDetailsOf>
type PartReviewProps = { captures: Captures; item: FeedbackItem | undefined; readAt: number }

/** Shows a part of feedback exactly as it will be sent. Without an item, it shows the information about attached captures. */
function PartReview({ captures, item, readAt }: PartReviewProps) {
  // A missing item means the captures row, so undefined is a regular case here. There is no
  // default, so a new kind of item needs its own case or its review stays blank. A write-up shows
  // the contents of all its files, joined by line breaks.
  switch (item?.kind) {
    case undefined:
      return <CapturesReview captures={captures} />
    case 'chat':
      return <ChatReview item={item} />
    case 'actions':
      return <ActionsReview item={item} readAt={readAt} />
    case 'diagnostics':
      return <DiagnosticsReview item={item} />
    case 'writeup':
      return (
        <div className="whitespace-pre-wrap wrap-anywhere text-base select-text">{item.files.map(({ content }) => content).join('\n')}</div>
      )
  }
}

function CapturesReview({ captures }: { captures: Captures }) {
  // Unlike the other parts, the captures aren't in the description that was already read, so their
  // details are requested when this review opens. The captures are the query's input and so part
  // of its key. The content must be valid JSON, because it is parsed during rendering and a parse
  // error would be thrown there.
  const { data, isError } = useQuery(rpcClient.problems.describeCaptures.queryOptions({ input: { captures } }))
  if (isError) return <p className="text-destructive-ink">Couldn’t load the details.</p>
  return data ? <FieldList fields={flatten(JSON.parse(data.content))} /> : <Spinner />
}

/** The person's actions, as they will be sent. `readAt` is the time when they were read. */
const ActionsReview = ({ item, readAt }: { item: FeedbackItem; readAt: number }) => (
  <div className="flex flex-col gap-2">
    <p className="text-muted-foreground">
      From {CLOCK_TIME.format(readAt - FEEDBACK_ACTIONS_MS)} to {CLOCK_TIME.format(readAt)}, exactly as we’ll see it.
    </p>
    <ul>
      {sentActions(item).map((action, index) => {
        const { context, title } = actionText(action, osConventions())
        // The index is enough as a key, because the list comes from a finished reading and its
        // rows are neither reordered nor edited.
        return (
          <li className="flex min-h-7 items-center gap-2" key={index}>
            <time className="w-16 shrink-0 text-xs text-muted-foreground tabular-nums">{CLOCK_TIME.format(Date.parse(action.at))}</time>
            <ActionIcon action={action} className="shrink-0" />
            <span className="truncate">{title}</span>
            <span className="min-w-0 flex-1 truncate text-xs text-muted-foreground">{context}</span>
          </li>
        )
      })}
    </ul>
  </div>
)

/** The main process created these lines, which lack some properties of stored actions. */
function sentActions({ files }: FeedbackItem): PersonAction[] {
  // Reads only the first file, which holds one JSON object per line. A final line break leaves an
  // empty string after splitting, so `{…}\n` gives two strings and one action. Without a file the
  // result is an empty list.
  return (files[0]?.content ?? '').split('\n').flatMap((line) => {
    if (!line) return []
    const action = JSON.parse(line) as unknown
    // Only `at` is checked, because the row parses it as a time. The cast promises more than that,
    // so code that uses these actions must cope with other properties being absent.
    return isRecord(action) && typeof action.at === 'string' ? [action as PersonAction] : []
  })
}

/** Saves feedback to a file that the person chooses and can pass on. Does nothing if they cancel. */
function useSaveFeedback() {
  // The report is built first and then handed over to be saved. If either step throws, the draft
  // is left as it was and the person can try again from the form.
  const { data, error, isPending, mutate } = useMutation({
    mutationFn: async ({ described, draft }: { described: Described; draft: FeedbackDraft }) => {
      const saved = await rpcClient.problems.saveFeedback.call(await feedbackReportOf(draft, described))
      // Cancelling gives no result. Returning undefined leaves `path` unset, so the form stays
      // open with its draft unchanged.
      if (!saved) return undefined
      // Reached only once the file exists. Marking the draft as finished or forgetting its stored
      // copy any earlier could lose the message if saving failed.
      changeFeedback(draft.id, () => ({ finished: true }))
      forgetUnsentFeedback(draft)
      return saved
    },
  })
  // `path` stays set after a success, which is what switches the dialog to its saved view.
  // `problem` is null without an error, and trimming removes the trailing space when there is no
  // reason to add.
  return {
    save: (draft: FeedbackDraft, described: Described) => mutate({ described, draft }),
    isSaving: isPending,
    path: data?.path,
    problem: error && `Couldn’t save your feedback. ${reasonOf(error)}`.trim(),
  }
}
