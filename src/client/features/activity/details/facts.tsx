/*
 * Pieces for the details of an activity entry: labelled rows for a folder, an address and a time,
 * a titled section, and a head with the entry's icon. The rows are built on `InfoRow`, and
 * `OwnInfo` gives them an `InfoFrame` to sit in. `WhenRow` can also stand below such a frame, in a
 * list of its own.
 */
import type { ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { CopyButton } from '../../../kit/ui/copy-button.tsx'
import { InfoFrame, InfoRow } from '../../../common/files/info/info-frame.tsx'
import { FolderTrail } from '../../../common/files/trail/folder-trail.tsx'
import { EntryIcon } from '../marks.tsx'
import type { Entry } from '../timeline/timeline.ts'
import { whenOf } from '../timeline/times.ts'

export const FolderFact = ({ label, path }: { label: string; path: string }) => (
  <InfoRow label={label}>
    <FolderTrail path={path} wrap />
  </InfoRow>
)

/**
 * A URL may have no spaces to wrap at, so it may break at any character, while the button keeps
 * its width.
 */
export const AddressFact = ({ label = 'Address', url }: { label?: string; url: string }) => (
  <InfoRow label={label}>
    <span className="flex items-start gap-1">
      <span className="min-w-0 flex-1 break-all">{url}</span>
      <CopyButton
        className="-my-0.5 shrink-0"
        iconSize={14}
        label="Copy address"
        onCopy={() => navigator.clipboard.writeText(url)}
        size="icon-sm"
        tooltip="Copy address"
      />
    </span>
  </InfoRow>
)

type WhenRowProps = {
  at: number
  did: string
  /** Set when the row continues the rows of the information above it. */
  under?: boolean
}

/**
 * With `under`, the row stands outside the frame above it, so it brings its own `dl`, and the
 * negative margin closes the gap to the rows it continues.
 */
export function WhenRow({ at, did, under = false }: WhenRowProps) {
  const row = <InfoRow label={did}>{whenOf(at)}</InfoRow>
  return under ? <dl className="-mt-2 px-3 pb-2 text-[13px]/[18px]">{row}</dl> : row
}

/**
 * `className` comes after the defaults, for a caller that wants to drop the border with
 * `border-t-0`.
 */
export const Section = ({ children, className, title }: { children: ReactNode; className?: string; title: string }) => (
  <section className={cn('border-t border-border px-3 pt-3 pb-2', className)}>
    <h3 className="pb-1 text-xs font-medium text-muted-foreground">{title}</h3>
    {children}
  </section>
)

type OwnInfoProps = { children?: ReactNode; end?: ReactNode; entry: Entry; sub?: ReactNode; title: string }

/** The head of the details of anything that isn't a file or folder. */
export const OwnInfo = ({ children, end, entry, sub, title }: OwnInfoProps) => (
  <InfoFrame
    end={end}
    name={title}
    picture={
      <span className="mr-auto grid size-9 place-items-center rounded-lg bg-muted text-soft-foreground">
        <EntryIcon className="size-5" entry={entry} />
      </span>
    }
    sub={sub}
  >
    {children}
  </InfoFrame>
)
