import { useState } from 'react'
import type { AlertAnswer, ShownAlert } from '../../../shared/window-commands.ts'
import { late } from '../../kit/ui/late.tsx'
import { pauseInTyping } from '../../kit/keyboard-focus/person-writes.ts'

const AskedAlert = late(async () => (await import('./asked-alert.tsx')).AskedAlert)

type Answer = string | AlertAnswer
type OpenAlert = ShownAlert & { id: string; answer: (answer: Answer) => void }

/**
 * Shows questions from the main process above the whole window. `show` resolves to the label of the chosen button. If there is a checkbox,
 * also to whether it is ticked.
 */
export function useDrawnAlert() {
  const [alerts, setAlerts] = useState<readonly OpenAlert[]>([])
  const show = async (shown: ShownAlert) => {
    // A page may raise its question at any time.
    if (shown.isFromPage) await pauseInTyping()
    // A page that fills the screen would cover the question.
    if (document.fullscreenElement) await document.exitFullscreen().catch(() => {}) // It has already left.
    const { promise, resolve } = Promise.withResolvers<Answer>()
    setAlerts((open) => [...open, { ...shown, id: crypto.randomUUID(), answer: resolve }])
    return promise
  }
  const [alert] = alerts
  const choose = (answer: Answer) => {
    alert?.answer(answer)
    setAlerts((open) => open.filter((one) => one !== alert))
  }
  return { show, drawn: alert && <AskedAlert alert={alert} answer={choose} key={alert.id} /> }
}
