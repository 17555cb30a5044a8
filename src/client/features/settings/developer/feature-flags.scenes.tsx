/*
 * Renders the feature switches beside the context ring, with scripted RPC handlers in place of the
 * main process. `flags` is the state they share: `setEnabled` changes it through `turned`, which
 * wakes the `getAll` stream to yield it again. `turned` and `fill` are also globals, so a test can
 * send flags or make saving fail.
 */
import { os } from '@orpc/server'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

let flags = {}
let isFull = false
/**
 * Replaced with a new resolver each time the stream waits. Until the first wait, calling it does
 * nothing.
 */
let tell = () => {}
const turned = (on: boolean) => {
  flags = { context_ring: on }
  tell()
}
Object.assign(globalThis, { fill: () => (isFull = true), turned })

serveInPage({
  features: {
    live: {
      getAll: os.handler(async function* () {
        for (;;) {
          yield flags
          await new Promise<void>((resolve) => (tell = resolve))
        }
      }),
    },
    setEnabled: os.handler(() => {
      // Throws before `turned`, so a failed save leaves the flags as they were.
      if (isFull) throw new Error('The disk is full.')
      turned(true)
    }),
  },
  gateway: { models: { live: { list: os.handler(async function* () {}) } } },
})
/**
 * Loaded after `serveInPage`, since static imports would be evaluated before the handlers are in
 * place.
 */
const { ContextRing } = await import('../../chat/chat-screen/context-ring.tsx')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { FeatureFlags } = await import('./feature-flags.tsx')

/**
 * Without a token count the reply has no `usage` at all.
 */
const reply = (inputTokens?: number) => ({
  metadata: { aiGatewayModel: { canonicalId: 'claude-next' }, ...(inputTokens && { usage: { inputTokens, outputTokens: 1000 } }) },
})
/** The last reply is still being written. */
const messages = [reply(10_000), reply(49_000), reply()] as unknown as TranscriptMessage[]

const client = new QueryClient()
export const FeatureSwitches = () => (
  <QueryClientProvider client={client}>
    <TooltipProvider>
      <div className="grid w-150 gap-6 bg-background p-6 text-sm text-foreground">
        <FeatureFlags />
        <ContextRing messages={messages} modelURI={'ours/auto' as AIGatewayModelURI} />
      </div>
    </TooltipProvider>
  </QueryClientProvider>
)
