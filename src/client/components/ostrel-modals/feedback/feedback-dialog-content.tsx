/*
 * Draws the dialog in which feedback is written, looked through, and sent or saved as a file. Note
 * and pictures are read from `feedbackDraftAtom`; a query describes what else can go along, and
 * `partsOfDraft` joins the two. The dialog shows one of three views: the saved file once it has a
 * path, else the review of a part, else the form. Sending and saving are given the same draft and
 * description from which the list of parts was made.
 */
import { useQuery } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { ArrowLeft, Minus, X, type LucideIcon } from 'lucide-react'
import { useId, useRef, useState, type ClipboardEvent, type DragEvent } from 'react'
import { usePlatform } from '../../../hooks/provider-connect/use-platform.ts'
import { useModalBack } from '../../../hooks/use-hold-window.ts'
import { changeFeedback, chatOfDraft, feedbackDraftAtom, type FeedbackDraft } from '../../../lib/problem-reports/draft.ts'
import { openReportDialog } from '../../../lib/problem-reports/open.ts'
import type { FeedbackRequest } from '../../../lib/problem-reports/requests.ts'
import { capturesOf, discardFeedback, partsOfDraft, sendFeedback } from '../../../lib/problem-reports/send-feedback.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { shouldAttachClipboardItem, splitTransferItems } from '../../composer/attachments/transfer-items.ts'
import { IconButton } from '../../icon-button.tsx'
import { Button } from '../../ui/button.tsx'
import { DialogBody, DialogContent, DialogFooter, DialogTitle } from '../../ui/dialog.tsx'
import { Label } from '../../ui/label.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { Textarea } from '../../ui/textarea.tsx'
import { SavedReport, SavingNotes } from '../report/saved-report.tsx'
import { AttachedImages } from './attached-images.tsx'
import { OfferedElsewhere } from './offered-elsewhere.tsx'
import { CAPTURES, PartsList } from './parts-list.tsx'
import { PartReview } from './review/part-review.tsx'
import { useAttaching } from './use-attaching.ts'
import { useSaveFeedback } from './use-save-feedback.ts'

type FeedbackDialogContentProps = { request: FeedbackRequest; onClose: () => void; onExitComplete: () => void }

/** Where the person writes to the makers, and says what goes along. All they do lives in the window's draft. */
export function FeedbackDialogContent({ request, ...props }: FeedbackDialogContentProps) {
  const draft = useAtomValue(feedbackDraftAtom)
  // Requests are compared by identity, so a dialog whose request isn't the draft's own draws
  // nothing. Keyed by the draft's id, the dialog starts over with a new draft, without the review
  // or saved path of the last.
  return draft?.request === request && <DraftDialog draft={draft} key={draft.id} {...props} />
}

type DraftDialogProps = Omit<FeedbackDialogContentProps, 'request'> & { draft: FeedbackDraft }

/**
 * Keeps only what concerns the view, such as which review is open. What is written goes to the
 * draft, so closing with "Finish later" doesn't touch it.
 */
function DraftDialog({ draft, onClose, onExitComplete }: DraftDialogProps) {
  const id = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  /** The row whose review is open, and the one whose was last. */
  const [review, setReview] = useState<{ isOpen: boolean; of: string }>()
  const { hasAccounts: canSend } = usePlatform()
  const attaching = useAttaching(draft)
  const saving = useSaveFeedback()
  const chatId = chatOfDraft(draft)
  // Read once and then held: with an infinite `staleTime` it isn't read again by itself, so what a
  // review showed is still what goes along. `id` in the key gives each mounted dialog a reading of
  // its own, and only "Try again" asks for another.
  const { data, dataUpdatedAt, isError, refetch } = useQuery({
    queryKey: ['feedback', id, chatId],
    queryFn: ({ signal }) => rpcClient.problems.describeFeedback.call({ chatId }, { signal }),
    gcTime: 0,
    retry: false,
    staleTime: Infinity,
  })
  // Undefined while it is being read, null once that has failed. The list depends on the
  // difference: undefined draws two loading rows with a chat and one without, null draws none, and
  // `isError` adds the row with "Try again".
  const described = data ?? (isError ? null : undefined)
  const parts = partsOfDraft(draft, described)
  const captures = capturesOf(draft)
  // Looked up anew on each render, so a review closes by itself when its part is gone.
  const reviewed = review?.isOpen ? parts.find(({ item }) => item.id === review.of) : undefined
  // The captures have no item among the parts and are known by `CAPTURES` instead. With `of` at
  // 'captures' and no captures left, this is false and the form comes back.
  const isReviewing = reviewed !== undefined || (review?.isOpen === true && review.of === CAPTURES && captures.length > 0)
  // Only `isOpen` changes. `of` has to stay, since the list uses it to give the focus back to the
  // row the person came from.
  const leaveReview = () => setReview((last) => last && { ...last, isOpen: false })
  useModalBack(leaveReview, isReviewing)

  // Shared by paste and drop. The event is stopped only when there are files to take, so pasted
  // text still reaches the note; during a review nothing is added.
  const take = (event: ClipboardEvent | DragEvent, files: readonly File[]) => {
    if (isReviewing || !files.length) return
    event.preventDefault()
    event.stopPropagation()
    attaching.addImages(files)
  }
  const paste = (event: ClipboardEvent) => {
    const { items } = event.clipboardData
    // Worked out before the items are split, because `shouldAttachClipboardItem` needs to know
    // whether text came along. Text of nothing but spaces or line breaks counts as none.
    const hasText = event.clipboardData.getData('text/plain').trim() !== ''
    take(event, splitTransferItems(items, (item) => shouldAttachClipboardItem(item, hasText)).files)
  }
  // The button is only `aria-disabled` and still passes clicks on, so the check has to be here:
  // pictures still being read would be missed, and a second click would save twice. The
  // description isn't waited for; `described` goes along as it stands, also when undefined or
  // null.
  const send = () => {
    if (attaching.isReading || saving.isSaving) return
    if (canSend) sendFeedback(draft, described)
    else saving.save(draft, described)
  }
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
        // On the form Escape is left to the dialog. In a review it goes back one step instead, and
        // without `preventDefault` the dialog would close as well.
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
            {/* Without a tooltip: it has the focus, and Escape would only close that. */}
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
            <DialogTitle className="flex-1">Send feedback</DialogTitle>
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
                placeholder="What went well, what went wrong, or what you miss"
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
              This copy of Tesselwick doesn’t send feedback itself. You can save it as a file and pass it on.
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
 * The draft is discarded as a copy without `offered`, so the discarding sees no other request
 * waiting. Opening that one is left to the next line, once the old draft has been given up.
 */
function startNew(draft: FeedbackDraft, offered: FeedbackRequest | undefined) {
  discardFeedback({ ...draft, offered: undefined })
  if (offered) openReportDialog(offered)
}

/**
 * `label` becomes the tooltip, while icon and click handler pass straight through.
 */
const HeadButton = ({ label, ...button }: { icon: LucideIcon; label: string; onClick: () => void }) => (
  <IconButton className="size-7 p-0 text-muted-foreground" tooltip={label} {...button} />
)
