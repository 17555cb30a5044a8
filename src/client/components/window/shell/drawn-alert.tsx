import { useState } from 'react'
import type { ShownAlert } from '../../../../shared/window-commands.ts'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../ui/alert-dialog.tsx'

type OpenAlert = ShownAlert & { answer: (label: string) => void }

/** Puts the main process's questions over the whole window. `show` answers the label of the button that was chosen. */
export function useDrawnAlert() {
  const [alerts, setAlerts] = useState<readonly OpenAlert[]>([])
  const show = async (shown: ShownAlert) => {
    const { promise, resolve } = Promise.withResolvers<string>()
    setAlerts((open) => [...open, { ...shown, answer: resolve }])
    return promise
  }
  const [alert] = alerts
  const choose = (label: string) => {
    alert?.answer(label)
    setAlerts((open) => open.filter((one) => one !== alert))
  }
  return { show, drawn: alert && <DrawnAlert alert={alert} choose={choose} /> }
}

const DrawnAlert = ({ alert, choose }: { alert: OpenAlert; choose: (label: string) => void }) => (
  <AlertDialog onOpenChange={(isOpen) => !isOpen && choose(alert.dismissedAs)} open>
    <AlertDialogContent initialFocus={() => document.querySelector<HTMLElement>('[data-default-answer]') ?? true}>
      <AlertDialogHeader>
        <AlertDialogTitle>{alert.message}</AlertDialogTitle>
        {alert.detail && <AlertDialogDescription className="whitespace-pre-line">{alert.detail}</AlertDialogDescription>}
      </AlertDialogHeader>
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
