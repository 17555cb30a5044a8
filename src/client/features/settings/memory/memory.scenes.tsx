/*
 * Sets up a page with a thousand memories and a scripted workspace that can forget them and put
 * them back. The handlers share `memories`: `change` replaces the list and wakes the waiting
 * `live` streams, which then send the new state to the client. The scene opens Settings through
 * its atom, as a link in a reply would.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { z } from 'zod'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

type Held = { name: string; text: string; at: number; path: string }
let memories: Held[] = Array.from({ length: 1000 }, (_, index) => ({
  at: Date.now() - index * 60_000,
  name: `Fact ${index}`,
  path: `/home/sam/Tesselwick/Memory/Fact ${index}.md`,
  text: 'Likes it.',
}))
const readers = new Set<() => void>()
const change = (next: Held[]) => {
  // Sorts from newest to oldest, so a memory that is put back returns to its old place and not to
  // the end.
  memories = next.toSorted((one, other) => other.at - one.at)
  readers.forEach((go) => go())
}
/**
 * Sends the current value at once and then again after each change. `read` is a function so that
 * it sees the list as it is at that moment.
 */
const live = <Value,>(read: () => Value) =>
  os.handler(async function* () {
    for (;;) {
      yield read()
      await new Promise<void>((resolve) => readers.add(resolve))
    }
  })

serveInPage({
  preferences: { live: { get: live(() => ({})) } },
  workspace: {
    memories: {
      forget: os.input(z.object({ names: z.array(z.string()) })).handler(({ input: { names } }) => {
        const gone = memories.filter(({ name }) => names.includes(name))
        change(memories.filter((memory) => !gone.includes(memory)))
        // Returns what was removed, for "Undo" to send back. Zod drops the extra `written` on the
        // way in, as the schema of `putBack` doesn't list it.
        return gone.map((memory) => ({ ...memory, written: memory.text }))
      }),
      live: { list: live(() => ({ dir: '/home/sam/Tesselwick/Memory', memories })) },
      putBack: os
        .input(z.object({ memories: z.array(z.object({ at: z.number(), name: z.string(), path: z.string(), text: z.string() })) }))
        .handler(({ input }) => change([...memories, ...input.memories])),
    },
  },
})
/**
 * Loaded dynamically because static imports would run before `serveInPage`.
 */
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { ThemeProvider } = await import('../../../common/base/theme-provider.tsx')
const { OstrelModals } = await import('../../../window/modals/index.tsx')
const open = () => getDefaultStore().set(settingsModalAtom, { kind: 'row', mark: 'memory:Fact 900', tab: 'Memory' })

/**
 * Created outside the component, so that a new render keeps the cached data.
 */
const client = new QueryClient()
export const Linked = () => (
  <QueryClientProvider client={client}>
    <ThemeProvider>
      <TooltipProvider>
        <div className="h-screen bg-background text-sm text-foreground">
          <button onClick={open} type="button">
            The memory in a reply
          </button>
          <OstrelModals />
        </div>
        <Toaster />
      </TooltipProvider>
    </ThemeProvider>
  </QueryClientProvider>
)
