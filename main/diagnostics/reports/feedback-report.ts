import { checkFeedbackImages, type FeedbackImageType } from '../../../src/shared/problem-reports/feedback-images.ts'
import { FEEDBACK_FILES } from '../../../src/shared/problem-reports/feedback-files.ts'
import type { FeedbackItem, Report } from '../../../src/shared/problem-reports/reports.ts'
import { jsonSize } from './feedback/feedback-item.ts'
import { ReportError, type FeedbackImage } from './send-report.ts'

const MAX_EVENTS = 20
const MAX_FILES = 200
/** The largest report text that the service accepts. */
const MAX_FEEDBACK_BYTES = 8 * 1024 * 1024

type Feedback = {
  title: string
  surface: string
  note?: string
  tag?: string
  items: readonly FeedbackItem[]
  /** Describes the captures among the pictures. */
  captures?: { content: string; path: string }
}

/**
 * Turns feedback into a report. If it is too large for the service, first the oldest lines of the app's log are removed, then the oldest
 * errors.
 */
export function feedbackReportInput({ captures, items, note, surface, tag, title }: Feedback, maxBytes = MAX_FEEDBACK_BYTES): Report {
  let files = [...items.flatMap((item) => item.files.map(({ content, path }) => ({ content, path }))), ...(captures ? [captures] : [])]
  let events = items
    .flatMap((item) => item.events ?? [])
    .toSorted((one, other) => other.lastAt - one.lastAt)
    .slice(0, MAX_EVENTS)
  const report = (): Report => ({
    automatic: false,
    ...(events.length && { events }),
    ...(files.length && { files }),
    kind: 'feedback',
    ...(note && { note }),
    surface,
    ...(tag !== undefined && { tag }),
    title,
  })
  const over = () => Buffer.byteLength(JSON.stringify(report())) - maxBytes

  let rest = over()
  if (rest > 0) {
    files = files.flatMap((file) => {
      if (file.path !== FEEDBACK_FILES.log) return [file]
      const content = withoutOldest(file.content, rest)
      return content ? [{ ...file, content }] : []
    })
    rest = over()
  }
  while (rest > 0 && events.length) {
    events = events.slice(0, -1)
    rest = over()
  }
  if (rest > 0 || files.length > MAX_FILES)
    throw new ReportError('This is more than one report can hold. Leave out the chat and try again.')
  return report()
}

/** Removes the first lines of a log until it is smaller by this many bytes of JSON. */
function withoutOldest(log: string, bytes: number): string {
  let [start, gone] = [0, 0]
  while (gone < bytes && start < log.length) {
    const end = log.indexOf('\n', start) + 1 || log.length
    gone += jsonSize(log.slice(start, end))
    start = end
  }
  return log.slice(start)
}

/** Checks the pictures that a window sent by the same rules as when they were attached. */
export async function readFeedbackImages(images: readonly { data: Blob; name: string }[]): Promise<FeedbackImage[]> {
  const read = await Promise.all(images.map(async ({ data, name }) => ({ bytes: new Uint8Array(await data.arrayBuffer()), name })))
  const { accepted, problems } = checkFeedbackImages(
    0,
    read.map(({ bytes, name }) => ({ bytes, head: bytes, name, size: bytes.length })),
  )
  if (problems.length) throw new ReportError(problems[0])
  return accepted.map(({ bytes, name, type }: { bytes: Uint8Array<ArrayBuffer>; name: string; type: FeedbackImageType }) => ({
    bytes,
    name,
    type,
  }))
}
