/*
 * Passes a window's hangs through the gate to the exception store. A hang may be announced
 * repeatedly, so a flag kept for each watched window lets only the first through until the window
 * answers.
 */
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { FaultGate } from './fault-gate.ts'
import { recordFault } from './record-fault.ts'

const NAME = 'RendererUnresponsive'
const MESSAGE = 'A window stopped responding'

/** Records each hang of a window's page, with the place where its script is busy. */
export function watchUnresponsive(gate: FaultGate, window: Pick<AppWindow, 'id' | 'on'>): void {
  let isHung = false
  window.on('answering', () => (isHung = false))
  window.on('hung', ({ stack: calls, stackMs }) => {
    if (isHung) return
    isHung = true
    // Laid out like an Error's stack, header first, so that frames can be read from it.
    const stack = `${NAME}: ${MESSAGE}${calls ? `\n${calls}` : ' (the page gave no script stack)'}`
    const line = `unresponsive ${window.id}\n${stack}`
    recordFault(gate, {
      name: NAME,
      message: MESSAGE,
      stack,
      line,
      context: { mechanism: 'unresponsive', data: { stackMs, webContents: window.id } },
    })
  })
}
