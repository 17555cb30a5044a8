import { os } from '@orpc/server'
import type { GuestDialog } from '@tesselwick/desktop/types/guests.ts'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { useState } from 'react'
import type { ListedDownload } from '../../../shared/browser/downloads.ts'
import type { SignInRequest } from '../../../shared/browser/security.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'
import { WindowContext } from '../../common/tabs/context.ts'

const file = { receivedBytes: 400_000, startedAt: 1, totalBytes: 1_000_000, exists: true }
const downloads: ListedDownload[] = [
  { ...file, id: 'film', filename: 'Film.mp4', path: '/d/Film.mp4', url: 'https://film.test/', state: 'progressing' },
  { ...file, id: 'bill', filename: 'Bill.pdf', path: '/d/Bill-2.pdf', url: 'https://shop.test/bill', state: 'completed' },
  {
    ...file,
    id: 'lost',
    filename: 'A file with a very long name that nobody wants to read.zip',
    path: null,
    url: 'https://x.test/',
    state: 'failed',
  },
]
const signIn: SignInRequest = { id: '1', targetId: 'tab', proxy: false, realm: 'Staff only', site: 'choir.test', trustworthy: false }

const calls: unknown[] = []
const noted = (name: string) => os.handler(({ input }) => (calls.push([name, input]), null))
const live = <Value,>(value: Value) =>
  os.handler(async function* () {
    yield value
    await new Promise(() => {})
  })
serveInPage({
  browser: {
    answerSignIn: os.handler(({ input }) => calls.push(['answerSignIn', input]) > 0),
    guest: { answerDialog: noted('answerDialog') },
    downloads: { clear: noted('clear'), remove: noted('remove'), retry: noted('retry'), stop: noted('stop') },
    live: {
      downloads: live(downloads),
      signIns: os.handler(async function* () {
        yield [signIn]
        await new Promise((resolve) => addEventListener('call-off', resolve))
        // The page goes on to ask for itself.
        yield [{ ...signIn, id: '2', site: 'other.test' }]
        await new Promise(() => {})
      }),
    },
  },
  utils: { showFileInFolder: noted('showFileInFolder') },
})
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { DownloadsButton } = await import('./downloads/downloads-button.tsx')
const { PageDialog } = await import('./guest-security/page-dialog.tsx')
const { PageQuestions } = await import('./guest-security/page-questions.tsx')

const client = new QueryClient()
const nothing = () => {}
const window = { openPage: nothing, openPath: nothing, openScreen: (href: string) => void calls.push(['openScreen', href]) }
Object.assign(globalThis, { calls })

/** What appears above pages: the person's downloads, and questions from pages. */
export function OverPages() {
  const [[left, right], setPlaces] = useState<(HTMLElement | null)[]>([null, null])
  const take = (row: HTMLDivElement | null) => {
    if (row && !left) setPlaces(Array.from(row.children) as HTMLElement[])
  }
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <div className="grid h-screen grid-rows-[auto_1fr] bg-background text-sm text-foreground">
            <div className="flex justify-end p-1">
              <WindowContext value={window}>
                <DownloadsButton targetId="tab" />
              </WindowContext>
            </div>
            <div className="grid grid-cols-2" ref={take}>
              <div />
              <div />
            </div>
          </div>
          {left && <PageQuestions layer={0} place={left} targetId="tab" />}
          {right && (
            <PageDialog
              dialog={{ kind: 'prompt', message: 'Your voice?', text: 'Alto' }}
              layer={0}
              place={right}
              targetId="other"
              url="https://choir.test/"
            />
          )}
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}

/** A page is about to close that may contain the person's input. */
export const LeavingPage = () => <PageAsking kind="beforeunload" />
export const ConfirmingPage = () => <PageAsking kind="confirm" />
export const TellingPage = () => <PageAsking kind="alert" />

function PageAsking({ kind }: Pick<GuestDialog, 'kind'>) {
  const [place, setPlace] = useState<HTMLElement | null>(null)
  return (
    <QueryClientProvider client={client}>
      <div className="h-screen" ref={setPlace} />
      {place && (
        <PageDialog
          dialog={{ kind, message: kind === 'beforeunload' ? '' : 'Delete all songs?', text: '' }}
          layer={0}
          place={place}
          targetId="tab"
          url="https://choir.test/"
        />
      )}
    </QueryClientProvider>
  )
}
