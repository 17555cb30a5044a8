/*
 * Sample outcomes for looking at the landing pages without signing in, with variants where an
 * optional field changes the page, such as a missing email. None of the services has a mark, so
 * these pages show no service picture.
 */
import type { LandingPage } from '../sign-in/callbacks.ts'

const service = { name: 'Calendar' }
/**
 * Shared by the samples that show an account.
 */
const email = 'robin@example.com'

/** Every state of the landing pages, by what the preview calls it. */
export const PREVIEWED_PAGES: Readonly<Record<string, LandingPage | undefined>> = {
  'Signed in': { kind: 'signed-in', email, service: { name: 'Google' } },
  'Signed in, no email': { kind: 'signed-in', service: { name: 'Google' } },
  Connected: { kind: 'connected', email, service },
  'Sign-in declined': { kind: 'declined', service: { name: 'Google' }, signIn: true },
  'Connection declined': { kind: 'declined', service },
  Opened: { kind: 'opened' },
  Expired: { kind: 'expired' },
  'Sign-up refused': { kind: 'sign-up-refused' },
  'Sign-in failed': { kind: 'failed', reference: '1f4a09c2' },
  'Connection failed': { kind: 'failed', connecting: service.name, reference: '1f4a09c2' },
}
