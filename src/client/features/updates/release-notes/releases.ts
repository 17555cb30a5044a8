import { useQuery } from '@tanstack/react-query'
import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'

/** Long enough for all parts of a page to use the same list. */
const FRESH_FOR_MS = 10 * 60_000

/** The notes of a version. Null if the list of releases doesn't contain it. */
export const notesQuery = (version: string) => rpcClient.releases.notesFor.queryOptions({ input: { version }, staleTime: FRESH_FOR_MS })

/** Whether this build has release notes. Without them, nothing leads to their page. */
export const useHasReleaseNotes = (): boolean => useQuery(rpcClient.releases.hasNotes.queryOptions({ staleTime: Infinity })).data ?? false

export const useReleases = () => useQuery(rpcClient.releases.list.queryOptions({ staleTime: FRESH_FOR_MS }))

export const useMediaLocation = (): string => useQuery(rpcClient.releases.mediaLocation.queryOptions({ staleTime: Infinity })).data ?? ''

export const versionLabel = (version: string): string => `Version ${version}`

const DATE = new Intl.DateTimeFormat(displayLocale, { dateStyle: 'long' })
export const releaseDate = (publishedAt: string): string => DATE.format(new Date(publishedAt))
