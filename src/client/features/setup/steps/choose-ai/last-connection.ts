import type { NewConnection } from '../../../../common/providers/connect-providers.ts'

/** The latest connection made by setup in this window, for the steps after it. Each step reads it once when it opens. */
export const lastConnection: { current?: NewConnection } = {}
