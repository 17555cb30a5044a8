import type { ReactNode } from 'react'
import { folderOf } from '../../../../shared/host-path.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { formatTimestamp } from '../../../kit/tools/format-time.ts'
import { formatByteSize } from '../listing/sorting.ts'
import { FolderTrail } from '../trail/folder-trail.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import type { InfoItem } from './info-item.ts'

type InfoFrameProps = {
  name: string
  picture: ReactNode
  /** The line below the name. */
  sub?: ReactNode
  /** Actions at the end of the heading. */
  end?: ReactNode
  /** Rows of information. */
  children?: ReactNode
}

/** A name and a picture, with rows of information below. */
export const InfoFrame = ({ children, end, name, picture, sub }: InfoFrameProps) => (
  <>
    <header className={cn('flex shrink-0 items-center gap-3 border-b border-border p-3', !end && 'pr-9')}>
      <span className="flex w-11 shrink-0 justify-center">{picture}</span>
      <span className="min-w-0 flex-1 select-text">
        <span className="block text-[0.875rem]/5 font-medium wrap-anywhere">{name}</span>
        <span className="block truncate text-xs text-muted-foreground">{sub}</span>
      </span>
      {end}
    </header>
    <dl className="min-h-0 overflow-y-auto px-3 py-2 empty:hidden text-[13px]/[18px]">{children}</dl>
  </>
)

export const InfoRow = ({ children, label }: { children: ReactNode; label: string }) => (
  <div className="grid grid-cols-[5.25rem_minmax(0,1fr)] gap-2 py-1">
    <dt className="text-muted-foreground">{label}</dt>
    <dd className="wrap-anywhere select-text">{children}</dd>
  </div>
)

export const WhereRow = ({ hostPath }: { hostPath: string }) => (
  <InfoRow label="Where">
    <FolderTrail path={folderOf(hostPath)} wrap />
  </InfoRow>
)

export function DateRows({ item: { createdAt, modifiedAt } }: { item: Pick<InfoItem, 'createdAt' | 'modifiedAt'> }) {
  const modified = formatTimestamp(modifiedAt)
  return (
    <>
      {/* File systems that don't store a creation time report the start of the epoch. */}
      {createdAt !== undefined && Date.parse(createdAt) > 0 && <InfoRow label="Created">{formatTimestamp(createdAt)}</InfoRow>}
      {modified && <InfoRow label="Modified">{modified}</InfoRow>}
    </>
  )
}

const Calculating = () => (
  <span className="inline-flex items-center gap-1.5 text-muted-foreground">
    <Spinner className="size-3.5" delay={0} thickness={1.5} />
    Calculating…
  </span>
)

/** The progress of counting a folder's contents. `complete` is false if something couldn't be counted. */
type SizeWalk = { isFetching: boolean; data?: { bytes: number; complete: boolean } | null }

export function WalkedSize({ walk: { data, isFetching } }: { walk: SizeWalk }) {
  if (isFetching) return <Calculating />
  if (!data) return <span className="text-muted-foreground">Can’t be read</span>
  return data.complete ? formatByteSize(data.bytes) : `More than ${formatByteSize(data.bytes)}`
}
