import { arch, platform, release } from 'node:os'
import { setImmediate } from 'node:timers/promises'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import type { DescribedProblem } from '../../../src/shared/problem-reports/reports.ts'
import { getCaptureEnvironment } from '../exceptions/environment.ts'
import { listExceptionEvents } from '../exceptions/exception-store.ts'
import { formatExceptionEvent, READABLE_BREADCRUMBS } from '../exceptions/format-event.ts'
import { readLogLines } from './read-log-lines.ts'
import { reportRedactor } from './redaction/known-facts.ts'
import { redactEvent } from './redaction/redact-event.ts'
import type { Person, ReportRedactor } from './redaction/report-redactor.ts'

const MAX_EVENTS = 20
const MAX_DETAILS_LENGTH = 1_000_000
/** The maximum size of a problem's report. Recent errors are left out to stay below it. */
const MAX_REPORT_BYTES = 4 * 1024 * 1024
const LOG_LINES = 30
/** A single line of the log can take up to 64 KB. */
const LOG_TAIL_BYTES = 512 * 1024

type ProblemToDescribe = {
  /** Where in the app the problem occurred. */
  surface: string
  /** How an earlier run ended, if the report is about that. */
  ended?: string
  /** Further findings, one per line. */
  found?: readonly string[]
  /** The error that the report is about. */
  lead?: ExceptionEvent
  /** The people whose names are removed. By default, those known without a request. */
  people?: readonly Person[]
  version?: string
}

/** Where the rest of a report's content comes from. */
type ProblemSources = {
  events: readonly ExceptionEvent[]
  /** The end of the log, oldest line first. */
  log: readonly string[]
  redactor: Pick<ReportRedactor, 'deep' | 'log' | 'text'>
}

/** Describes a problem for a report, redacted so that it may leave the computer. Exactly what is shown to the person is sent. */
export function describeProblem(problem: ProblemToDescribe, given?: Partial<ProblemSources>): DescribedProblem {
  const steps = describing(problem, given)
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

/** Like `describeProblem`, but lets the rest of the app run in between, since many long errors take a while. */
export async function describeProblemBetween(problem: ProblemToDescribe): Promise<DescribedProblem> {
  const steps = describing(problem)
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
    await setImmediate()
  }
}

function* describing(problem: ProblemToDescribe, given: Partial<ProblemSources> = {}): Generator<void, DescribedProblem, void> {
  const { ended, found = [], lead, surface, version = getCaptureEnvironment().app.version } = problem
  const {
    events = listExceptionEvents(),
    log = readLogLines(LOG_TAIL_BYTES),
    redactor = reportRedactor({ people: problem.people }),
  } = given
  const head = [
    `appVersion: ${version}`,
    `platform: ${platform()} ${release()} ${arch()}`,
    `surface: ${surface}`,
    ...(ended === undefined ? [] : [`ended: ${ended}`]),
    ...found,
  ]
  // Leave out stacks: one can be longer than the whole excerpt, and the errors above already contain theirs.
  const last = (ended === undefined ? log : beforeThisRun(log)).filter((line) => !/^\s/.test(line)).slice(-LOG_LINES)
  const [first, end] = [redactor.text(head.join('\n')), last.length ? `\n\nLast log lines:\n${redactor.log(last.join('\n'))}` : '']

  const others = events.filter(({ fingerprint }) => fingerprint !== lead?.fingerprint).toSorted((one, other) => other.lastAt - one.lastAt)
  const described: ExceptionEvent[] = []
  let [middle, bytes] = ['', jsonBytes(first + end)]
  for (const event of [...(lead ? [lead] : []), ...others].slice(0, MAX_EVENTS)) {
    const isFirst = described.length === 0
    // Send no more breadcrumbs than the text shows.
    const breadcrumbs = isFirst ? event.breadcrumbs.slice(-READABLE_BREADCRUMBS) : []
    const redacted = redactEvent(redactor, { ...event, breadcrumbs })
    const label = lead && isFirst ? 'The error:' : 'Another recent error:'
    const block = redactor.text(`\n\n${label}\n${formatExceptionEvent(redacted)}`)
    bytes += jsonBytes(block) + jsonBytes(redacted)
    if (first.length + middle.length + block.length + end.length > MAX_DETAILS_LENGTH || bytes > MAX_REPORT_BYTES) break
    middle += block
    described.push(redacted)
    yield
  }
  return { details: startOfText(first + middle + end, MAX_DETAILS_LENGTH), events: described }
}

const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/** The log of the run that ended, without the lines that this run has written since. */
function beforeThisRun(log: readonly string[]): readonly string[] {
  const own = log.findIndex((line) => {
    const at = Date.parse(/^\[([^\]]{10,40})\]/.exec(line)?.[1] ?? '')
    return at >= performance.timeOrigin
  })
  return own < 0 ? log : log.slice(0, own)
}
