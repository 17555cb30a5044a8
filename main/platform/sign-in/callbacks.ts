import { joint, type Joint } from '@tesselwick/shared/joint.ts'
import type { CallbackParams } from './loopback.ts'

/** The paths on this computer to which browsers return, one for each kind of sign-in. */
export const AUTH_CALLBACK_PATHS = {
  tesselwick: '/auth/callback',
  chatgpt: '/auth/chatgpt/callback',
  openrouter: '/auth/openrouter/callback',
  app: '/auth/app/callback',
} as const
export type AuthCallback = keyof typeof AUTH_CALLBACK_PATHS

type Service = { name: string; mark?: string }
/**
 * The page that a browser shows after returning. With `isInApp` it is one of the app's own tabs, so the person needn't be sent back to the
 * app.
 */
export type LandingPage = { isInApp?: boolean } & (
  | { kind: 'signed-in' | 'connected'; email?: string; service: Service }
  | { kind: 'declined'; headline?: string; service: Service; signIn?: boolean }
  | { kind: 'opened' | 'expired' | 'sign-up-refused' }
  | { kind: 'failed'; connecting?: string; reference?: string }
)

/**
 * Takes the parameters with which a browser returned. Resolves to the page to show once the sign-in has ended. Undefined if no sign-in is
 * waiting for them.
 */
export type AuthCallbackReceiver = (params: CallbackParams) => Promise<LandingPage> | undefined

const receiverOf = (callback: AuthCallback) => joint<AuthCallbackReceiver>(`authCallbacks of ${callback}`, () => undefined)
export const authCallbacks: Readonly<Record<AuthCallback, Joint<AuthCallbackReceiver>>> = {
  tesselwick: receiverOf('tesselwick'),
  chatgpt: receiverOf('chatgpt'),
  openrouter: receiverOf('openrouter'),
  app: receiverOf('app'),
}

let port: number | null = null
/** The callback server's port, or null until it is listening. */
export const getAuthServerPort = () => port
export function setAuthServerPort(bound: number | null) {
  port = bound
}
