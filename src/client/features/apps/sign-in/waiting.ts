import { atom } from 'jotai'
import type { ListedApp, SignInPlace } from '../../../../shared/apps/listed-app.ts'

type WaitingSignIn = {
  /** The connection's `updatedAt` when the sign-in began. A later value means that the sign-in has ended. */
  from?: number
  /** Whether a chat asked for the sign-in. The chat's card then reports the result. */
  inChat: boolean
  /** Identifies this sign-in, because another window may have started a newer one. */
  state: string
  turn: number
  where: SignInPlace
}
type WaitingSignIns = Readonly<Record<string, WaitingSignIn>>

/** Sign-ins that this window has started and the person hasn't finished yet, by app. */
export const signInsWaitingAtom = atom<WaitingSignIns>({})

type SettledSignIn = WaitingSignIn & { app: ListedApp; isConnected: boolean }

/** The sign-ins that have ended. A failure from before a sign-in began doesn't count. */
export function settledSignIns(waiting: WaitingSignIns, apps: readonly ListedApp[]): SettledSignIn[] {
  return apps.flatMap((app) => {
    const own = Object.hasOwn(waiting, app.slug) ? waiting[app.slug] : undefined
    if (!own) return []
    const { connection, status } = app
    if (status === 'connected') return { ...own, app, isConnected: true }
    // Another window has started a newer sign-in, or the app was disconnected.
    if ((app.signInTurn ?? 0) > own.turn) return { ...own, app, isConnected: false }
    const isOver = status === 'declined' || status === 'failed' || (status === 'needs-sign-in' && connection?.ended === 'expired')
    return isOver && connection?.updatedAt !== own.from ? { ...own, app, isConnected: false } : []
  })
}
