import { rpcClient } from '../base/rpc/client.ts'
import { describeReport, problemReportOf } from './describe.ts'
import { errorReport } from './requests.ts'

/** Errors that have been reported, or are being sent. A screen that renders again shows the same error object. */
const reported = new WeakSet<object>()
const asObject = (error: unknown) => (typeof error === 'object' && error !== null ? error : undefined)

/** Records that the person sends a report about an error themselves. */
export function noteReported(error: unknown): void {
  const object = asObject(error)
  if (object) reported.add(object)
}

/** Sends an error automatically. The caller must have checked that the person has agreed to this. Returns whether the error was sent. */
export async function sendAutomatically(error: unknown, surface: string): Promise<boolean> {
  const object = asObject(error)
  if (object && reported.has(object)) return false
  noteReported(error)
  try {
    const request = errorReport({ error, surface })
    await rpcClient.problems.send.call({ report: { ...problemReportOf(request, await describeReport(request)), automatic: true } })
    return true
  } catch {
    // The person can still send the report by hand.
    if (object) reported.delete(object)
    return false
  }
}

/** Sends an error that no screen shows, if the person has agreed to automatic reports. */
export async function sendIfWanted(error: unknown, surface: string): Promise<void> {
  const { sendErrorReportsAutomatically } = await rpcClient.preferences.get.call()
  if (sendErrorReportsAutomatically) await sendAutomatically(error, surface)
}
