/*
 * Draws a Markdown table in a scrolling frame, with one toolbar for the whole table and a chip
 * that follows the row under the pointer. Position, visibility and check mark of the chip are
 * written directly to its element, so moving the pointer doesn't render the table again. Copying
 * reads the cells from the page through a module that is loaded on demand. Opened large, the
 * component renders itself once more inside a dialog, where a context hides the button that would
 * open another one.
 */
import { Check, Copy, Maximize2, X } from 'lucide-react'
import { createContext, type PointerEvent, type ReactNode, useContext, useEffect, useRef, useState } from 'react'
import { useTimedFlag } from '../../../kit/hooks/use-timed-flag.ts'
import { useReleaseAutoScroll } from '../../../kit/tools/transcript-scroll.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { showError } from '../../../kit/ui/toast/index.ts'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { Dialog, DialogBody, DialogClose, DialogContent, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { Prose } from '../prose.tsx'

export type TableFormat = 'table' | 'markdown' | 'csv'
const TABLE_FORMATS: readonly { format: TableFormat; label: string }[] = [
  { format: 'table', label: 'Copy as table' },
  { format: 'markdown', label: 'Copy as Markdown' },
  { format: 'csv', label: 'Copy as CSV' },
]

/** Whether a table is drawn in the dialog that shows it large. */
const IsLargeContext = createContext(false)
/**
 * How long the check mark on the row's chip stays.
 */
const COPIED_MS = 2000

