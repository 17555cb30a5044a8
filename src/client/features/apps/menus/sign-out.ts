/*
 * Signs the person out of a site in the built-in browser, and offers to do so after a disconnect.
 * `offerSignOut` shows a toast if `signInLeft` finds a sign-in, and the toast's button starts
 * `signOutOf`.
 */
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { signInLeft, type SignInLeft } from './sign-in-left.ts'

const OFFERED_MS = 20_000

export const signOutOf = ({ addresses, others, site }: SignInLeft): void =>
  toast.work({
    running: `Signing out of ${site}…`,
    done: `Signed out of ${site}`,
    failed: `Couldn’t sign out of ${site}`,
    async run() {
      await rpcClient.browsingData.signOut.call({ addresses })
      // Runs after the browser has signed out, so a failure there leaves these apps connected.
      // They relied on the same cookies. A failed call ends the loop before the remaining apps.
      for (const slug of others) await rpcClient.apps.disconnect.call({ slug })
    },
  })

/** Call after an app was disconnected, with the app as it was before. */
export async function offerSignOut(app: ListedApp, apps: readonly ListedApp[]): Promise<void> {
  if (app.type !== 'web') return
  // If the browser doesn't answer, nobody knows of a sign-in.
  const { cookieSites } = await rpcClient.browsingData.amounts.call().catch(() => ({ cookieSites: [] }))
  const left = signInLeft(app, apps, cookieSites)
  if (!left) return
  toast.info(`Disconnected ${app.name}`, {
    action: { label: 'Sign out', onClick: () => signOutOf(left) },
    description: `${left.told} Signing out also covers ${left.ends}.`,
    duration: OFFERED_MS,
  })
}
