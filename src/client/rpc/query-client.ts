import { isDefinedError } from '@orpc/client'
import { QueryClient, type DefaultOptions } from '@tanstack/react-query'
import { shareEqualDeep } from '../lib/share-equal-deep.ts'

const RETRIES = 5

/**
 * The main process is on this computer: it answers without a network. What it refuses with a reason it would refuse again; anything
 * else may pass, such as that the workspace has not opened yet.
 */
const LOCAL_RPC_DEFAULTS: DefaultOptions = {
  queries: {
    networkMode: 'always',
    retry: (failures, error) => failures < RETRIES && !isDefinedError(error),
    structuralSharing: shareEqualDeep,
  },
  mutations: { networkMode: 'always' },
}

export const createQueryClient = () => new QueryClient({ defaultOptions: LOCAL_RPC_DEFAULTS })

/** What an app window has asked the main process for, once for all its tabs. */
export const sharedQueryClient = createQueryClient()
