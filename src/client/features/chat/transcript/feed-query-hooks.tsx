import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback, useState, type ReactNode } from 'react'
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { useLiveChat } from '../../../common/files/use-host-paths.ts'
import { captureException } from '../../../common/base/capture.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { createTranscriptFeed, type FeedInput } from './feed-query.ts'

const { live, older } = rpcClient.workspace.message
const { loadThrough, olderPage, transcriptFeedOptions } = createTranscriptFeed({
  feed: (input, options) => live.feed.call(input, options),
  older: (input) => older.call(input),
})
export { transcriptFeedOptions }

/** A session's live transcript, with functions that load its older messages. */
export function useTranscriptFeed(input: FeedInput | undefined, { enabled = true }: { enabled?: boolean } = {}) {
  const client = useQueryClient()
  const query = useQuery({ ...transcriptFeedOptions(input), enabled })
  const [loads, setLoads] = useState(0)
  // Each new attempt clears the error itself, but it holds until messages arrive.
  const [error, setError] = useState(query.error)
  if (query.error && query.error !== error) setError(query.error)
  const isError = query.errorUpdatedAt > query.dataUpdatedAt
  const id = input?.id
  const sessionId = input?.sessionId
  const counted = useCallback(
    async <Answer,>(load: (feed: FeedInput) => Promise<Answer>, otherwise: Answer): Promise<Answer> => {
      if (id === undefined || sessionId === undefined) return otherwise
      setLoads((count) => count + 1)
      try {
        return await load({ id, sessionId })
      } finally {
        setLoads((count) => count - 1)
      }
    },
    [id, sessionId],
  )
  const isLoadingOlder = loads > 0
  const canLoad = !isLoadingOlder && query.data?.hasOlder === true && query.data.messages.length > 0
  const loadOlder = useCallback(
    // If a page fails to load, it is requested again when the reader next comes near it.
    () =>
      canLoad
        ? counted((feed) => olderPage(client, feed), undefined).catch((error: unknown) => captureException(error))
        : Promise.resolve(),
    [canLoad, client, counted],
  )
  const loadOlderThrough = useCallback(
    (messageId: string) => counted((feed) => loadThrough(client, feed, messageId), false),
    [client, counted],
  )
  return { ...query, error, isError, isPending: query.isPending && !isError, isLoadingOlder, loadOlder, loadOlderThrough }
}

/** Loads the full call or thought behind a step while the step is open. Returns `null` if it can't be read. */
function useStepPart({ metadata }: StepPart, isOpen: boolean): ReasoningPart | ToolPart | null | undefined {
  const id = useLiveChat()
  const { id: partId, messageId, sessionId } = metadata
  const { data, isError } = useQuery(
    liveOptions(rpcClient.workspace.message.live.whole)({
      input: { id: id ?? '', messageId, sessionId },
      enabled: isOpen && id !== undefined,
    }),
  )
  if (isError || id === undefined) return null
  if (!data) return undefined
  const part = data.parts.find((each) => each.metadata.id === partId)
  return part && (isToolPart(part) || part.type === 'reasoning') ? part : null
}

/** The `StepRead` service for live transcripts. */
export const LiveStepRead = ({
  children,
  step,
}: {
  children: (part: ReasoningPart | ToolPart | null | undefined) => ReactNode
  step: StepPart
}) => children(useStepPart(step, true))
