import { useQuery } from '@tanstack/react-query'
import type { ListedApp, ListedApps } from '../../../shared/apps/listed-app.ts'
import type { CatalogMark } from '../../../shared/apps/categories.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'

/** The workspace's apps, kept up to date. Undefined until they have loaded. */
export const useListedApps = (): ListedApps | undefined => useQuery(liveOptions(rpcClient.apps.live.list)()).data
export const useWorkspaceApps = (): readonly ListedApp[] | undefined => useListedApps()?.apps

/** The services in the directory, most used first. Undefined until they have loaded. */
export const useDirectory = (): readonly CatalogMark[] | undefined => useQuery(liveOptions(rpcClient.apps.live.catalogMarks)()).data
