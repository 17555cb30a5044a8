import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { Capture } from '../../../shared/captures.ts'
import type { ExceptionEvent } from '../../../shared/problem-reports/exception-event.ts'
import type { PendingProblem, Report } from '../../../shared/problem-reports/reports.ts'

/** Something that went wrong and that the person may tell the makers of. */
export type ProblemRequest = {
  kind: Exclude<Report['kind'], 'feedback'>
  /** Where the report comes from: a screen, the condition that was found, or how an earlier run ended. */
  surface: string
  dialogTitle: string
  intro: string
  noteLabel: string
  /** Whether the dialog offers to send such reports without asking from now on. */
  offerAlwaysSend: boolean
  reportTitle: string
  /** The comments have the keyboard as the dialog opens. */
  focusNote?: boolean
  onSent?: () => void
  /** The error that was shown; anything can be thrown, also nothing. */
  error?: unknown
  /** What the app found wrong. */
  condition?: 'sandbox-off'
  /** A problem of an earlier run was described as it was found. */
  details?: string
  events?: ExceptionEvent[]
  fingerprint?: string
  /** The waiting problem that the report answers. */
  pending?: string
}

/** A note to the makers, with what the person chooses to send along. */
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

/** For something that the app found wrong by itself. What the person has to say of it is worth the most. */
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

/** For a crash or a hang of an earlier run. */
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

/** The first line of what an error says, under its type's name. */
function errorTitle(thrown: unknown): string {
  const error: unknown = Array.isArray(thrown) ? thrown.find((one) => one !== undefined && one !== null) : thrown
  const said = error instanceof Error ? `${error.name}: ${error.message}` : typeof error === 'string' ? error : 'Unknown error'
  return startOfText(said.trim().split(/[\r\n]/, 1)[0], MAX_TITLE_LENGTH) || 'Unknown error'
}
