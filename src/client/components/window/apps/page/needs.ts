import type { ListedApp } from '../../../../../shared/apps/listed-app.ts'

/** What an app waits for before agents can use it. */
type AppNeed = 'approval' | 'key' | 'sign-in' | 'test' | 'web'

export function needOf(app: ListedApp): AppNeed | undefined {
  const { hasCredential, status, type } = app
  if (status === 'connected') return undefined
  if (type === 'web') return 'web'
  // Nothing has run here yet of an app that another computer of the workspace set up.
  if (type === 'mcp-local' && (!status || status === 'needs-approval' || status === 'declined')) return 'approval'
  // What changed since it was tested may well still work with what was given for it.
  if (status === 'stale' || app.authKind === 'none') return 'test'
  if (app.authKind === 'oauth') return 'sign-in'
  return status === 'needs-key' || !hasCredential ? 'key' : 'test'
}
