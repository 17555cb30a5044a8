import { atom } from 'jotai'
import type { ListedApp, SignInPlace } from '../../../../../shared/apps/listed-app.ts'

type WaitingSignIn = {
  /** The connection's `updatedAt` as the sign-in began: any later one tells how it ended. */
  from?: number
  /** The chat that asked for it has a card, which reports the result. */
  inChat: boolean
  /** Names this very sign-in: another window may have begun a newer one. */
  state: string
  turn: number
  where: SignInPlace
}
type WaitingSignIns = Readonly<Record<string, WaitingSignIn>>

/** The sign-ins that this window began and whose page the person has yet to finish, by the slugs of their apps. */
export const signInsWaitingAtom = atom<WaitingSignIns>({})

type SettledSignIn = WaitingSignIn & { app: ListedApp; isConnected: boolean }

/** The sign-ins that are over. A failure from before one began does not end it. */
export function settledSignIns(waiting: WaitingSignIns, apps: readonly ListedApp[]): SettledSignIn[] {
  return apps.flatMap((app) => {
    const own = Object.hasOwn(waiting, app.slug) ? waiting[app.slug] : undefined
    if (!own) return []
    const { connection, status } = app
    if (status === 'connected') return { ...own, app, isConnected: true }
    // Another window's sign-in took its place, or the app was disconnected.
    if ((app.signInTurn ?? 0) > own.turn) return { ...own, app, isConnected: false }
    const isOver = status === 'declined' || status === 'failed' || (status === 'needs-sign-in' && connection?.ended === 'expired')
    return isOver && connection?.updatedAt !== own.from ? { ...own, app, isConnected: false } : []
  })
}

export const withoutSignIns = (waiting: WaitingSignIns, slugs: readonly string[]): WaitingSignIns =>
  Object.fromEntries(Object.entries(waiting).filter(([slug]) => !slugs.includes(slug)))
