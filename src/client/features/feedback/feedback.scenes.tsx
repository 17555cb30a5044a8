/*
 * Shows the feedback dialog in a page whose RPC calls are answered by handlers defined here. The
 * globals and handlers are set up first, and the modules that may depend on them are imported
 * afterwards. The "Ask" button opens the dialog, the handlers collect what is submitted in `sent`,
 * and tests steer them through `main`.
 */
import { os } from '@orpc/server'
import { QueryClientProvider } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { z } from 'zod'
import type { DescribedFeedback, FeedbackItem } from '../../../shared/problem-reports/reports.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

export type Sent = { items: FeedbackItem[]; note?: string; title: string; images: { name: string }[] }

const sent: Sent[] = []
/** What a test can change: whether there is a service, when describing finishes, and how sending ends. */
const main = {
  hasService: true,
  describing: Promise.resolve() as Promise<unknown>,
  // Succeeds at once unless a test replaces it.
  sending: (_note: string | undefined): Promise<unknown> => Promise.resolve(),
}
/** What the window keeps across launches. */
const kept: Record<string, unknown> = {}
/**
 * Ignores the file name and stores by key alone, so keys must differ between files.
 */
const keptState = { initial: {}, onChange() {}, set: (_file: string, key: string, value: unknown) => void (kept[key] = value) }
// The same objects are shared, not copies, so a property that a test changes on `main` is what the
// handlers see at their next call.
Object.assign(globalThis, { api: { homeDir: '/home/sam', keptState, platform: 'linux' }, kept, main, sent })

/**
 * The id equals the kind, which is why tests can compare ids such as "chat". The length in
 * characters matches the size in bytes only for ASCII content, which all items below have.
 */
const item = (kind: FeedbackItem['kind'], path: string, content: string): FeedbackItem => ({
  id: kind,
  kind,
  label: kind,
  files: [{ content, path }],
  bytes: content.length,
})
const described: DescribedFeedback = {
  actions: item(
    'actions',
    'activity/actions.jsonl',
    `${JSON.stringify({ at: '2026-12-27T10:00:00Z', kind: 'chat', id: '', title: 'another chat' })}\n`,
  ),
  chat: { item: item('chat', 'chat/a.jsonl', ''), title: '“Choir tour”' },
  diagnostics: item('diagnostics', 'diagnostics/about.json', '{"locale":"en-GB"}'),
}
/**
 * Without a check function this accepts any value. It only gives the handlers' input a type.
 */
const FeedbackSchema = z.custom<Sent>()

serveInPage({
  auth: { platform: os.handler(() => ({ hasAccounts: main.hasService, website: '' })) },
  preferences: {
    live: {
      get: os.handler(async function* () {
        yield { developerMode: false }
        // Never settles, so the live stream stays open after its first value instead of ending.
        await new Promise(() => {})
      }),
    },
  },
  problems: {
    describeFeedback: os.handler(async () => {
      // Read at the time of the call, so a test can swap the promise before opening the dialog.
      await main.describing
      return described
    }),
    mailTarget: os.handler(() => null),
    saveFeedback: os.input(FeedbackSchema).handler(({ input }) => {
      sent.push(input)
      return { path: '/home/sam/Downloads/tesselwick-report.json' }
    }),
    sendFeedback: os.input(FeedbackSchema).handler(async ({ input }) => {
      // Awaited before recording, so a rejected call leaves nothing in `sent`.
      await main.sending(input.note)
      sent.push(input)
      return { id: 'r' }
    }),
  },
})
/**
 * Imported dynamically, because static imports would be evaluated before the globals and handlers
 * above exist.
 */
const { feedbackDraftAtom, isFeedbackWaiting } = await import('../../common/problem-reports/draft.ts')
const { openReportDialog } = await import('../../common/problem-reports/open.ts')
const { feedbackReport } = await import('../../common/problem-reports/requests.ts')
const { createQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { FeedbackBar } = await import('../../window/rail/feedback-bar.tsx')
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { ReportDialog } = await import('./report-dialog.tsx')

const client = createQueryClient()

/**
 * Shows the bar only while a draft is waiting, which lets tests find unfinished or failed feedback
 * by its note.
 */
function Foot() {
  const draft = useAtomValue(feedbackDraftAtom)
  return isFeedbackWaiting(draft) && <FeedbackBar draft={draft} placement={{ right: 20 }} />
}

export const Feedback = () => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <main className="grid h-screen place-items-center bg-background text-sm text-foreground">
        <button onClick={() => openReportDialog(feedbackReport({ chatId: 'a', surface: 'scene' }))} type="button">
          Ask
        </button>
      </main>
      <Foot />
      <ReportDialog />
      <Toaster />
    </LucideProvider>
  </QueryClientProvider>
)
