/**
 * The accounts of a main process, inside a scene's page. Nobody is signed in at first. Sign-ins and checks wait until the test sets their
 * result with the global `accounts`.
 */
import { os } from '@orpc/server'
import type {
  ChatGPTAccountStatus,
  ChatGPTSignIn,
  ClaudeAccountStatus,
  ClaudeSignIn,
  ConnectResult,
  GrokAccountsStatus,
  GrokSignIn,
  PlatformSignIn,
  UsageWindow,
} from '@tesselwick/ai-gateway/lib/accounts.ts'
import { z } from 'zod'

/**
 * The requests that stay open until they are answered, each with the type of its answer.
 */
type Answers = { chatgpt: ChatGPTSignIn; claude: ClaudeSignIn; grok: GrokSignIn; tesselwick: PlatformSignIn; check: ConnectResult }
type User = { id: string; name: string; email: string; image: string }

export type ScriptedAccounts = ReturnType<typeof scriptedAccounts>

export function scriptedAccounts() {
  const state = {
    chatgpt: [] as ChatGPTAccountStatus[],
    claude: { kind: 'not-installed', canInstall: true } as ClaudeAccountStatus,
    grok: { accounts: [] } as GrokAccountsStatus,
    usage: [] as UsageWindow[],
    user: null as User | null,
  }
  // The wake-up calls of the live streams that have sent their value and now wait for a change.
  const readers = new Set<() => void>()
  // Creates a live procedure that sends the current value at once and again after a change. It
  // takes a function because `change` replaces the properties of `state`, so a value read once
  // would go stale.
  const live = <Value>(read: () => Value) =>
    os.handler(async function* () {
      for (;;) {
        yield read()
        // `change` resolves this promise. Two changes in a row can arrive as one value, since the
        // loop reads the state only after it wakes.
        await new Promise<void>((resolve) => readers.add(resolve))
      }
    })
  // Holds the resolver of the latest request of each name. The `never` parameter lets resolvers
  // for different answer types share one record.
  const waiting: Partial<Record<keyof Answers, (answer: never) => void>> = {}
  /** All requests in order, with their input. */
  const asked: [string, unknown?][] = []
  const wait = <Name extends keyof Answers>(name: Name, input?: unknown): Promise<Answers[Name]> => {
    // A request without input is recorded as a tuple of one, such as `['claude']`, so that
    // comparisons needn't mention undefined.
    asked.push(input === undefined ? [name] : [name, input])
    // A second request of the same name takes the first one's place here, and the first then stays
    // pending.
    return new Promise((resolve) => (waiting[name] = resolve))
  }
  // Does nothing if that request hasn't been made yet, so a test must wait for the request before
  // it answers. Answering the same request twice has no further effect.
  const answer = <Name extends keyof Answers>(name: Name, given: Answers[Name]) =>
    (waiting[name] as ((value: unknown) => void) | undefined)?.(given)
  const note = (name: string) => os.handler(() => void asked.push([name]))
  const withId = os.input(z.object({ accountId: z.string() }))

  // Follows the paths by which the client calls the procedures. The cancel procedures settle the
  // waiting sign-in themselves: Claude's answers with the current status, the others with
  // `canceled`.
  const procedures = {
    accountCheck: {
      connect: os.input(z.object({ accountId: z.string().optional(), provider: z.string() })).handler(({ input }) => wait('check', input)),
    },
    auth: {
      cancelSignIn: os.handler(() => answer('tesselwick', 'canceled')),
      platform: os.handler(() => ({ hasAccounts: true, website: 'https://tesselwick.test' })),
      signInSocial: os.handler(() => wait('tesselwick')),
      signOut: os.handler(() => change({ user: null })),
    },
    chatgptAccount: {
      cancelSignIn: os.handler(() => answer('chatgpt', { outcome: 'canceled' })),
      live: { status: live(() => ({ accounts: state.chatgpt })) },
      signIn: os.input(z.object({ accountId: z.string().optional() }).optional()).handler(({ input }) => wait('chatgpt', input)),
      signOut: withId.handler(({ input }) => {
        change({ chatgpt: state.chatgpt.filter(({ id }) => id !== input.accountId) })
        return { revoked: true }
      }),
    },
    claudeAccount: {
      cancelSignIn: os.handler(() => answer('claude', { status: state.claude })),
      live: { status: live(() => state.claude) },
      signIn: os.handler(() => wait('claude')),
      signOut: os.handler(() => {
        // Only records the request. The status stays as it was until the test calls `change`.
        asked.push(['claude sign-out'])
        return { kind: 'signed-out' }
      }),
      submitCode: os
        .input(z.object({ code: z.string() }))
        .handler(({ input }) => (input.code === 'good' ? {} : { error: 'That code isn’t the one from the page.' })),
      usage: os.handler(() => state.usage),
    },
    grokAccount: {
      cancelSignIn: os.handler(() => answer('grok', { outcome: 'canceled' })),
      checkSubscriptions: note('grok check'),
      live: { status: live(() => state.grok) },
      signIn: os.handler(() => wait('grok')),
      signOut: withId.handler(() => change({ grok: { accounts: [] } })),
    },
    user: { live: { me: live(() => state.user) } },
  }
  // Merges one level deep: `{ chatgpt: [] }` replaces that whole list and leaves the other
  // accounts alone. Each waiting stream then sends its value again, even if that value is the
  // same. The streams register again only after this function has returned, so `clear` removes
  // just the used resolvers.
  function change(next: Partial<typeof state>) {
    Object.assign(state, next)
    for (const go of readers) go()
    readers.clear()
  }
  return { answer, asked, change, procedures }
}
