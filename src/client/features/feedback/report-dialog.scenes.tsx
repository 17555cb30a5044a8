/*
 * Renders an error card and two buttons that open the report dialog, on top of a server that is
 * scripted within the page. Requests made through `asked` are recorded in `calls`, and the
 * handlers take their replies from `answers`. Both objects are also globals, which is how a test
 * reads and steers the scene. The server is set up before the app's modules are loaded, and that
 * order has to stay.
 */
import { os } from '@orpc/server'
import { QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { z } from 'zod'
import type { ExceptionEvent } from '../../../shared/problem-reports/exception-event.ts'
import type { PendingProblem } from '../../../shared/problem-reports/reports.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

/**
 * The global refers to this same array, so it must be emptied in place and never replaced.
 */
const calls: unknown[][] = []
/** What a test can change: whether there is a service, how it answers, and where the person saves the report. */
const answers = { hasService: true, refusal: '', saved: '/home/sam/Downloads/tesselwick-report-2026-12-27.json' }
/**
 * Does nothing until a subscriber waits for a change. From then on it holds the function that
 * wakes that subscriber.
 */
let tellPreferences = () => {}
let isAutomatic = false
Object.assign(globalThis, {
  answers,
  calls,
  // The flag is set before the subscriber is woken, because the subscriber reads it as soon as it
  // continues. If nobody has subscribed yet, the first value sent already has the new flag.
  sendAutomatically() {
    isAutomatic = true
    tellPreferences()
  },
})

const details = [
  'appVersion: 1.2.3\nplatform: linux 6.1 x64\nsurface: window-error',
  `The error:\n[window, report, handled, error, renderer] 2026-12-27T09:12:04.120Z, fingerprint 9ad46f9cdb156421074764d6ceeeea06`,
  `Last log lines:\n${'[2026-12-27T09:12:04.120Z] [info] (rpc) Window 1 has asked for what it shows, and has been answered\n'.repeat(12)}`,
].join('\n\n')
/**
 * Starts a procedure that takes any input and declares the error that `send` throws for a refusal.
 */
const asked = (name: string) =>
  os
    .errors({ UNKNOWN: {} })
    .input(z.unknown())
    .use(({ next }, input) => {
      // Recorded before the handler runs, so that refused requests are in the log too.
      calls.push([name, input])
      return next()
    })

serveInPage({
  auth: { platform: os.handler(() => ({ hasAccounts: answers.hasService, website: '' })) },
  preferences: {
    live: {
      get: os.handler(async function* () {
        // Sends the current value at once, then one more each time `tellPreferences` is called.
        for (;;) {
          yield { sendErrorReportsAutomatically: isAutomatic }
          await new Promise<void>((resolve) => (tellPreferences = resolve))
        }
      }),
    },
  },
  problems: {
    describe: asked('describe').handler(() => ({ details, events: [], fingerprint: 'f' })),
    mailTarget: os.handler(() => ({ name: 'Thunderbird', iconUrl: null })),
    save: asked('save').handler(() => (answers.saved ? { path: answers.saved } : null)),
    send: asked('send').handler(({ errors }) => {
      if (answers.refusal) throw errors.UNKNOWN({ message: answers.refusal })
    }),
  },
})
/**
 * These are dynamic imports because static ones are hoisted and would run before `serveInPage`.
 */
const { conditionReport, pendingProblemReport } = await import('../../common/problem-reports/requests.ts')
const { openReportDialog } = await import('../../common/problem-reports/open.ts')
const { createQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { AppErrorCard } = await import('../../common/errors/app-error.tsx')
const { ReportErrorContext } = await import('../../common/errors/report-error.ts')
const { ReportErrorButton } = await import('./report-error-button.tsx')
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { ReportDialog } = await import('./report-dialog.tsx')

const client = createQueryClient()
/**
 * The message has two lines, to show that the report's title uses just the first.
 */
const error = new TypeError('The list is gone\nand more')
/**
 * Long enough to overflow the dialog if its line weren't truncated: 19 characters and 20 times 15
 * more.
 */
const thrown = { type: 'SyntaxError', value: `No place is called ${'a long way off '.repeat(20)}`, frames: [], rawStack: '' }
/**
 * Has just the fields that the review needs, hence the cast.
 */
const event = { id: 'e', lastAt: 1, area: 'window', exceptions: [thrown] } as unknown as ExceptionEvent
const crash: PendingProblem = {
  kind: 'crash',
  fingerprint: 'crash:1',
  title: 'RangeError: the end',
  details,
  events: [event],
  count: 1,
  firstAt: 1,
  lastAt: 1,
}

/**
 * The error card's button comes from the context and has its own dialog. The two plain buttons use
 * the shared `ReportDialog`.
 */
export const Reports = () => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <ReportErrorContext value={(props) => <ReportErrorButton {...props} />}>
        <main className="grid h-screen place-items-center content-center gap-4 bg-background text-sm text-foreground">
          <AppErrorCard error={error} />
          <button onClick={() => openReportDialog(pendingProblemReport(crash))} type="button">
            Crash
          </button>
          <button onClick={() => openReportDialog(conditionReport({ condition: 'sandbox-off', title: 'No sandbox' }))} type="button">
            Condition
          </button>
        </main>
        <ReportDialog />
        <Toaster />
      </ReportErrorContext>
    </LucideProvider>
  </QueryClientProvider>
)
