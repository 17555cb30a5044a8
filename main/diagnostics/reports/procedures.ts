import { setImmediate } from 'node:timers/promises'
import { withoutChatWords } from '@tesselwick/shared/chat-words.ts'
import { z } from 'zod'
import { CaptureMetaSchema, type CaptureMeta } from '../../../src/shared/captures.ts'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { FeedbackItemSchema, ReportSchema, type Report } from '../../../src/shared/problem-reports/reports.ts'
import { logger } from '../../base/logger.ts'
import { machinePreferencesIn, workspacePreferences } from '../../base/preferences.ts'
import { procedure, type ErrorMakers } from '../../base/procedures.ts'
import { capturesReportFile } from '../captures/capture-words.ts'
import { describeCondition } from '../../notices/list-notices.ts'
import { listExceptionEvents } from '../exceptions/exception-store.ts'
import { clearPendingProblem } from '../pending-problems/problems-store.ts'
import { describeProblemBetween } from './describe-problem.ts'
import { feedbackReportInput, readFeedbackImages } from './feedback-report.ts'
import { describeFeedback } from './feedback/describe-feedback.ts'
import { redactEvent } from './redaction/redact-event.ts'
import { reportRedactor } from './redaction/known-facts.ts'
import { knownSecrets } from './redaction/known-secrets.ts'
import { createReportRedactor } from './redaction/report-redactor.ts'
import { signedInPeople } from './redaction/signed-in-people.ts'
import { readLogTail, saveLogCopy, saveReport, type AskWhere } from './save-report.ts'
import { ReportError, sendReport } from './send-report.ts'
import { openWithHere } from '../../files/open-with/open-with-here.ts'

type ReportServices = {
  /** The system's dialogs. Undefined while there is no desktop. */
  system: () => AskWhere | undefined
  /** The folder with this computer's settings. */
  userDataDir: () => string
}

const ProblemReportSchema = ReportSchema.omit({ files: true, tag: true })
const SendSchema = z.object({
  report: ProblemReportSchema,
  /** The pending problem that this report is about. */
  pending: z.string().optional(),
})
const CapturesSchema = z.array(z.object({ image: z.string(), meta: CaptureMetaSchema }))
const FeedbackSchema = z.object({
  title: z.string(),
  surface: z.string(),
  items: z.array(FeedbackItemSchema),
  images: z.array(z.object({ data: z.instanceof(Blob), name: z.string() })),
  note: z.string().optional(),
  tag: z.string().optional(),
  captures: CapturesSchema.optional(),
})

/** The procedures by which windows prepare reports to the app's makers, show them and send them. */
export function reportProcedures({ system, userDataDir }: ReportServices) {
  const sendAutomatically = (isOn: boolean) => machinePreferencesIn(userDataDir()).change({ sendErrorReportsAutomatically: isOn })
  const dialogs = () => {
    const own = system()
    if (!own) throw new ReportError('Files can’t be saved yet.')
    return own
  }
  return {
    describe: procedure
      .input(z.object({ condition: z.enum(['sandbox-off']).optional(), exception: z.string().optional(), surface: z.string() }))
      .handler(async ({ input: { condition, exception, surface } }) => {
        const { people } = await signedInPeople()
        const lead = exception === undefined ? undefined : listExceptionEvents().find(({ fingerprint }) => fingerprint === exception)
        const { fingerprint, lines } = condition ? describeCondition(condition) : { fingerprint: lead?.fingerprint, lines: [] }
        return { ...(await describeProblemBetween({ found: lines, lead, people, surface })), fingerprint }
      }),
    describeFeedback: procedure
      .input(z.object({ chatId: z.string().optional() }))
      .handler(({ input, signal }) => describeFeedback(input.chatId, signal)),
    /** What feedback says about the captures among its pictures. */
    describeCaptures: procedure.input(z.object({ captures: CapturesSchema })).handler(({ input }) => describeCaptures(input.captures)),
    send: procedure
      .input(SendSchema.extend({ alwaysSend: z.boolean().optional() }))
      .handler(({ errors, input: { alwaysSend, pending, report } }) =>
        inWords(errors, async () => {
          // The setting is saved even if sending this report fails.
          if (alwaysSend) sendAutomatically(true)
          await sendReport(await redactedAgain(report))
          if (pending !== undefined) clearPendingProblem(pending)
        }),
      ),
    /** Saves the report as a file. Null if the person cancels. */
    save: procedure.input(SendSchema).handler(({ errors, input: { pending, report } }) =>
      inWords(errors, async () => {
        const file = await saveReport(await redactedAgain(report), [], dialogs())
        if (file && pending !== undefined) clearPendingProblem(pending)
        return file ? { path: file } : null
      }),
    ),
    sendFeedback: procedure.input(FeedbackSchema).handler(({ errors, input }) =>
      inWords(errors, async () => {
        const { images, report } = await takeFeedback(input)
        return { id: await sendReport(report, images) }
      }),
    ),
    /** Saves the feedback as a file. Null if the person cancels. */
    saveFeedback: procedure.input(FeedbackSchema).handler(({ errors, input }) =>
      inWords(errors, async () => {
        const { images, report } = await takeFeedback(input)
        const file = await saveReport(report, images, dialogs())
        return file ? { path: file } : null
      }),
    ),
    setSendAutomatically: procedure.input(z.object({ enabled: z.boolean() })).handler(({ input }) => sendAutomatically(input.enabled)),
    setOfferFeedback: procedure
      .input(z.object({ enabled: z.boolean() }))
      .handler(({ input }) => workspacePreferences().change({ offerFeedback: input.enabled })),
    /** The program with which a saved report can be sent. Null if no program handles email. */
    mailTarget: procedure.handler(async () => (await mailTarget(userDataDir())) ?? null),
    /** The end of the app's log, or null if there is none. */
    logTail: procedure.handler(() => readLogTail() ?? null),
    saveLog: procedure.handler(({ errors }) => inWords(errors, async () => saveLogCopy(dialogs()))),
  }
}

