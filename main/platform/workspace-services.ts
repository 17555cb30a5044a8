import type { WorkspaceServices } from '../base/workspace-config.ts'
import { createHostedLimiter } from './requests/hosted-limiter.ts'
import { searchWeb } from './requests/search-web.ts'
import { hasToken } from './session/session-store.ts'
import { readSignedInUser } from './session/signed-in-user.ts'

/** What every workspace has of the platform. */
export const platformWorkspaceServices = {
  hostedLimiter: createHostedLimiter(),
  reportPlatformRefusal({ status }) {
    // A reply was refused for its session: asking who the person is settles whether that has ended.
    if (status === 401 && hasToken()) readSignedInUser().catch(() => {})
  },
  webSearch: searchWeb,
} satisfies Partial<WorkspaceServices>