/** A table that scrolls if it is too wide. It has controls to copy the table or the row under the pointer, and to open it large. */
export function MarkdownTable({ children }: { children?: ReactNode }) {
  const isLarge = useContext(IsLargeContext)
  const [isOpen, setOpen] = useState(false)
  // While the row's menu is open, the chip must neither move to another row nor disappear, or the
  // menu would lose its row.
  const [rowMenuOpen, setRowMenuOpen] = useState(false)
  const frame = useRef<HTMLDivElement>(null)
  const chip = useRef<HTMLDivElement>(null)
  const toolbar = useRef<HTMLDivElement>(null)
  const copied = useRef<ReturnType<typeof setTimeout>>(undefined)
  const whole = useTimedFlag()
  const releaseAutoScroll = useReleaseAutoScroll()

  // Runs once, because the frame is the same element for as long as the component exists. Rows
  // that arrive later are noticed through the observer in `watchScrollEdges`.
  useEffect(() => {
    const element = frame.current
    if (!element) return
    const stop = watchScrollEdges(element, () => {
      if (toolbar.current) placeBeside(toolbar.current, element)
      // A hidden chip has no width to place it by. `followRow` places it when it appears.
      if (chip.current?.hasAttribute('data-visible')) placeBeside(chip.current, element)
    })
    return () => {
      stop()
      clearTimeout(copied.current)
    }
  }, [])

  const followRow = ({ target }: PointerEvent) => {
    const [control, box] = [chip.current, frame.current]
    // Over the chip itself, the pointer is in no row of the table, so the chip stays where it is.
    if (!control || !box || !(target instanceof Element) || rowMenuOpen || control.contains(target)) return
    // Rows of the head are ignored, since only those within `tbody` match.
    const row = target.closest<HTMLTableRowElement>('tbody tr')
    if (!row) return
    // The check mark belongs to the row that was copied, so it is removed once the chip moves to
    // another.
    if (control.dataset.row !== String(row.rowIndex)) delete control.dataset.copied
    // `rowIndex` counts from the start of the table, including the head: below one head row, the
    // first row is 1. `copyRow` uses it as an index into `table.rows`, which counts the same way.
    control.dataset.row = String(row.rowIndex)
    control.style.top = `${box.offsetTop + row.offsetTop}px`
    control.style.height = `${row.offsetHeight}px`
    // Show it first, because a hidden element has no width.
    control.dataset.visible = ''
    placeBeside(control, box)
  }

  const copyRow = async (format: TableFormat) => {
    const table = frame.current?.querySelector('table')
    // Before the chip has been on a row, the number is `NaN`, which finds no row, so nothing is
    // copied.
    const row = table?.rows[Number(chip.current?.dataset.row)]
    if (!table || !row || !chip.current) return
    const isCopied = await tryCopy(format, ({ readTableContents, rowTexts }) => {
      const { head } = readTableContents(table)
      // Markdown and CSV get the head as well, so that the values keep their names. Cells for a
      // spreadsheet are copied without it.
      return format === 'table' || !head.length ? [rowTexts(row)] : [head, rowTexts(row)]
    })
    // The table may have been removed while the copy was awaited.
    if (!isCopied || !chip.current) return
    // Without this, the timer of an earlier copy would remove the new check mark too soon.
    clearTimeout(copied.current)
    chip.current.dataset.copied = ''
    copied.current = setTimeout(() => delete chip.current?.dataset.copied, COPIED_MS)
  }

  const copyWhole = async (format: TableFormat) => {
    const table = frame.current?.querySelector('table')
    if (!table) return
    const isCopied = await tryCopy(format, ({ readTableContents }) => {
      const { head, rows } = readTableContents(table)
      // Without a head, an empty first row would be copied.
      return head.length ? [head, ...rows] : rows
    })
    if (isCopied) whole.trigger()
  }

  const WholeGlyph = whole.active ? Check : Copy
  return (
    <div
      className="markdown-table"
      onPointerLeave={() => !rowMenuOpen && chip.current && delete chip.current.dataset.visible}
      onPointerMove={followRow}
    >
      <div className="markdown-table-frame" ref={frame}>
        <table dir="auto">{children}</table>
      </div>
      <div className="markdown-table-toolbar" ref={toolbar}>
        <div className="markdown-table-control">
          <CopyMenu label="Copy table" onCopy={copyWhole}>
            <WholeGlyph absoluteStrokeWidth size={14} strokeWidth={1.5} />
          </CopyMenu>
          {!isLarge && (
            <ToolbarTooltip label="Open large">
              <Button
                onClick={() => {
                  releaseAutoScroll()
                  setOpen(true)
                }}
                size="icon-sm"
                type="button"
                variant="ghost"
              >
                <Maximize2 absoluteStrokeWidth size={14} strokeWidth={1.5} />
              </Button>
            </ToolbarTooltip>
          )}
        </div>
      </div>
      <div className="markdown-table-row-copy" ref={chip}>
        <div className="markdown-table-control">
          <CopyMenu label="Copy row" onCopy={copyRow} onOpenChange={setRowMenuOpen}>
            <Copy absoluteStrokeWidth className="in-data-copied:hidden" size={13} strokeWidth={1.5} />
            <Check absoluteStrokeWidth className="hidden in-data-copied:block" size={13} strokeWidth={1.5} />
          </CopyMenu>
        </div>
      </div>
      {isOpen && (
        <MarkdownTableModal onOpenChange={setOpen} open>
          <IsLargeContext value>
            <MarkdownTable>{children}</MarkdownTable>
          </IsLargeContext>
        </MarkdownTableModal>
      )}
    </div>
  )
}

/**
 * The rows are read within the `try`, after the module has loaded. An error in loading, reading or
 * writing therefore ends in the same message, and callers get `false` instead of an exception.
 */
async function tryCopy(format: TableFormat, rowsIn: (copying: typeof import('./copy-table.ts')) => string[][]): Promise<boolean> {
  try {
    const copying = await import('./copy-table.ts')
    await copying.copy(rowsIn(copying), format)
    return true
  } catch (cause) {
    showError('Couldn’t copy the table', { cause })
    return false
  }
}

type CopyMenuProps = {
  children: ReactNode
  label: string
  /**
   * The menu doesn't wait for this promise, so the handler must deal with its own errors.
   */
  onCopy: (format: TableFormat) => Promise<void>
  onOpenChange?: (open: boolean) => void
}

const CopyMenu = ({ children, label, onCopy, onOpenChange }: CopyMenuProps) => (
  <DropdownMenu onOpenChange={(open) => onOpenChange?.(open)}>
    <DropdownMenuTrigger asChild>
      <Button aria-label={label} size="icon-sm" title={label} type="button" variant="ghost">
        {children}
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      {TABLE_FORMATS.map(({ format, label: name }) => (
        <DropdownMenuItem key={format} onClick={() => void onCopy(format)}>
          {name}
        </DropdownMenuItem>
      ))}
    </DropdownMenuContent>
  </DropdownMenu>
)

