import type {
  ChatGPTAccountStatus,
  ChatGPTSignIn,
  ConnectResult,
  GrokAccountsStatus,
  GrokSignIn,
} from '@tesselwick/ai-gateway/lib/accounts.ts'
import { PLAN_ACCOUNTS } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { z } from 'zod'
import { liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'

// What windows ask of the accounts whose plans can be used here. No token goes out to them.

const named = z.object({ accountId: z.string() })
const maybeNamed = z.object({ accountId: z.string().optional() }).optional()

export const chatgptAccount = {
  signIn: procedure
    .input(maybeNamed)
    .handler(async (): Promise<ChatGPTSignIn> => ({ outcome: 'failed', error: 'Signing in to ChatGPT is not ready yet.' })),
  /** Ends a sign-in that waits on the browser: it answers "canceled". */
  cancelSignIn: procedure.handler(() => {}),
  /** `revoked`: whether the provider has ended the session too. */
  signOut: procedure.input(named).handler(async (): Promise<{ revoked: boolean }> => ({ revoked: false })),
  live: {
    status: procedure.handler(({ signal }) =>
      liveRead<{ accounts: ChatGPTAccountStatus[] }>({
        changes: [(onChange) => publisher.subscribe('chatgpt-account.updated', onChange)],
        read: () => ({ accounts: [] }),
        signal,
      }),
    ),
  },
}

export const grokAccount = {
  signIn: procedure.handler(async (): Promise<GrokSignIn> => ({ outcome: 'failed', error: 'Signing in to Grok is not ready yet.' })),
  cancelSignIn: procedure.handler(() => {}),
  signOut: procedure.input(named).handler(async (): Promise<{ revoked: boolean }> => ({ revoked: false })),
  /** Asks which plan an account has, or all of them; `recent`: an answer of the last half minute will do. */
  checkSubscriptions: procedure
    .input(z.object({ accountId: z.string().optional(), recent: z.boolean().optional() }).optional())
    .handler(async (): Promise<void> => {}),
  live: {
    status: procedure.handler(({ signal }) =>
      liveRead<GrokAccountsStatus>({
        changes: [(onChange) => publisher.subscribe('grok-account.updated', onChange)],
        read: () => ({ accounts: [] }),
        signal,
      }),
    ),
  },
}

export const accountCheck = {
  connect: procedure
    .input(z.object({ provider: z.enum(PLAN_ACCOUNTS), accountId: z.string().optional() }))
    .handler(async (): Promise<ConnectResult> => ({ outcome: { kind: 'signed-out' } })),
}

/** OpenRouter makes a key for the app in the browser; it is kept as a connection like any other. */
export const openRouterConnection = {
  connect: procedure
    .input(z.object({ displayName: z.string().optional() }).optional())
    .handler(async (): Promise<{ outcome: 'canceled' | 'connected' | 'declined' }> => ({ outcome: 'canceled' })),
  cancel: procedure.handler(() => {}),
}
