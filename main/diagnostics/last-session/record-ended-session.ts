import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { osConventionsFor } from '../../../src/shared/os-conventions.ts'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import type { DescribedProblem, PendingProblem } from '../../../src/shared/problem-reports/reports.ts'
import { addPendingProblem } from '../pending-problems/problems-store.ts'
import { describeFreeze, type Freeze } from '../watches/freeze-watch.ts'

const MAX_TITLE_LENGTH = 300
const QUIT = 'Tesselwick quit unexpectedly'

export type EndedSessionSummary = {
  /** Whether the session ended without reaching its exit. */
  unclean: boolean
  freeze?: Freeze
  crashRecord?: ExceptionEvent
  /** The number of new crash dumps. */
  dumps: number
  /** What ended it, if the engine could still say. Usually it ran out of memory. */
  fatalError?: string
  previousVersion?: string
  endedAt: number
}

/** What this needs from the problem reports, which themselves read what is stored here. */
export type ProblemServices = {
  describeProblem: (problem: {
    surface: string
    ended?: string
    found?: readonly string[]
    lead?: ExceptionEvent
    version?: string
  }) => DescribedProblem
  redactTitle: (title: string) => string
  /** Development builds end in all kinds of ways that aren't problems. */
  isPackaged: boolean
}

type Ending = Pick<PendingProblem, 'fingerprint' | 'kind' | 'title'> & { ended: string; found?: string[]; lead?: ExceptionEvent }

/** Turns a session that ended without reaching its exit into a problem for the bell. */
export function recordEndedSession(session: EndedSessionSummary, services: ProblemServices): void {
  const ending = endingOf(session, services.isPackaged)
  if (!ending) return
  const { ended, fingerprint, found, kind, lead, title } = ending
  const { details, events } = services.describeProblem({ surface: kind, ended, found, lead, version: session.previousVersion })
  // Cut only after redacting, since half a name wouldn't be recognized.
  const shown = startOfText(services.redactTitle(title), MAX_TITLE_LENGTH)
  addPendingProblem({ fingerprint, kind, title: shown, details, events, lastAt: session.endedAt })
}

function endingOf({ crashRecord, dumps, fatalError, freeze, unclean }: EndedSessionSummary, isPackaged: boolean): Ending | undefined {
  if (!unclean) return undefined
  const frozen = freeze ? [`frozenSince: ${new Date(freeze.startedAt).toISOString()}`] : []
  // Before memory runs out, the engine spends so long searching for some that the app seems frozen. In that case the freeze isn't the
  // cause.
  if (freeze && !fatalError) {
    const ended = `stopped responding, its main thread frozen for ${describeFreeze(freeze)}`
    return { fingerprint: 'main-thread-freeze/hang', kind: 'hang', title: 'Tesselwick stopped responding', ended, found: frozen }
  }
  if (crashRecord && !fatalError) {
    const error = crashRecord.exceptions.at(-1)
    const title = error ? `${error.type}: ${error.value}` : QUIT
    const ended = 'crashed after an uncaught error'
    return { fingerprint: `crash:${crashRecord.fingerprint}`, kind: 'crash', title, ended, lead: crashRecord }
  }
  if (dumps > 0) {
    const ended = `crashed (${dumps} crash dump${dumps === 1 ? '' : 's'} kept on ${osConventionsFor(process.platform).thisComputer})`
    const found = [...frozen, ...(fatalError ? [`fatalError: ${fatalError}`] : [])]
    return { fingerprint: 'native/crash', kind: 'crash', title: QUIT, ended, found }
  }
  if (!isPackaged) return undefined
  const ended = 'ended without closing, with no crash on record'
  return { fingerprint: 'unclean-exit/hang', kind: 'hang', title: "Tesselwick didn't close properly", ended }
}
