import { arch, platform, release, version } from 'node:os'
import { FEEDBACK_FILES } from '../../../../src/shared/problem-reports/feedback-files.ts'
import type { ExceptionEvent } from '../../../../src/shared/problem-reports/exception-event.ts'
import type { FeedbackItem, TrimmedChat } from '../../../../src/shared/problem-reports/reports.ts'
import { OS_CONVENTIONS, osOf } from '../../../../src/shared/os-conventions.ts'
import type { ReportRedactor } from '../redaction/report-redactor.ts'
import { redactEvent } from '../redaction/redact-event.ts'
import { feedbackItem } from './feedback-item.ts'

const MOST_EVENTS = 20
const EVENT_BREADCRUMBS = 20
const LOG_AGE_MS = 24 * 60 * 60_000

export type ToDiagnose = {
  app: { packaged: boolean; version: string }
  events: readonly ExceptionEvent[]
  locale: string
  /** The lines at the end of the app's log. */
  log: readonly string[]
  versions: Readonly<Record<string, string>>
}
type AboutChat = { id: string; startedWith?: string; trimmed?: TrimmedChat }

/** Describes the app, the computer, recent errors and the end of the log. */
export function diagnosticsItem(
  { app, events, locale, log, versions }: ToDiagnose,
  chat: AboutChat | undefined,
  redactor: ReportRedactor,
  now = Date.now(),
): FeedbackItem {
  const about = {
    app: { version: app.version, packaged: app.packaged },
    ...(chat && {
      chat: { id: redactor.text(chat.id), startedWith: chat.startedWith ?? null, ...(chat.trimmed && { trimmed: chat.trimmed }) },
    }),
    locale,
    os: { arch: arch(), platform: platform(), release: release(), version: version() },
    versions,
  }
  const latest = events.toSorted((one, other) => other.lastAt - one.lastAt).slice(0, MOST_EVENTS)
  const recent = linesSince(log, now - LOG_AGE_MS)
  return feedbackItem({
    id: 'diagnostics',
    kind: 'diagnostics',
    label: 'Diagnostics',
    ...(latest.length && {
      events: latest.map((event) => redactEvent(redactor, { ...event, breadcrumbs: event.breadcrumbs.slice(-EVENT_BREADCRUMBS) })),
    }),
    files: [
      {
        content: JSON.stringify(about, null, 2),
        label: `About ${OS_CONVENTIONS[osOf(platform())].thisComputer} and app`,
        path: FEEDBACK_FILES.about,
      },
      ...(recent.length ? [{ content: redactor.log(`${recent.join('\n')}\n`), label: 'App log', path: FEEDBACK_FILES.log }] : []),
    ],
  })
}

/** Lines without a time belong to the message before them. */
function linesSince(lines: readonly string[], since: number): string[] {
  const first = lines.findIndex((line) => {
    const stamp = /^\[(\d{4}-[^\]]{5,30})\]/.exec(line)?.[1]
    return stamp !== undefined && Date.parse(stamp) >= since
  })
  return first < 0 ? [] : lines.slice(first)
}
