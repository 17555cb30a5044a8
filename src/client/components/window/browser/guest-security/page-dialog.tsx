/*
 * Shows a script's dialog on an OverPage card and sends the person's answer to the main process.
 * The card doesn't close itself: it goes when the guest's state has no dialog any more.
 */
import type { GuestDialog } from '@tesselwick/desktop/types/guests.ts'
import { useState } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { Button } from '../../../ui/button.tsx'
import { Input } from '../../../ui/input.tsx'
import { OverPage } from './over-page.tsx'

type PageDialogProps = { dialog: GuestDialog; layer: number; place: HTMLElement; targetId: BrowserTargetId; url: string }

/** A dialog from a page's script. The page is blocked until somebody answers. */
export function PageDialog({ dialog, layer, place, targetId, url }: PageDialogProps) {
  const { kind, message } = dialog
  // Starts with the text that the page suggests. Later changes of dialog.text aren't taken over
  // while this stays mounted.
  const [text, setText] = useState(dialog.text)
  const isLeaving = kind === 'beforeunload'
  const heading = isLeaving ? 'Leave this page?' : `${URL.parse(url)?.host || 'This page'} says`
  // Ignore an error, because an agent may already have answered.
  const answer = (isAccepted: boolean) =>
    void rpcClient.browser.guest.answerDialog.call({ targetId, isAccepted, ...(kind === 'prompt' && { text }) }).catch(() => {})
  // Escape accepts an alert, which has no other answer, and refuses the rest. data-first marks
  // what gets the keyboard: the text of a prompt, Stay when leaving, else OK. Enter on a leaving
  // question thus keeps the page.
  return (
    <OverPage
      isOwn={isLeaving}
      label={heading}
      layer={layer}
      onCancel={() => answer(kind === 'alert')}
      onSubmit={() => answer(true)}
      place={place}
      targetId={targetId}
    >
      <div className="grid gap-1">
        <h2 className="text-lg wrap-anywhere">{heading}</h2>
        <p className="max-h-60 overflow-y-auto text-base whitespace-pre-line wrap-anywhere text-soft-foreground">
          {isLeaving ? 'What you entered may not be saved.' : message}
        </p>
      </div>
      {kind === 'prompt' && (
        <Input aria-label={message || heading} data-first onChange={({ target }) => setText(target.value)} value={text} />
      )}
      <div className="flex justify-end gap-2">
        {kind !== 'alert' && (
          <Button data-first={isLeaving || undefined} onClick={() => answer(false)} size="sm" type="button" variant="outline">
            {isLeaving ? 'Stay' : 'Cancel'}
          </Button>
        )}
        <Button data-first={(kind !== 'prompt' && !isLeaving) || undefined} size="sm" type="submit" variant="brand">
          {isLeaving ? 'Leave' : 'OK'}
        </Button>
      </div>
    </OverPage>
  )
}
