import { z } from 'zod'
import type { FeedbackImageType } from '../../../src/shared/problem-reports/feedback-images.ts'
import type { Report } from '../../../src/shared/problem-reports/reports.ts'
import { logger } from '../../base/logger.ts'
import { platformServices } from '../../platform/services.ts'
import { getPlatformApiHeaders } from '../../platform/headers.ts'
import { RPC_LINK } from '../../platform/platform-fetch.ts'
import { readJson } from '../../platform/requests/read-json.ts'

/** Leaves time to upload pictures over a slow connection. */
const SEND_LIMIT_MS = 5 * 60_000
const AnswerSchema = z.object({ id: z.string().max(200) })

export type FeedbackImage = { bytes: Uint8Array<ArrayBuffer>; name: string; type: FeedbackImageType }

/** Why a report wasn't sent, worded for the person. */
export class ReportError extends Error {
  override readonly name = 'ReportError'
}

/**
 * Sends a report, which must already be redacted, and returns its id with the app's makers. If the person is signed in, it is sent from
 * their account, so that the makers can reply.
 */
export async function sendReport(report: Report, images: readonly FeedbackImage[] = []): Promise<string> {
  const base = platformServices().apiBaseUrl()
  // Windows check this too, and save the report as a file instead.
  if (!base) throw new ReportError('This version of Tesselwick has nowhere to send reports.')
  const { body, headers } = reportRequestBody(JSON.stringify(report), images)
  let answer: Response
  try {
    answer = await RPC_LINK.fetch(new URL('/reports', base).href, {
      method: 'POST',
      body,
      credentials: 'omit',
      headers,
      // Don't follow redirects: neither the report nor the token may go anywhere else.
      redirect: 'manual',
      signal: AbortSignal.timeout(SEND_LIMIT_MS),
    })
  } catch (cause) {
    throw new ReportError('We couldn’t be reached, so it didn’t send. Check your connection and try again.', { cause })
  }
  if (!answer.ok) {
    await answer.body?.cancel()
    throw new ReportError(
      answer.status === 429
        ? 'Too many reports were sent just now. Try again in a minute.'
        : `The report wasn’t accepted (${answer.status}).`,
    )
  }
  const { id } = AnswerSchema.parse(await readJson(answer))
  logger.info(`Sent ${report.kind} report ${id} from ${report.surface}`)
  return id
}

/** The body of a report's request: only the text or, with pictures, a form that contains both. */
function reportRequestBody(text: string, images: readonly FeedbackImage[]): { body: string | FormData; headers: Record<string, string> } {
  const headers = getPlatformApiHeaders()
  if (!images.length) return { body: text, headers: { ...headers, 'content-type': 'application/json' } }
  const form = new FormData()
  form.append('report', text)
  for (const { bytes, name, type } of images) form.append('image', new Blob([bytes], { type }), name)
  return { body: form, headers }
}
