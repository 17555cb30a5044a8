/*
 * Asks for confirmation, runs a deletion given by the caller and keeps the dialog open until it
 * settles. The outer component holds the pending flag, because Escape must be blocked while the
 * body works, and the body holds the outcome of the last attempt. A click on the action runs
 * `onDelete`: success closes the dialog or shows news, and failure puts the reason above the
 * buttons for another attempt. If the failure was a missing trash, that next attempt deletes for
 * good.
 */
import { ORPCError } from '@orpc/client'
import { useEffect, useState, type ReactNode } from 'react'
import { useDeferredModalState } from '../../kit/hooks/use-deferred-modal-state.ts'
import { reasonOf } from './rpc/reason-of.ts'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogBody,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../kit/ui/alert-dialog.tsx'
import { Spinner } from '../../kit/ui/spinner.tsx'
import { recordShown, toastServices } from '../../kit/ui/toast/index.ts'

const PROGRESS_MESSAGES = ['Deleting…', 'Cleaning up…', 'Still deleting…']
const MESSAGE_MS = 2500
const FAILED = 'Couldn’t delete everything.'
const FAILED_ADVICE = 'Everything that’s left is still where it was.'

type Words = {
  title: ReactNode
  description?: ReactNode
  content?: ReactNode
  items?: readonly ReactNode[]
  /** An alternative to deleting. Choosing it closes the dialog. */
  alternative?: { label: string; onSelect: () => void }
  /**
   * Used until an attempt fails. After that the button reads “Try again” or “Delete for good”.
   */
  actionLabel?: string
  /**
   * Gets true if the trash can't take the things and the person has agreed to delete them for good. With `tell`, the dialog shows some news
   * after the deletion, and waits for the person to close it.
   */
  onDelete: (forGood: boolean, tell: (news: ReactNode) => void) => unknown
}
type DeleteWithProgressDialogProps = Words & { open: boolean; onOpenChange: (open: boolean) => void; onExitComplete?: () => void }

/** Asks before something is deleted, and stays until that is done. It closes by itself after the deletion has succeeded. */
export function DeleteWithProgressDialog({ onExitComplete, onOpenChange, open, ...words }: DeleteWithProgressDialogProps) {
  const [isPending, setPending] = useState(false)
  const { content: isShown, onExitComplete: onExited, openKey } = useDeferredModalState(open ? true : undefined)
  // After a success the flag is still set, so the buttons stay inactive while the dialog leaves.
  // It is cleared here for the next opening.
  const exited = () => {
    setPending(false)
    onExited()
    onExitComplete?.()
  }
  return (
    <AlertDialog onOpenChange={onOpenChange} open={open}>
      <AlertDialogContent onEscapeKeyDown={(event) => isPending && event.preventDefault()} onExitComplete={exited}>
        {isShown && <DeleteBody {...words} close={() => onOpenChange(false)} isPending={isPending} key={openKey} setPending={setPending} />}
      </AlertDialogContent>
    </AlertDialog>
  )
}

type DeleteBodyProps = Words & { close: () => void; isPending: boolean; setPending: (isPending: boolean) => void }

