/*
 * Renders the app's modals with scripted RPC answers, so the tests need no server. Two pieces of
 * state link the handlers to the tests: `asked` collects the searches sent to the decision
 * service, and `loggedOut` ties signing out to the token stream. The tests reach `asked` and
 * `open` through the global object. The two exported scenes differ only in the account they pass
 * down by context.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import type { ContextType } from 'react'
import { z } from 'zod'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { LiveUserContext } from '../../../common/base/use-live-user.ts'
import type { SettingsTarget } from '../../../common/settings/settings-links.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

/**
 * Yields one value and then waits on a promise that never settles, so the stream stays open
 * instead of ending. The comma in `<Value,>` keeps TSX from reading the type parameter as a tag.
 */
const live = <Value,>(value: Value) =>
  os.handler(async function* () {
    yield value
    await new Promise(() => {})
  })
const asked: string[] = []
/**
 * `signOut` resolves it and `hasToken` waits for it, so the token turns false only after logging
 * out. It can't be undone without loading the page again.
 */
const loggedOut = Promise.withResolvers<void>()
serveInPage({
  auth: {
    live: {
      hasToken: os.handler(async function* () {
        yield true
        await loggedOut.promise
        yield false
      }),
    },
    signOut: os.handler(() => loggedOut.resolve()),
  },
  providerConfig: {
    live: { list: live([{ id: 'one', type: 'openai', displayName: 'Work' }]), disabled: live([]) },
    whyKeysAreNotSaved: os.handler(() => null),
    verify: os.handler(() => {}),
  },
  gateway: { models: { live: { list: live({ errors: [], models: [] }) } } },
  workspace: {
    decision: {
      available: os.handler(() => true),
      ask: os
        .input(
          z
            .object({ questions: z.record(z.string(), z.object({ instructions: z.string() })), state: z.object({ search: z.string() }) })
            .loose(),
        )
        .handler(({ input }) => {
          asked.push(input.state.search)
          // Questions that quote "Theme" and the one with the key `meaningful` get 0.9, all others
          // 0.1. That makes Theme the one setting found by meaning.
          const answers = Object.entries(input.questions).map(([key, { instructions }]) => [
            key,
            { noul: key === 'meaningful' || instructions.includes('"Theme"') ? 0.9 : 0.1 },
          ])
          return { answers: Object.fromEntries(answers), model: 'small' }
        }),
    },
  },
})
/**
 * Imported dynamically because static imports would run before `serveInPage`, and these modules
 * would then load without the scripted handlers.
 */
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { ThemeProvider } = await import('../../../common/base/theme-provider.tsx')
const { OstrelModals } = await import('../../../window/modals/index.tsx')
/**
 * Writes to jotai's default store, which the components read because the scene has no jotai
 * provider around them.
 */
const open = (target: SettingsTarget) => getDefaultStore().set(settingsModalAtom, target)
Object.assign(globalThis, { asked, open })

/** Names and addresses can be wider than Settings. */
const user = { id: 'u', name: 'Robin '.repeat(40), email: `${'robin'.repeat(40)}@example.com` }
const client = new QueryClient()
const scene = (account: ContextType<typeof LiveUserContext>) => () => (
  <QueryClientProvider client={client}>
    <ThemeProvider>
      <TooltipProvider>
        <div className="h-screen bg-background text-sm text-foreground">
          <LiveUserContext value={account}>
            <OstrelModals />
          </LiveUserContext>
        </div>
      </TooltipProvider>
    </ThemeProvider>
  </QueryClientProvider>
)
export const Closed = scene({ data: user, refetch() {} })
export const AccountUnreachable = scene({ isError: true, refetch() {} })
