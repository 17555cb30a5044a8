import { useState } from 'react'
import type { AlertAnswer, ShownAlert } from '../../../../shared/window-commands.ts'
import { late } from '../../late.tsx'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../ui/alert-dialog.tsx'

const Checkbox = late(async () => (await import('../../ui/checkbox.tsx')).Checkbox)

type Answer = string | AlertAnswer
type OpenAlert = ShownAlert & { id: string; answer: (answer: Answer) => void }

/**
 * Puts the main process's questions over the whole window. `show` answers the label of the button that was chosen, and with a box
 * whether it is ticked.
 */
export function useDrawnAlert() {
  const [alerts, setAlerts] = useState<readonly OpenAlert[]>([])
  const show = async (shown: ShownAlert) => {
    const { promise, resolve } = Promise.withResolvers<Answer>()
    setAlerts((open) => [...open, { ...shown, id: crypto.randomUUID(), answer: resolve }])
    return promise
  }
  const [alert] = alerts
  const choose = (answer: Answer) => {
    alert?.answer(answer)
    setAlerts((open) => open.filter((one) => one !== alert))
  }
  return { show, drawn: alert && <DrawnAlert alert={alert} choose={choose} key={alert.id} /> }
}

function DrawnAlert({ alert, choose: answer }: { alert: OpenAlert; choose: (answer: Answer) => void }) {
  const [isChecked, setChecked] = useState(false)
  const choose = (button: string) => answer(alert.checkbox === undefined ? button : { button, isChecked })
  return (
    <AlertDialog onOpenChange={(isOpen) => !isOpen && choose(alert.dismissedAs)} open>
      <AlertDialogContent initialFocus={() => document.querySelector<HTMLElement>('[data-default-answer]') ?? true}>
        <AlertDialogHeader>
          <AlertDialogTitle>{alert.message}</AlertDialogTitle>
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
                event.preventDefault()
                choose(label)
              }}
              // What Return chooses may be the harmless way back, which is never the filled one.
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