/** The gap between a table and a control beside it. */
const CONTROL_GAP = 4

/** The visible right edge of a table within its frame's parent, and the free space next to it. */
function trailing(frame: HTMLElement): { edge: number; room: number } {
  // One pixel of tolerance, because these sizes are rounded.
  const isScrollable = frame.scrollWidth > frame.clientWidth + 1
  const table = frame.querySelector('table')
  // The difference gives the table's position in the frame only if both offsets are measured from
  // the same ancestor.
  const end = table ? table.offsetLeft - frame.offsetLeft + table.offsetWidth : frame.clientWidth
  // In a frame of 600 pixels, a table of 450 at its left edge leaves room for 150. If the table
  // scrolls, it fills the frame and the room is 0.
  const visible = isScrollable ? frame.clientWidth : Math.min(frame.clientWidth, end)
  return { edge: frame.offsetLeft + visible, room: frame.clientWidth - visible }
}

/** Puts the controls beside the table, or over its edge if there isn't enough space. */
function placeBeside(box: HTMLElement, frame: HTMLElement): void {
  const { edge, room } = trailing(frame)
  const width = box.querySelector<HTMLElement>('.markdown-table-control')?.offsetWidth ?? 0
  // A control 30 pixels wide needs 34 pixels of room. A control that isn't drawn has width 0 and
  // doesn't count as outside.
  const isOutside = width > 0 && room >= width + CONTROL_GAP
  box.toggleAttribute('data-outside', isOutside)
  box.style.left = `${isOutside ? edge : edge - 4}px`
}

/** Marks the sides with more content to scroll to, on the next frame and whenever something changes. Returns a function that stops it. */
function watchScrollEdges(frame: HTMLElement, whenMeasured: () => void): () => void {
  // The id of the requested animation frame, or 0 if there is none.
  let wake = 0
  const measure = () => {
    // Several events before the next frame share one measurement.
    wake ||= requestAnimationFrame(() => {
      // Reset first, so that a change during the measurement can request another one.
      wake = 0
      // With 900 pixels of content in a frame of 600, scrolled by 100, there are 200 left at the
      // end.
      const behind = frame.scrollWidth - frame.clientWidth - frame.scrollLeft
      const isScrolled = frame.scrollLeft > 1
      frame.toggleAttribute('data-scroll-start', isScrolled)
      frame.toggleAttribute('data-scroll-end', behind > 1)
      // Comes after the sides are marked, so the controls are placed with every measurement,
      // including those caused by scrolling.
      whenMeasured()
    })
  }
  const observer = new ResizeObserver(measure)
  // The frame can keep its size while the table in it grows, so both are observed. Observing also
  // reports the first size, which starts the first measurement without any scrolling. In the
  // dialog, the nearest `data-transcript` is the dialog's own body.
  for (const element of [frame, frame.querySelector('table'), frame.closest('[data-transcript]')]) if (element) observer.observe(element)
  frame.addEventListener('scroll', measure, { passive: true })
  return () => {
    // A measurement that is still waiting would otherwise run after the component is gone.
    cancelAnimationFrame(wake)
    observer.disconnect()
    frame.removeEventListener('scroll', measure)
  }
}

type MarkdownTableModalProps = { children?: ReactNode; onOpenChange: (open: boolean) => void; open: boolean; title?: string }

/** The same table in a large dialog. It can grow there as in a transcript. */
const MarkdownTableModal = ({ children, onOpenChange, open, title = 'Table' }: MarkdownTableModalProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxHeight="52rem" maxWidth="80rem">
      <div className="-mt-1 -mr-2 -mb-2 flex items-start justify-between gap-4">
        <DialogTitle className="pt-1 wrap-anywhere">{title}</DialogTitle>
        <DialogClose asChild>
          <Button aria-label="Close" size="icon" variant="ghost">
            <X />
          </Button>
        </DialogClose>
      </div>
      <DialogBody className="@container/transcript" data-transcript="">
        {/* The table's controls are in the dialog's margin. */}
        <Prose className="mr-1 [--table-ground:var(--popover)] [--table-room:1.75rem]" headings="document" size="sm">
          {children}
        </Prose>
      </DialogBody>
    </DialogContent>
  </Dialog>
)
