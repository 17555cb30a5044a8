import { CLOSED_PORT_TO_REPORT_KEY } from '../rpc/closed-port.ts'
import { captureException } from './exception-capture/capture.ts'

/** After a reload for a closed port: records the loss once, and hands it to `send`, which asks whether the person sends reports. */
export async function reportClosedRPCPort(send?: (error: Error) => Promise<void>): Promise<void> {
  if (sessionStorage.getItem(CLOSED_PORT_TO_REPORT_KEY) === null) return
  // First, so that a failure below never brings a second report.
  sessionStorage.removeItem(CLOSED_PORT_TO_REPORT_KEY)
  const error = new Error("The window's RPC port closed under it; the window reloaded")
  captureException(error)
  await send?.(error)
}
