import type { GuestBinder } from '../../guests/guest-binders.ts'
import { faultGate } from './fault-gate.ts'
import { logProcessGone } from './process-gone.ts'

/** Records when the process of a page of the web ends. Of its address only the host is kept. */
export const watchPage: GuestBinder = ({ guest }) => {
  guest.on('crashed', (end) => {
    const host = URL.parse(guest.state().address)?.host ?? ''
    const line = `The process of a page of ${host || 'no site'} ended (${end.reason}, ${end.exitCode})`
    logProcessGone(faultGate, end, { line, type: 'PageGone', value: 'The process of a browser page ended', data: { host } })
  })
}
