import type { NewConnection } from '../../../../lib/provider-connect/connect-providers.ts'

/** What setup connected last in this window, for the steps that come after it. Each reads it once, as it opens. */
export const lastConnection: { current?: NewConnection } = {}
