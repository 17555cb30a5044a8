import type { RouterClient } from '@orpc/server'
import type { createTanstackQueryUtils } from '@orpc/tanstack-query'
import type { appProcedures } from '../../../../../main/apps/procedures/procedures.ts'
import { rpcClient } from '../../../rpc/client.ts'

type Utils = ReturnType<typeof createTanstackQueryUtils<RouterClient<{ apps: typeof appProcedures }>>>

/** What the main process does with the workspace's apps. */
export const appsRpc = (rpcClient as unknown as Utils).apps
