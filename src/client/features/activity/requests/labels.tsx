/*
 * Turns the fields of a logged request into what the person reads: model, provider, origin, result
 * and token count. Each component takes the row, or a single count, and has words or an empty
 * space for values that are missing. The origin is the only one that acts: it opens the place and
 * closes Settings, which it does by setting the modal's atom directly in the default store.
 */
import { AIProviderTypeSchema } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { getDefaultStore } from 'jotai'
import { ArrowUpRight } from 'lucide-react'
import type { MouseEvent } from 'react'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { formatNumber } from '../../../kit/tools/format-number.ts'
import { useOpenGestures } from '../../../kit/tools/open-gestures.ts'
import { AIProviderIcon } from '../../../common/providers/ai-provider-icon.tsx'
import { modelOf, type ListedRequest } from '../timeline/timeline.ts'
import { originHref, originOf } from './origin.ts'
import { STATUS_LABELS } from './request-words.ts'
import { useModelName } from './use-model-name.ts'

// How the values of a request's record are written.

type OfRow = { row: ListedRequest }

/** A provider's logo. An unknown provider gets an empty space, so that names stay aligned. */
function ConnectionMark({ className = 'size-4', type }: { className?: string; type: string | null }) {
  // The type comes from the log as plain text or null, so it is checked against the known types
  // before it may choose an icon.
  const known = AIProviderTypeSchema.safeParse(type)
  if (!known.success) return <span aria-hidden className={cn('inline-block shrink-0', className)} />
  return <AIProviderIcon className={cn('shrink-0', className)} colored type={known.data} />
}

const QUALITIES: Readonly<Record<string, string>> = { hd: 'high quality', standard: 'standard quality' }
/**
 * "hd" becomes "high quality", while a value outside the table keeps its own word, as in "medium
 * quality". The own-property check keeps names that every object inherits, such as "constructor",
 * from matching.
 */
const qualityWord = (quality: string) => (Object.hasOwn(QUALITIES, quality) ? QUALITIES[quality] : `${quality} quality`)

export function ModelLabel({ mark = true, row }: OfRow & { mark?: boolean }) {
  const modelName = useModelName()
  const model = modelOf(row)
  return (
    <span className="inline-flex items-center gap-1.5">
      {mark && <ConnectionMark type={row.connectionType} />}
      {model ? (
        <span>
          {modelName(model)}
          {row.imageQuality && <span className="text-muted-foreground"> · {qualityWord(row.imageQuality)}</span>}
        </span>
      ) : (
        <em className="text-muted-foreground">Unknown</em>
      )}
    </span>
  )
}

export const ProviderLabel = ({ row: { connectionName, connectionType } }: OfRow) => (
  <span className="inline-flex items-center gap-1.5">
    <ConnectionMark type={connectionType} />
    {connectionName || connectionType || 'Unknown'}
  </span>
)

/** Says what a request was made for, and links there while that place exists. The link also works from within Settings. */
export function OriginLink({ row }: OfRow) {
  const label = originOf(row)
  const href = originHref(row)
  // Hooks must run on every render, so this one comes before the early return. The empty address
  // is a filler for rows without a link, which never render the button.
  const { onAuxClick, onClick, onContextMenu } = useOpenGestures({ kind: 'screen', href: href ?? '' })
  // Without an address the label is plain text. Italics mark a request that did come from a chat,
  // but one that can't be opened, such as a deleted one.
  if (href === undefined) return row.chatId === null ? label : <em>{label}</em>
  // Wraps a gesture so that the click doesn't also reach elements around the link, and Settings
  // closes once the place was asked to open. The context menu isn't wrapped, so opening it leaves
  // Settings as it is.
  const opening = (open: (event: MouseEvent) => void) => (event: MouseEvent) => {
    event.stopPropagation()
    open(event)
    getDefaultStore().set(settingsModalAtom, null)
  }
  return (
    <button
      className="inline-flex max-w-full items-center gap-1 rounded-xs text-left hover:underline"
      onAuxClick={opening(onAuxClick)}
      onClick={opening(onClick)}
      onContextMenu={onContextMenu}
      title={`Open ${label}`}
      type="button"
    >
      <span className="min-w-0 wrap-anywhere">{label}</span>
      <ArrowUpRight className="shrink-0 text-muted-foreground" size={14} />
    </button>
  )
}

export const ResultText = ({ row: { status } }: OfRow) => (
  <span className={status === 'failed' ? 'text-destructive-ink' : undefined}>{STATUS_LABELS[status]}</span>
)

/**
 * Made once and shared by all counts. In American English, 12,345 becomes "12.3K". A count of 0 is
 * formatted like any other, whereas null means there is no count and shows `empty`.
 */
const COMPACT = new Intl.NumberFormat(displayLocale, { notation: 'compact', maximumFractionDigits: 1 })

/** A token count in short form, with the full number in a tooltip. */
export const Tokens = ({ count, empty = '' }: { count: number | null; empty?: string }) =>
  count === null ? empty : <span title={formatNumber(count)}>{COMPACT.format(count)}</span>
