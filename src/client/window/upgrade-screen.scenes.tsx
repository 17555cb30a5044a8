/*
 * Sets up the upgrade screen with a scripted server, so that a test can play the upgrade's
 * progress. What tell writes goes through one stream to the live progress query, and any answer
 * from the screen reports that room is still lacking.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import type { UpgradeProgress } from '../../shared/upgrade-progress.ts'
import { serveInPage } from '../common/base/rpc/scripted-rpc.fixture.ts'

const { readable, writable } = new TransformStream<UpgradeProgress | null, UpgradeProgress | null>()
const told = writable.getWriter()
Object.assign(globalThis, { tell: (progress: UpgradeProgress | null) => void told.write(progress) })

serveInPage({
  upgrades: {
    answer: os.handler(() => void told.write({ done: 0, all: 0, lacking: { bytes: 5_000_000, isStill: true } })),
    live: {
      progress: os.handler(async function* () {
        // The reader keeps its lock on the stream, so one subscription is served per page load.
        for (const reader = readable.getReader(); ;) yield (await reader.read()).value
      }),
    },
  },
})

/**
 * A static import would be evaluated before serveInPage has run.
 */
const { UpgradeScreen } = await import('./upgrade-screen.tsx')

export const Upgrading = () => (
  <QueryClientProvider client={new QueryClient()}>
    <UpgradeScreen />
  </QueryClientProvider>
)
