/*
 * Works out what a row says about its app by matching the slug with the app list and the sign-ins
 * under way. connectStatus picks one status, and the order of its tests matters. connectLine calls
 * it with the same data and turns the status into a sentence, so the two can't disagree.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { ConnectAppResult } from '@tesselwick/workspace/lib/agent-tools/tools/connect-app.ts'
import type { ConnectableApp } from '../../../../common/chats/contexts.ts'

export type ConnectRow = Pick<Extract<ConnectAppResult, { state: 'asked' }>, 'kind' | 'name' | 'slug'>
export type ConnectStatus = 'connected' | 'declined' | 'failed' | 'open' | 'refused' | 'removed' | 'stale' | 'waiting'

type Known = { apps?: readonly ConnectableApp[]; waiting?: ReadonlySet<string> }

/** The current status of an app on this computer. */
export function connectStatus({ slug }: Pick<ConnectRow, 'slug'>, { apps, waiting }: Known): ConnectStatus {
  // An undefined list means that the apps aren't known yet. An empty list is different: there the
  // app counts as removed.
  if (!apps) return 'open'
  const app = apps.find((one) => one.slug === slug)
  if (!app) return 'removed'
  const { connection, status } = app
  // A sign-in under way hides an earlier failure or refusal, but not a connection that has
  // succeeded while the slug is still in `waiting`.
  if (waiting?.has(slug) && status !== 'connected') return 'waiting'
  if (status === 'connected' || status === 'declined' || status === 'stale') return status
  if (status !== 'failed') return 'open'
  return connection?.ended === 'refused' ? 'refused' : 'failed'
}

/** The text below the app's name. */
export function connectLine({ kind, name, slug }: ConnectRow, known: Known): string | undefined {
  const { account, connection } = known.apps?.find((one) => one.slug === slug) ?? {}
  const status = connectStatus({ slug }, known)
  switch (status) {
    case 'connected': {
      const signedInAs = connection?.account ?? account
      return signedInAs ? `Connected as ${signedInAs}` : 'Connected'
    }
    case 'declined':
      return 'Skipped'
    case 'failed':
      return `${APP_NAME} couldn’t connect to ${name}.`
    case 'refused':
      return `${name} won’t let this account connect directly.`
    case 'removed':
      return 'This app was removed.'
    case 'stale':
      return `It changed since it connected, so ${APP_NAME} will test it again.`
    case 'open':
      // The timeout is told first, even for an app of kind 'none'. The status is still 'open' in
      // this case, because connectStatus looks at `ended` only when the app has failed.
      if (connection?.ended === 'expired') return 'That sign-in timed out.'
      return kind === 'none' ? `This app doesn’t need a sign-in. ${APP_NAME} is testing the connection.` : undefined
    case 'waiting':
      return undefined
  }
}

/** What an app needs before it can be connected. This is the same on every computer. */
export const CONNECT_NEEDS: Record<ConnectRow['kind'], string> = {
  key: 'Needs a key',
  none: 'Needs no sign-in',
  run: 'Runs on this computer',
  'sign-in': 'Needs a sign-in',
  web: 'Needs a sign-in on its site',
}
