/*
 * Draws one question as an alert dialog that stays open until its owner removes it. A button, or
 * closing the dialog in another way, passes through `choose`, which gives the answer its form.
 * Questions from a page differ in two ways: the heading gets the first focus instead of a button,
 * and a guard is attached to the dialog.
 */
import { useRef, useState } from 'react'
import type { AlertAnswer, ShownAlert } from '../../../shared/window-commands.ts'
import { guardQuestion } from '../../kit/tools/question-guard.ts'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../kit/ui/alert-dialog.tsx'
import { Checkbox } from '../../kit/ui/checkbox.tsx'

type AskedAlertProps = {
  alert: ShownAlert
  /** Receives the label of the chosen button. If there is a checkbox, also whether it is ticked. */
  answer: (answer: string | AlertAnswer) => void
}

export function AskedAlert({ alert, answer }: AskedAlertProps) {
  // Starts unticked for a new question, because the owner gives the component a new key with it.
  const [isChecked, setChecked] = useState(false)
  const question = useRef<HTMLHeadingElement>(null)
  // Without a checkbox the answer is just 'Cancel', for example. With one that is unticked, it is
  // { button: 'Cancel', isChecked: false }.
  const choose = (button: string) => answer(alert.checkbox === undefined ? button : { button, isChecked })
  return (
    <AlertDialog onOpenChange={(isOpen) => !isOpen && choose(alert.dismissedAs)} open>
      <AlertDialogContent
        initialFocus={() => (alert.isFromPage ? question.current : document.querySelector<HTMLElement>('[data-default-answer]')) ?? true}
        ref={alert.isFromPage ? guardQuestion : undefined}
      >
        <AlertDialogHeader>
          <AlertDialogTitle className="outline-none" ref={question} tabIndex={-1}>
            {alert.message}
          </AlertDialogTitle>
          {alert.detail && <AlertDialogDescription className="whitespace-pre-line">{alert.detail}</AlertDialogDescription>}
        </AlertDialogHeader>
        {alert.checkbox !== undefined && (
          <label className="flex items-start gap-2 text-sm">
            <Checkbox checked={isChecked} className="mt-px" onCheckedChange={(next) => setChecked(next === true)} />
            {alert.checkbox}
          </label>
        )}
        <AlertDialogFooter>
          {alert.buttons.map((label) => (
            <AlertDialogAction
              data-default-answer={label === alert.defaultButton || undefined}
              key={label}
              onClick={(event) => {
                // The answer comes from `choose` alone, and the dialog goes when the owner drops
                // the alert.
                event.preventDefault()
                choose(label)
              }}
              // Return may choose the harmless option, which never gets the filled style.
              variant={label === alert.dismissedAs ? 'outline' : 'default'}
            >
              {label}
            </AlertDialogAction>
          ))}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
