/*
 * Follows the stream of install questions and shows the current one as a dialog. An asked question
 * first waits for a pause in typing and is then put into state, which opens the dialog. It closes
 * when the person answers here, or when the stream reports that the question is settled. Only an
 * answer given here is sent to the main process.
 */
import { useEffect, useRef, useState } from 'react'
import type { ExtensionQuestion, ExtensionQuestionNews } from '../../../../shared/browser/extensions.ts'
import { pauseInTyping } from '../../../kit/keyboard-focus/person-writes.ts'
import { guardQuestion } from '../../../kit/tools/question-guard.ts'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { followStream } from '../../../common/base/rpc/follow-stream.ts'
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
} from '../../../kit/ui/alert-dialog.tsx'
import { act } from './act.ts'
import { ExtensionIcon } from './extension-icon.tsx'

/**
 * Asks the person before an extension is added, or before it gets more permissions. Every window shows the question, and the first answer
 * counts.
 */
export function ExtensionInstallModal() {
  const [question, setQuestion] = useState<ExtensionQuestion | null>(null)
  // The heading takes the focus at first, so that no button has it when the dialog opens. Its
  // tabIndex of -1 lets code focus it without making it a stop for the Tab key.
  const title = useRef<HTMLHeadingElement>(null)
  useEffect(() => {
    // Ends the stream on unmount and also tells a question that is still waiting not to open.
    const closed = new AbortController()
    /** Waits until the person doesn't type, because it takes the keyboard. */
    let next: ExtensionQuestion | undefined
    async function ask(asked: ExtensionQuestion) {
      next = asked
      await pauseInTyping()
      // During the wait a newer question may have replaced this one, or its settlement may have
      // cleared next. If question one is settled while the person still types, next is undefined
      // here and the dialog never opens.
      if (next === asked && !closed.signal.aborted) setQuestion(asked)
    }
    void followStream({
      subscribe: (signal) => rpcClient.browserExtensions.events.installAsks.call(undefined, { signal }),
      take(news: ExtensionQuestionNews) {
        if (news.type === 'asked') return void ask(news.question)
        if (next?.askId === news.askId) next = undefined
        // The ids are compared so that late news about question one can't close question two. The
        // updater form is needed because this effect runs once and would otherwise see only the
        // initial null.
        setQuestion((open) => (open?.askId === news.askId ? null : open))
      },
      signal: closed.signal,
    })
    return () => closed.abort()
  }, [])
  // The dialog is drawn from content, since question is already null while it closes.
  const { content, onExitComplete } = useDeferredModalState(question)
  function answer(allow: boolean) {
    // Once an answer has cleared the question, a close reported afterwards sends nothing more.
    if (!question) return
    act(rpcClient.browserExtensions.answerInstall.call({ allow, askId: question.askId }), 'Couldn’t answer')
    // Closes at once, without waiting for the call. If the call fails, the person sees a toast,
    // and the dialog stays closed.
    setQuestion(null)
  }
  // A close that the dialog reports itself, such as by the Escape key, counts as a no.
  return (
    <AlertDialog onOpenChange={(isOpen) => !isOpen && answer(false)} open={question !== null}>
      {content && (
        <AlertDialogContent initialFocus={title} onExitComplete={onExitComplete} ref={guardQuestion}>
          <AlertDialogHeader>
            <ExtensionIcon className="mb-2 size-8 @max-[40rem]:mx-auto" extension={content} />
            <AlertDialogTitle className="outline-none" ref={title} tabIndex={-1}>
              {content.kind === 'add' ? `Add “${content.name}”?` : `Let “${content.name}” do more?`}
            </AlertDialogTitle>
            <AlertDialogDescription>
              {content.lines.length ? 'In the in-app browser it could:' : 'It doesn’t ask for access to anything of yours.'}
            </AlertDialogDescription>
          </AlertDialogHeader>
          {content.lines.length > 0 && (
            <AlertDialogBody>
              <ul className="grid list-disc gap-1 pl-5 text-base wrap-anywhere marker:text-muted-foreground">
                {content.lines.map((line) => (
                  <li key={line}>{line}</li>
                ))}
              </ul>
            </AlertDialogBody>
          )}
          <AlertDialogFooter>
            <AlertDialogCancel>Cancel</AlertDialogCancel>
            <AlertDialogAction
              onClick={(event) => {
                // If the dialog closed by itself, that would count as a no.
                event.preventDefault()
                answer(true)
              }}
              variant="brand"
            >
              {content.kind === 'add' ? 'Add' : 'Allow'}
            </AlertDialogAction>
          </AlertDialogFooter>
        </AlertDialogContent>
      )}
    </AlertDialog>
  )
}
