import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { PageCapture } from '../../../../shared/browser/captures.ts'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const none = { audio: false, video: false }
const AT_REST: PageCapture = {
  targetId: 'call',
  origin: 'https://call.test',
  site: 'call.test',
  using: none,
  paused: false,
  pausable: true,
  unstoppable: false,
  ask: null,
  refused: null,
  blocked: null,
  system: null,
  settings: { audio: 'ask', video: 'ask' },
  devices: {},
}
let capture = AT_REST
let tell = () => {}
const calls: unknown[] = []
const show = (change: Partial<PageCapture>) => {
  capture = { ...AT_REST, ...change }
  tell()
}
const noted = (name: string) =>
  os.handler(({ input }) => {
    calls.push([name, input])
    if (name === 'answer') show({})
  })
serveInPage({
  browser: {
    answerPageCaptureAsk: noted('answer'),
    allowPageCapture: noted('allow'),
    pausePageCapture: noted('pause'),
    setPageCaptureSetting: noted('setting'),
    stopPageCapture: noted('stop'),
    live: {
      captures: os.handler(async function* () {
        for (;;) {
          const changed = new Promise<void>((resolve) => (tell = resolve))
          yield [capture]
          await changed
        }
      }),
    },
  },
})
const streams: MediaStream[] = []
const { mediaDevices } = navigator
const open = mediaDevices.getUserMedia.bind(mediaDevices)
let isBusy = false
const setBusy = (is: boolean) => void (isBusy = is)
mediaDevices.getUserMedia = async (asked) => {
  if (isBusy) throw new DOMException('Could not start the source', 'NotReadableError')
  const stream = await open(asked)
  streams.push(stream)
  return stream
}
const running = () => streams.flatMap((stream) => stream.getTracks()).filter(({ readyState }) => readyState === 'live').length
Object.assign(globalThis, { calls, running, setBusy, show })

const { ActiveTabProvider } = await import('../../../kit/hooks/active-tab.ts')
const { closeWhatIsOpen } = await import('../../../kit/ui/closed-with-tab.tsx')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { CaptureTabIcon } = await import('./capture-tab-icon.tsx')
const { PageCaptureMark } = await import('./page-capture-mark.tsx')

function InTab({ children }: { children: ReactNode }) {
  const [isActive, setActive] = useState(true)
  Object.assign(globalThis, { closeWhatIsOpen, setActive })
  return <ActiveTabProvider value={{ id: 'tab', isActive }}>{children}</ActiveTabProvider>
}

/** The end of a page's address field, and tabs of pages that use the camera or microphone. */
export const CaptureMarks = () => (
  <QueryClientProvider client={new QueryClient()}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <div className="flex h-screen items-start justify-between bg-background p-4 text-sm text-foreground">
          <div className="flex gap-4" data-tabs>
            <CaptureTabIcon paused={false} using={{ audio: false, video: true }} />
            <CaptureTabIcon paused={false} using={{ audio: true, video: true }} />
            <CaptureTabIcon paused using={{ audio: false, video: true }} />
          </div>
          <input aria-label="Elsewhere" className="border border-input" />
          <div className="flex w-100 items-center justify-end rounded-sm bg-secondary p-0.5">
            <InTab>
              <PageCaptureMark targetId={browserTargetOf('call')} />
            </InTab>
          </div>
        </div>
      </TooltipProvider>
    </LucideProvider>
  </QueryClientProvider>
)
