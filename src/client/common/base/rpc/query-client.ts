import { isDefinedError } from '@orpc/client'
import { QueryClient, type DefaultOptions } from '@tanstack/react-query'
import { shareEqualDeep } from '../../../kit/tools/share-equal-deep.ts'

const RETRIES = 5

/**
 * The main process is on this computer, so it answers without a network. If it refuses something with a reason, trying again won't help.
 * Any other error may be temporary, for example while the workspace is still opening.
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

/** The query cache that all tabs of an app window share. */
export const sharedQueryClient = createQueryClient()
