import { rpcClient } from '../../rpc/client.ts'
import { describeReport, reportOf } from './describe.ts'
import { errorReport } from './requests.ts'

/** Errors that went to the makers, or are on their way. A screen that is drawn anew shows the same error again. */
const reported = new WeakSet<object>()
const asObject = (error: unknown) => (typeof error === 'object' && error !== null ? error : undefined)

/** Notes that the person sends a report about an error themselves. */
export function noteReported(error: unknown): void {
  const object = asObject(error)
  if (object) reported.add(object)
}

/** Sends an error as the person has chosen for all of them. Answers whether it went; the caller has asked for their choice. */
export async function sendAutomatically(error: unknown, surface: string): Promise<boolean> {
  const object = asObject(error)
  if (object && reported.has(object)) return false
  noteReported(error)
  try {
    const request = errorReport({ error, surface })
    await rpcClient.problems.send.call({ report: { ...reportOf(request, await describeReport(request)), automatic: true } })
    return true
  } catch {
    // It stays where the person can send it by hand.
    if (object) reported.delete(object)
    return false
  }
}

/** The same for an error that no screen shows. */
export async function sendIfWanted(error: unknown, surface: string): Promise<void> {
  const { sendErrorReportsAutomatically } = await rpcClient.preferences.get.call()
  if (sendErrorReportsAutomatically) await sendAutomatically(error, surface)
}
