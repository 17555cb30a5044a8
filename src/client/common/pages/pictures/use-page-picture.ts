import { queryOptions, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { BrowserTargetId, PagePicture } from '../../../../shared/browser/targets.ts'
import { useGuestNavigation } from '../use-guest.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { agentActivityOptions } from '../agent-in-page/agent-activity.ts'

/**
 * The wait before a picture is taken. By then the page has drawn the last change, and an agent that works fast gets one picture for several
 * steps.
 */
const SETTLE_MS = 300

export const thumbnailKey = (tabId: string) => ['page-picture', tabId] as const

const pictureOptions = (tabId: string, targetId: BrowserTargetId, page: string | undefined) =>
  queryOptions({
    queryKey: thumbnailKey(tabId),
    queryFn: async ({ client, queryKey }): Promise<PagePicture | null> => {
      const taken = page === undefined ? null : await rpcClient.browser.thumbnails.take.call({ key: tabId, page, targetId })
      // If no new picture can be taken, keep the last one.
      return taken ?? client.getQueryData<PagePicture>(queryKey) ?? null
    },
    retry: false,
    staleTime: Infinity,
  })

/** The last picture of a page that hasn't loaded yet, to show in its place. */
export function useKeptPicture(tabId: string, targetId: BrowserTargetId, page: string | undefined): string | undefined {
  const isAway = useGuestNavigation(targetId).url === null && page !== undefined
  const { data } = useQuery({ ...pictureOptions(tabId, targetId, page), enabled: isAway })
  return isAway && data?.page === page ? data.url : undefined
}

/** A thumbnail of a tab's page, updated whenever the page may look different. Undefined if there is none. */
export function usePagePicture(tabId: string, targetId: BrowserTargetId, page: string | undefined): string | undefined {
  const client = useQueryClient()
  const { data, refetch } = useQuery({ ...pictureOptions(tabId, targetId, page), enabled: false })
  const { loadStage } = useGuestNavigation(targetId)
  const revision = useQuery(agentActivityOptions(targetId)).data?.revision
  useEffect(() => {
    let isOver = false
    async function takeAgain() {
      // Wait for the current one first. It may have been taken too early, so another follows.
      if (client.isFetching({ queryKey: thumbnailKey(tabId) })) await refetch({ cancelRefetch: false })
      if (!isOver) await refetch({ cancelRefetch: false })
    }
    const timer = setTimeout(() => void takeAgain(), SETTLE_MS)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [client, loadStage, page, refetch, revision, tabId])
  return data && page !== undefined && isSamePage(data.page, page) ? data.url : undefined
}

/** Addresses that differ only in the fragment belong to the same page. */
const isSamePage = (one: string, other: string) => one.split('#', 1)[0] === other.split('#', 1)[0]
