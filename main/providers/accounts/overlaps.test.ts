/*
 * Overlaps a token refresh, a sign-in and a sign-out in every order in which they can begin and
 * end, and checks what is left each time. `ordersOf` lists the orders, and `play` runs one of them
 * by holding each act at a gate in the test issuer until its end step. `whatIsLeft` then compares
 * the app's accounts, the key file and the issuer's live tokens, using the `keys` that the latest
 * `play` has set.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { ChatGPTSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { chatGPTAccountsStatus, chatGPTRegistrations, refreshExpiredTokens } from './chatgpt/accounts.ts'
import { signInWithChatGPT, signOutOfChatGPT } from './chatgpt/sign-in.ts'
import { startIssuer } from './issuer.fixture.ts'

let issuer: Awaited<ReturnType<typeof startIssuer>>
let keys: ReturnType<typeof openKeysForTest>
beforeAll(async () => {
  issuer = await startIssuer()
})
afterAll(() => issuer.close())
beforeEach(() => {
  issuer.live.clear()
  issuer.isLate = false
})

const ACTS = ['refresh', 'signIn', 'signOut'] as const
type Act = (typeof ACTS)[number]
type Step = { act: Act; ends: boolean }

/** Every order in which three acts can begin and end. */
function ordersOf(left: Record<Act, number>): Step[][] {
  const next = ACTS.filter((act) => left[act] > 0)
  // One empty order, not an empty list: with no order to put their steps in front of, the calls
  // before this one would return nothing.
  if (!next.length) return [[]]
  // An act with one step left has already begun, so that step ends it. From `refresh: 2`, the
  // first step has `ends: false` and the second `ends: true`.
  return next.flatMap((act) => ordersOf({ ...left, [act]: left[act] - 1 }).map((rest) => [{ act, ends: left[act] === 1 }, ...rest]))
}
/**
 * Two steps for each act, its beginning before its end, give 6! / (2! · 2! · 2!) = 90 orders.
 */
const ORDERS = ordersOf({ refresh: 2, signIn: 2, signOut: 2 })
const nameOf = (steps: Step[]) => steps.map(({ act, ends }) => `${act}${ends ? '.' : ''}`).join(' ')

const GATED = { refresh: 'refresh', signIn: 'code', signOut: 'revoke' } as const

async function play(steps: Step[], { isLate, isNamed }: { isLate: boolean; isNamed: boolean }) {
  keys = openKeysForTest()
  issuer.live.clear()
  issuer.isLate = isLate
  await signInWithChatGPT({ callbackPort: 1 })
  const [account] = chatGPTRegistrations.all()
  // Makes the token expire now, so that the refresh has something to replace.
  chatGPTRegistrations.saveUnlessReplaced({ next: { ...account, expiresAt: Date.now() }, spent: account })

  const run: Record<Act, () => Promise<unknown>> = {
    refresh: () => refreshExpiredTokens(account.id),
    signIn: () => signInWithChatGPT({ callbackPort: 1, ...(isNamed && { accountId: account.id }) }),
    signOut: () => signOutOfChatGPT(account.id),
  }
  const under: Partial<Record<Act, { gate: ReturnType<typeof issuer.hold>; ended: Promise<unknown> }>> = {}
  for (const { act, ends } of steps) {
    if (!ends) {
      const gate = issuer.hold(GATED[act])
      const ended = run[act]()
      under[act] = { gate, ended }
      // An act that sends no request ends by itself.
      await Promise.race([gate.arrived.promise, ended])
    } else {
      under[act]?.gate.open.resolve()
      await under[act]?.ended
    }
  }
  const begun = steps.filter(({ ends }) => !ends).map(({ act }) => act)
  // Compares places among the beginnings only. For refresh, signOut, signIn it is 2 > 1, so the
  // account should stay signed in.
  const staysSignedIn = begun.indexOf('signIn') > begun.indexOf('signOut')
  const signedIn = (await under.signIn?.ended) as ChatGPTSignIn
  return { outcome: signedIn.outcome, staysSignedIn }
}

test.each([
  { name: 'to whichever account, its requests held back', isLate: true, isNamed: false },
  { name: 'to the same account, its answers held back', isLate: false, isNamed: true },
])(
  'if a sign-out and a sign-in overlap ($name), the one that started last counts, whenever a refresh happens',
  async (given) => {
    expect(ORDERS).toHaveLength(90)
    for (const steps of ORDERS) {
      const { outcome, staysSignedIn } = await play(steps, given)
      const order = nameOf(steps)
      // A sign-in that began before the sign-out may have finished or been canceled by it, so both
      // outcomes are accepted.
      const outcomes = staysSignedIn ? ['signed-in'] : ['signed-in', 'canceled']
      const stands = { holdsSecrets: staysSignedIn, isGood: staysSignedIn, isTold: true, order, states: staysSignedIn ? ['signed-in'] : [] }
      // Tries again until it holds, in case effects of an act outlast its promise. `order` is
      // equal on both sides and only shows which order failed.
      await vi.waitFor(() => expect({ ...whatIsLeft(), isTold: outcomes.includes(outcome), order }).toEqual(stands), { interval: 2 })
    }
  },
  60_000,
)

function whatIsLeft() {
  const [account] = chatGPTRegistrations.all()
  const file = readFileSync(path.join(keys.machineDir, 'keys/chatgpt-account.enc'), 'utf8')
  return {
    holdsSecrets: keys.protector.unseal(file).includes('secret'),
    /** After signing out, none of the account's tokens may still work. */
    isGood: account ? issuer.live.has(account.refreshToken ?? '') : issuer.live.size > 0,
    states: chatGPTAccountsStatus().map(({ state }) => state),
  }
}