/** Captures name the chat that they show. */
async function describeCaptures(captures: z.infer<typeof CapturesSchema>) {
  const { people } = await signedInPeople()
  const { deep } = reportRedactor({ chatIds: [], people })
  return capturesReportFile(captures.map(({ image, meta }) => ({ image, meta: deep(meta) as CaptureMeta })))
}

async function takeFeedback({ captures, images, ...feedback }: z.infer<typeof FeedbackSchema>) {
  const taken = captures?.length ? await describeCaptures(captures) : undefined
  // An agent or a failed request wrote these texts, and the window doesn't know the app's own keys. The person's note stays as they wrote
  // it.
  const { text } = createReportRedactor({ people: [], computers: [], chatIds: [], secrets: knownSecrets() })
  const items = feedback.items.map((item) =>
    item.kind === 'writeup' ? { ...item, files: item.files.map((file) => ({ ...file, content: text(file.content) })) } : item,
  )
  const report = feedbackReportInput({ ...feedback, captures: taken, items, title: text(feedback.title) })
  return { images: await readFeedbackImages(images), report }
}

/** Redacts a report again, since the account may have become known after it was described. What was already removed stays as it is. */
async function redactedAgain(report: Report): Promise<Report> {
  const { people, unknownAccount } = await signedInPeople()
  if (report.automatic && unknownAccount) {
    logger.info('Holding reports back until the account is known')
    throw new ReportError('Whose account this is isn’t known yet.')
  }
  const redactor = reportRedactor({ people })
  const events: ExceptionEvent[] = []
  for (const event of report.events ?? []) {
    events.push(redactEvent(redactor, event))
    // Lets the rest of the app run between long errors.
    await setImmediate()
  }
  return {
    ...report,
    title: redactor.text(withoutChatWords(report.title)),
    ...(report.details !== undefined && { details: redactor.text(report.details) }),
    ...(report.events && { events }),
  }
}

async function inWords<Answer>(errors: ErrorMakers, work: () => Promise<Answer>): Promise<Answer> {
  try {
    return await work()
  } catch (cause) {
    throw cause instanceof ReportError ? errors.UNKNOWN({ message: cause.message, cause }) : cause
  }
}

/** The program that handles email on this computer, if any. */
async function mailTarget(userDataDir: string): Promise<{ name: string; iconUrl: string | null } | undefined> {
  const { appName, iconUrl } = await openWithHere(userDataDir).openWith.programFor({ scheme: 'mailto' })
  return appName === null ? undefined : { name: appName, iconUrl }
}
