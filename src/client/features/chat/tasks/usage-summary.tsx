/*
 * Shows how much a task has used as two small counts, with a tooltip that breaks the numbers down.
 * A live query delivers the figures, and placeholders stand in until the first ones arrive. The
 * same data goes two ways: messages and total tokens into the visible text, and all figures into
 * the tooltip, which leaves out those that are unknown.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { MessageSquare, Zap } from 'lucide-react'
import type { ReactElement } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { formatNumber } from '../../../kit/tools/format-number.ts'
import { formatDuration } from '../../../kit/tools/format-time.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'

const LOOK = 'flex min-w-0 items-center gap-2 text-[10px] text-developer opacity-60 transition-opacity hover:opacity-100'

/** For developers: what a task has used so far, updated while it works. */
export function TaskUsageSummary({ chatId, sessionId }: { chatId: ChatId; sessionId: SessionId }) {
  // The input holds both ids, as the figures are for one session within the chat.
  const { data } = useQuery(liveOptions(rpcClient.workspace.chats.live.usageSummary)({ input: { id: chatId, sessionId } }))
  // Keeps the look of the finished summary, so the row changes little when the numbers arrive. A
  // query that failed before its first result looks the same.
  if (!data)
    return (
      <span className={LOOK}>
        <Skeleton className="h-3 w-8" />
        <Skeleton className="h-3 w-10" />
      </span>
    )
  // The two durations are renamed to fit `UsageStats`. Whatever else the answer holds stays
  // together in `tokens` and is spread into the stats unchanged.
  const { activeMs, messageCount, msToFinish, ...tokens } = data
  return (
    <UsageStatsTooltip messageCount={messageCount} stats={{ activeDuration: activeMs, generationDuration: msToFinish, ...tokens }}>
      <button className={LOOK} type="button">
        <UsageSummaryText messageCount={messageCount} totalTokens={tokens.totalTokens} />
      </button>
    </UsageStatsTooltip>
  )
}

type UsageSummaryTextProps = { className?: string; messageCount: number; totalTokens: number }

/**
 * The token count is left out at 0, but the message count is shown even then.
 */
const UsageSummaryText = ({ className, messageCount, totalTokens }: UsageSummaryTextProps) => (
  <span className={cn('flex min-w-0 items-center gap-2 overflow-hidden whitespace-nowrap tabular-nums', className)}>
    <Count icon={MessageSquare} value={messageCount} />
    {totalTokens > 0 && <Count icon={Zap} value={totalTokens} />}
  </span>
)

const Count = ({ icon: Icon, value }: { icon: typeof Zap; value: number }) => (
  <span className="flex min-w-0 items-center gap-1">
    <Icon absoluteStrokeWidth aria-hidden className="shrink-0 fill-current/22" size={10} strokeWidth={1.5} />
    <span className="truncate">{formatNumber(value)}</span>
  </span>
)

/**
 * All fields are optional, since a figure may be unknown. Unknown is not zero: an undefined value
 * loses its row in the tooltip, while 0 keeps it.
 */
type UsageStats = {
  activeDuration?: number
  generationDuration?: number
  inputTokenDetails?: { cacheReadTokens?: number; cacheWriteTokens?: number; noCacheTokens?: number }
  inputTokens?: number
  outputTokenDetails?: { reasoningTokens?: number; textTokens?: number }
  outputTokens?: number
  totalTokens?: number
}
/**
 * Pairs each value with its own formatter, so that durations and counts can share one list and one
 * loop.
 */
type TooltipRow = { label: string; value?: number; formatter: (value: number) => string }

/** Explains an element by what the numbers in it are made of. */
function UsageStatsTooltip({ children, messageCount, stats }: { children: ReactElement; messageCount: number; stats: UsageStats }) {
  const { activeDuration, generationDuration, inputTokenDetails, inputTokens, outputTokenDetails, outputTokens, totalTokens } = stats
  // The order here is the order on screen. The details follow the total they belong to, and the
  // `?.` lets a missing details object count as unknown values. Labels double as React keys, so
  // they must stay unique.
  const rows: TooltipRow[] = [
    { label: 'Messages', value: messageCount, formatter: formatNumber },
    { label: 'At work', value: activeDuration, formatter: formatDuration },
    { label: 'Models writing', value: generationDuration, formatter: formatDuration },
    { label: 'Input tokens', value: inputTokens, formatter: formatNumber },
    { label: 'Read from cache', value: inputTokenDetails?.cacheReadTokens, formatter: formatNumber },
    { label: 'Written to cache', value: inputTokenDetails?.cacheWriteTokens, formatter: formatNumber },
    { label: 'Output tokens', value: outputTokens, formatter: formatNumber },
    { label: 'Reasoning', value: outputTokenDetails?.reasoningTokens, formatter: formatNumber },
    { label: 'All tokens', value: totalTokens, formatter: formatNumber },
  ]
  // With `asChild` the trigger adds its handlers to the child itself, so `children` must be a
  // single element that accepts them. `Number.isFinite` drops undefined and NaN, but does not
  // narrow the type, hence the `value!`.
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent>
        <dl className="grid gap-0.5">
          {rows.map(
            ({ formatter, label, value }) =>
              Number.isFinite(value) && (
                <div className="flex justify-between gap-6" key={label}>
                  <dt className="opacity-80">{label}</dt>
                  <dd className="font-medium tabular-nums">{formatter(value!)}</dd>
                </div>
              ),
          )}
        </dl>
      </TooltipContent>
    </Tooltip>
  )
}
