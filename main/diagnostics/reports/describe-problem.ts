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
/** What a problem's report weighs at most, as far as recent errors make the difference. */
const MAX_REPORT_BYTES = 4 * 1024 * 1024
const LOG_LINES = 30
/** One line of the log can have 64 KB. */
const LOG_TAIL_BYTES = 512 * 1024

type ProblemToDescribe = {
  /** Where it was met. */
  surface: string
  /** How an earlier run ended, which is what the report is about. */
  ended?: string
  /** Further lines of what was found. */
  found?: readonly string[]
  /** The error that the report is about. */
  lead?: ExceptionEvent
  /** Whose names are taken out; by default those known without asking. */
  people?: readonly Person[]
  version?: string
}

/** Where the rest of what a report says comes from. */
type ProblemSources = {
  events: readonly ExceptionEvent[]
  /** The end of the log, the oldest line first. */
  log: readonly string[]
  redactor: Pick<ReportRedactor, 'deep' | 'log' | 'text'>
}

/** What a report says of a problem, fit to leave the computer. What is shown of it is what goes. */
export function describeProblem(problem: ProblemToDescribe, given?: Partial<ProblemSources>): DescribedProblem {
  const steps = describing(problem, given)
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

/** The same for a person who waits, while the rest of the app goes on: many long errors take a while. */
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
  // The stack below a line can be longer than all that is shown, and the errors above have theirs.
  const last = (ended === undefined ? log : beforeThisRun(log)).filter((line) => !/^\s/.test(line)).slice(-LOG_LINES)
  const [first, end] = [redactor.text(head.join('\n')), last.length ? `\n\nLast log lines:\n${redactor.log(last.join('\n'))}` : '']

  const others = events.filter(({ fingerprint }) => fingerprint !== lead?.fingerprint).toSorted((one, other) => other.lastAt - one.lastAt)
  const described: ExceptionEvent[] = []
  let [middle, bytes] = ['', jsonBytes(first + end)]
  for (const event of [...(lead ? [lead] : []), ...others].slice(0, MAX_EVENTS)) {
    const isFirst = described.length === 0
    // No more goes than the text tells.
    const breadcrumbs = isFirst ? event.breadcrumbs.slice(-READABLE_BREADCRUMBS) : []
    const redacted = redactEvent(redactor, { ...event, breadcrumbs })
    const label = lead && isFirst ? 'The error:' : 'Another recent error:'
    const block = redactor.text(`\n\n${label}\n${formatExceptionEvent(redacted)}`)
    bytes += jsonBytes(block) + jsonBytes(redacted)
    // The older ones are left out.
    if (first.length + middle.length + block.length + end.length > MAX_DETAILS_LENGTH || bytes > MAX_REPORT_BYTES) break
    middle += block
    described.push(redacted)
    yield
  }
  return { details: startOfText(first + middle + end, MAX_DETAILS_LENGTH), events: described }
}

const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/** The log of the run that ended: this one has written to it since. */
function beforeThisRun(log: readonly string[]): readonly string[] {
  const own = log.findIndex((line) => {
    const at = Date.parse(/^\[([^\]]{10,40})\]/.exec(line)?.[1] ?? '')
    return at >= performance.timeOrigin
  })
  return own < 0 ? log : log.slice(0, own)
}
