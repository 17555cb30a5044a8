import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { Capture } from '../../../shared/captures.ts'
import type { ExceptionEvent } from '../../../shared/problem-reports/exception-event.ts'
import type { PendingProblem, Report } from '../../../shared/problem-reports/reports.ts'

/** A problem that the person may report to the developers. */
export type ProblemRequest = {
  kind: Exclude<Report['kind'], 'feedback'>
  /** The origin of the report: a screen, the condition that was found, or how an earlier run ended. */
  surface: string
  dialogTitle: string
  intro: string
  noteLabel: string
  /** Whether the dialog offers to send such reports automatically from now on. */
  offerAlwaysSend: boolean
  reportTitle: string
  /** The comment field has the focus when the dialog opens. */
  focusNote?: boolean
  onSent?: () => void
  /** The error that was shown. Anything can be thrown, even undefined. */
  error?: unknown
  /** A condition that the app itself detected. */
  condition?: 'sandbox-off'
  /** The description of a problem in an earlier run, written when it was found. */
  details?: string
  events?: ExceptionEvent[]
  fingerprint?: string
  /** The id of the waiting problem that this report is about. */
  pending?: string
}

/** Feedback to the developers, with what the person chooses to send with it. */
export type FeedbackRequest = {
  kind: 'feedback'
  surface: string
  chatId?: string
  tag?: string
  writeup?: { title: string; text: string }
  captures?: readonly Capture[]
  onSent?: () => void
}

export const feedbackReport = (request: Omit<FeedbackRequest, 'kind'>): FeedbackRequest => ({ kind: 'feedback', ...request })

export type ReportRequest = ProblemRequest | FeedbackRequest

const MAX_TITLE_LENGTH = 300
const SEND_A_REPORT = { dialogTitle: 'Send a report', noteLabel: 'Comments' }
const WITH_LOG = 'version numbers, recent errors and the app’s log, which can name your files and chats.'

type Asked = { onSent?: () => void }

export const errorReport = ({ error, onSent, surface }: Asked & { error: unknown; surface: string }): ProblemRequest => ({
  ...SEND_A_REPORT,
  kind: 'error',
  surface,
  intro: `It includes the error, ${WITH_LOG}`,
  offerAlwaysSend: true,
  reportTitle: errorTitle(error),
  onSent,
  error,
})

/** Creates the report of a condition that the app itself detected. Here, the person's own comment matters most. */
export const conditionReport = ({
  condition,
  onSent,
  title,
}: Asked & Required<Pick<ProblemRequest, 'condition'>> & { title: string }): ProblemRequest => ({
  ...SEND_A_REPORT,
  kind: 'error',
  surface: condition,
  intro: `It includes what Tesselwick found, ${WITH_LOG}`,
  offerAlwaysSend: false,
  reportTitle: title,
  focusNote: true,
  onSent,
  condition,
})

const ENDINGS = {
  crash: {
    dialogTitle: 'Tesselwick quit unexpectedly',
    intro: 'It includes the crash, version numbers, recent errors and the end of the app’s log. No chats are included.',
  },
  hang: {
    dialogTitle: 'Tesselwick didn’t close properly',
    intro:
      'It probably stopped responding and was quit. The report includes version numbers, recent errors and the end of the app’s log. No chats are included.',
  },
}

/** Creates the report of a crash or a hang in an earlier run. */
export const pendingProblemReport = ({ details, events = [], fingerprint, kind, title }: PendingProblem): ProblemRequest => ({
  ...SEND_A_REPORT,
  ...ENDINGS[kind],
  kind,
  surface: kind,
  offerAlwaysSend: true,
  reportTitle: title,
  details,
  events,
  fingerprint,
  pending: fingerprint,
})

/** Returns an error's type and the first line of its message. */
function errorTitle(thrown: unknown): string {
  const error: unknown = Array.isArray(thrown) ? thrown.find((one) => one !== undefined && one !== null) : thrown
  const said = error instanceof Error ? `${error.name}: ${error.message}` : typeof error === 'string' ? error : 'Unknown error'
  return startOfText(said.trim().split(/[\r\n]/, 1)[0], MAX_TITLE_LENGTH) || 'Unknown error'
}
