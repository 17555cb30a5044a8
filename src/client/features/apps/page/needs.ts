import type { ListedApp } from '../../../../shared/apps/listed-app.ts'

/** What an app needs before agents can use it. */
type AppNeed = 'approval' | 'key' | 'keyring' | 'sign-in' | 'test' | 'web'

export function appNeedOf(app: ListedApp): AppNeed | undefined {
  const { hasCredential, locked, status, type } = app
  if (locked) return 'keyring'
  if (status === 'connected') return undefined
  if (type === 'web') return 'web'
  // An app that was set up on another computer hasn't been approved to run on this one.
  if (type === 'mcp-local' && (!status || status === 'needs-approval' || status === 'declined')) return 'approval'
  // The app's setup has changed since its last test, but the existing key or sign-in may still work.
  if (status === 'stale' || app.authKind === 'none') return 'test'
  if (app.authKind === 'oauth') return 'sign-in'
  return status === 'needs-key' || !hasCredential ? 'key' : 'test'
}