function DeleteBody({
  actionLabel = 'Delete',
  alternative,
  close,
  content,
  description,
  isPending,
  items,
  onDelete,
  setPending,
  title,
}: DeleteBodyProps) {
  const [news, setNews] = useState<ReactNode>()
  // Undefined until an attempt fails. `isWithoutTrash` chooses the alert's words, the button's
  // label and whether the next attempt deletes for good.
  const [failure, setFailure] = useState<{ reason: string; isWithoutTrash: boolean }>()
  const remove = async () => {
    setPending(true)
    setFailure(undefined)
    try {
      // A plain variable, because the `news` state would still have its old value in this closure
      // after `onDelete` returns.
      let told: ReactNode
      // `failure` is the value from the render that made this function, so clearing the state
      // above doesn't change it. A first attempt passes false, and one after `NO_TRASH` passes
      // true.
      await onDelete(failure?.isWithoutTrash === true, (given) => {
        told = given
      })
      if (!told) return close()
      setNews(told)
      // The news waits for the person, so Escape has to work again.
      setPending(false)
    } catch (cause) {
      const isWithoutTrash = cause instanceof ORPCError && cause.code === 'NO_TRASH'
      // A missing trash leads to a question for the person, so it isn't logged as a failed
      // deletion.
      if (!isWithoutTrash) {
        toastServices().logger.error(FAILED, cause)
        recordShown(FAILED, FAILED_ADVICE)
      }
      setFailure({ reason: reasonOf(cause), isWithoutTrash })
      setPending(false)
    }
  }
  if (news) {
    return (
      <>
        <AlertDialogHeader>
          <AlertDialogTitle>Deleted</AlertDialogTitle>
        </AlertDialogHeader>
        <AlertDialogBody role="status">{news}</AlertDialogBody>
        <AlertDialogFooter>
          <AlertDialogCancel autoFocus>OK</AlertDialogCancel>
        </AlertDialogFooter>
      </>
    )
  }
  return (
    <>
      <AlertDialogHeader>
        <AlertDialogTitle>{title}</AlertDialogTitle>
        {description && <AlertDialogDescription>{description}</AlertDialogDescription>}
      </AlertDialogHeader>
      {(content || items?.length) && (
        <AlertDialogBody className="grid gap-3">
          {content}
          {items && items.length > 0 && (
            <ul className="grid gap-1 rounded-xl bg-muted px-3 py-2 wrap-anywhere">
              {items.map((item, index) => (
                <li key={typeof item === 'string' ? `${index} ${item}` : index}>{item}</li>
              ))}
            </ul>
          )}
        </AlertDialogBody>
      )}
      {failure && (
        <p className="text-destructive-ink" role="alert">
          {failure.isWithoutTrash
            ? `${failure.reason} You can only delete this for good. Then it can’t come back.`
            : [FAILED, failure.reason, FAILED_ADVICE].filter(Boolean).join(' ')}
        </p>
      )}
      <AlertDialogFooter>
        {isPending && <Progressing />}
        <AlertDialogCancel disabled={isPending}>Cancel</AlertDialogCancel>
        {alternative && (
          <AlertDialogCancel disabled={isPending} onClick={alternative.onSelect}>
            {alternative.label}
          </AlertDialogCancel>
        )}
        {/* A disabled button would lose the focus, and the person may need it to try again. So this one only looks disabled. */}
        <AlertDialogAction
          aria-disabled={isPending}
          className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
          onClick={(event) => {
            // The click must not close the dialog, because `remove` decides when that happens.
            event.preventDefault()
            // `aria-disabled` doesn't stop clicks, so without this check a second click would
            // start the deletion again while it runs.
            if (!isPending) void remove()
          }}
          variant="destructive"
        >
          {failure ? (failure.isWithoutTrash ? 'Delete for good' : 'Try again') : actionLabel}
        </AlertDialogAction>
      </AlertDialogFooter>
    </>
  )
}

function Progressing() {
  const [index, setIndex] = useState(0)
  useEffect(() => {
    // The index goes 0, 1, 2 and back to 0, so after 7.5 seconds “Deleting…” shows again. A slow
    // deletion never runs out of messages.
    const timer = setInterval(() => setIndex((current) => (current + 1) % PROGRESS_MESSAGES.length), MESSAGE_MS)
    return () => clearInterval(timer)
  }, [])
  return (
    <p
      className="order-last flex min-w-0 items-center gap-2 self-center text-muted-foreground @[40rem]:order-first @[40rem]:mr-auto"
      role="status"
    >
      <Spinner delay={0} />
      {PROGRESS_MESSAGES[index]}
    </p>
  )
}
