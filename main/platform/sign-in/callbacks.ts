import { joint, type Joint } from '@tesselwick/shared/joint.ts'
import type { CallbackParams } from './loopback.ts'

/** Where browsers come back to on this computer, one path for each kind of sign-in. */
export const AUTH_CALLBACK_PATHS = {
  tesselwick: '/auth/callback',
  chatgpt: '/auth/chatgpt/callback',
  openrouter: '/auth/openrouter/callback',
  app: '/auth/app/callback',
} as const
export type AuthCallback = keyof typeof AUTH_CALLBACK_PATHS

type Service = { name: string; mark?: string }
/** What a browser shows once it is back. In one of the app's own tabs (`isInApp`), nobody has to be brought back to the app. */
export type LandingPage = { isInApp?: boolean } & (
  | { kind: 'signed-in' | 'connected'; email?: string; service: Service }
  | { kind: 'declined'; headline?: string; service: Service; signIn?: boolean }
  | { kind: 'opened' | 'expired' | 'sign-up-refused' }
  | { kind: 'failed'; connecting?: string; reference?: string }
)

/** Takes what a browser brought, and answers the page to show when the sign-in has ended; nothing, if none waits for it. */
export type AuthCallbackReceiver = (params: CallbackParams) => Promise<LandingPage> | undefined

const receiverOf = (callback: AuthCallback) => joint<AuthCallbackReceiver>(`authCallbacks of ${callback}`, () => undefined)
export const authCallbacks: Readonly<Record<AuthCallback, Joint<AuthCallbackReceiver>>> = {
  tesselwick: receiverOf('tesselwick'),
  chatgpt: receiverOf('chatgpt'),
  openrouter: receiverOf('openrouter'),
  app: receiverOf('app'),
}

let port: number | null = null
/** The callback server's port, or null before it listens. */
export const getAuthServerPort = () => port
export function setAuthServerPort(bound: number | null) {
  port = bound
}
