import { GalleryVertical, Search } from 'lucide-react'
import { useEffect, useRef, useState, type ComponentProps } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { useFindTarget } from '../../../../kit/find/find-target.ts'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { FindRow } from '../../../../kit/find/find-row.tsx'

/** The toolbar above a document: navigation on the left, actions on the right. */
export const ViewerToolbar = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    aria-label="Document"
    data-slot="viewer-toolbar"
    role="toolbar"
    {...props}
    className={cn('flex h-10 min-w-0 flex-none items-center gap-0.5 border-b border-border px-2 text-sm text-soft-foreground', className)}
  />
)

export const ViewerToolbarSpacer = () => <span aria-hidden className="min-w-2 flex-1" />

export const ViewerRailToggle = ({ onToggle, open }: { onToggle: () => void; open: boolean }) => (
  <IconButton
    aria-pressed={open}
    className="size-7 p-0"
    icon={GalleryVertical}
    onClick={onToggle}
    tooltip={open ? 'Hide thumbnails' : 'Show thumbnails'}
    variant="ghost-toolbar"
  />
)

type ViewerPageControlProps = {
  count: number
  /** The page being read, counted from 1. */
  page: number
  /** What this document calls a page, such as "slide". */
  name?: string
}

export const ViewerPageControl = ({ count, name = 'Page', page }: ViewerPageControlProps) => (
  <span className="truncate px-1.5 tabular-nums">{count > 0 && `${name} ${Math.min(page, count)} of ${count}`}</span>
)

type ViewerFindControlProps = {
  /** The position among the matches, in words: "2 of 14". */
  found: string
  hasMatches: boolean
  isStepping?: boolean
  /** Moves the focus out of the search field. */
  onClosed?: () => void
  onStep: (isForward: boolean) => void
  /** Called with empty words when the search is closed. */
  onWords: (words: string) => void
  words: string
}

/**
 * The search field in a document's toolbar. It uses the viewer's own search. The window's find commands reach it if the viewer's root is
 * marked `data-find-surface`.
 */
export function ViewerFindControl({ onClosed, onStep, onWords, words, ...found }: ViewerFindControlProps) {
  const [isOpen, setOpen] = useState(false)
  const anchor = useRef<HTMLSpanElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const [asked, setAsked] = useState(0)
  const open = () => {
    setOpen(true)
    setAsked((count) => count + 1)
  }
  useFindTarget({ anchor, findAgain: (isForward) => (isOpen ? onStep(isForward) : open()), openFind: open })
  useEffect(() => field.current?.select(), [asked])
  return (
    <span className="flex min-w-7 justify-end" ref={anchor}>
      {isOpen ? (
        <FindRow
          {...found}
          className="h-7 w-64 rounded-sm bg-field pr-0.5 pl-2 shadow-none inset-ring inset-ring-input has-[input:focus-visible]:outline-3 has-[input:focus-visible]:outline-ring/50"
          label="Find in this document"
          onClose={() => {
            setOpen(false)
            onWords('')
            onClosed?.()
          }}
          onStep={onStep}
          onWords={onWords}
          ref={field}
          words={words}
        />
      ) : (
        <IconButton className="size-7 p-0" icon={Search} onClick={open} tooltip="Find" variant="ghost-toolbar" />
      )}
    </span>
  )
}
