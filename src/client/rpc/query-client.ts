import { QueryClient, type DefaultOptions } from '@tanstack/react-query'
import { shareEqualDeep } from '../lib/share-equal-deep.ts'

/** The main process is on this computer: it answers without a network, and what it refused once it refuses again. */
export const LOCAL_RPC_DEFAULTS: DefaultOptions = {
  queries: { networkMode: 'always', retry: 1, structuralSharing: shareEqualDeep },
  mutations: { networkMode: 'always' },
}

export const createQueryClient = () => new QueryClient({ defaultOptions: LOCAL_RPC_DEFAULTS })

/** What an app window has asked the main process for, once for all its tabs. */
export const sharedQueryClient = createQueryClient()
