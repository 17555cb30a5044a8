import type { WorkspaceServices } from '../base/workspace-config.ts'
import { createHostedLimiter } from './requests/hosted-limiter.ts'
import { searchWeb } from './requests/search-web.ts'
import { hasToken } from './session/session-store.ts'
import { readSignedInUser } from './session/signed-in-user.ts'

/** The platform services that every workspace gets. */
export const platformWorkspaceServices = {
  hostedLimiter: createHostedLimiter(),
  reportPlatformRefusal({ status }) {
    // A reply was refused because of its session. Reading the account shows whether the session has ended.
    if (status === 401 && hasToken()) readSignedInUser().catch(() => {})
  },
  webSearch: searchWeb,
} satisfies Partial<WorkspaceServices>
