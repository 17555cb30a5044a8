import type { AppStatus } from '../../../shared/apps/listed-app.ts'

const WORDS: Partial<Record<AppStatus, string>> = {
  declined: 'Not connected',
  failed: 'Couldn’t connect',
  'needs-approval': 'Needs your go-ahead',
  'needs-key': 'Needs a key',
  'needs-sign-in': 'Needs a sign-in',
  stale: 'Changed since tested',
}

/** The line under the name of an app that isn't connected. */
export const waitingLine = ({ status }: { status?: AppStatus }): string => (status && WORDS[status]) ?? 'Not tested yet'
