import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { useAtom } from 'jotai'
import { CodeXml, Eye, Info, WrapText } from 'lucide-react'
import { useState, type ReactNode, type RefObject } from 'react'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../../../shared/shortcuts.ts'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { formatAcceleratorText } from '../../../../kit/tools/format-accelerator.ts'
import { flushOpenFile } from '../../../../common/files/live/open-editors.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import {
  DropdownMenuCheckboxItem,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
} from '../../../../kit/ui/dropdown-menu.tsx'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'
import { isInWideRow, useRowMenu, useRowOfScreen, WIDE_ROW_ONLY } from '../../../../common/tabs/row-slots.ts'
import { FileAskButton } from './file-comment-button.tsx'
import type { FileRef } from '../../../../common/files/file-ref.ts'
import { wrapLinesAtom } from './wrap-lines.ts'

const FileActionsMenu = late(async () => (await import('../../open-elsewhere/file-actions-menu.tsx')).FileActionsMenu)

/**
 * What the person has typed is saved before another view reads the file. If the disk doesn't answer, the switch waits no longer than this.
 */
const SAVE_LIMIT_MS = 1000

type FileActionsProps = {
  file: FileRef
  /** The element that holds the file's view. */
  frameRef: RefObject<HTMLElement | null>
  isText: boolean
  onInfo?: (() => void) | undefined
  /** The menu for a file that is shown as a page. */
  pageMenu?: ReactNode
  /** For a file that can be shown both as text and in a richer view. */
  source?: { isSource: boolean; richView: string; toggle: (() => void) | undefined } | undefined
}

export function FileActions({ file, frameRef, isText, onInfo, pageMenu, source }: FileActionsProps) {
  const [wrapLines, setWrapLines] = useAtom(wrapLinesAtom)
  const label = source?.isSource ? `Show as ${source.richView}` : 'Show source'
  const SourceIcon = source?.isSource ? Eye : CodeXml
  const hasOther = source?.toggle !== undefined
  async function toggleSource() {
    const hadKeyboard = frameRef.current?.contains(document.activeElement)
    await saved(file.hostPath)
    source?.toggle?.()
    if (hadKeyboard && frameRef.current) focusNextView(frameRef.current)
  }
  return (
    <>
      {hasOther && (
        <ToolbarTooltip label={label}>
          <Button className={WIDE_ROW_ONLY} onClick={() => void toggleSource()} size="icon" type="button" variant="ghost-toolbar">
            <SourceIcon absoluteStrokeWidth size={16} strokeWidth={1.5} />
          </Button>
        </ToolbarTooltip>
      )}
      {onInfo && (
        <ToolbarTooltip chord="fileInfo" label="Info">
          <Button className={WIDE_ROW_ONLY} onClick={onInfo} size="icon" type="button" variant="ghost-toolbar">
            <Info absoluteStrokeWidth size={16} strokeWidth={1.5} />
          </Button>
        </ToolbarTooltip>
      )}
      <FileAskButton name={file.filename} path={file.hostPath} />
      <FileActionsMenu file={file} isInBar>
        {hasOther && (
          <DropdownMenuItem onClick={() => void toggleSource()}>
            <SourceIcon size={16} />
            {label}
          </DropdownMenuItem>
        )}
        {isText && (
          <DropdownMenuCheckboxItem checked={wrapLines} onCheckedChange={setWrapLines}>
            <WrapText size={16} />
            Wrap long lines
          </DropdownMenuCheckboxItem>
        )}
        {onInfo && (
          <DropdownMenuItem onClick={onInfo}>
            <Info size={16} />
            Info
            <DropdownMenuShortcut>{shortcutOf('fileInfo')}</DropdownMenuShortcut>
          </DropdownMenuItem>
        )}
        <HiddenButtonRows />
        {(hasOther || isText || onInfo) && <DropdownMenuSeparator />}
        {pageMenu && (
          <>
            {pageMenu}
            <DropdownMenuSeparator />
          </>
        )}
      </FileActionsMenu>
    </>
  )
}

/** The menu rows for the buttons that are hidden when the menu opens. */
function HiddenButtonRows() {
  const tail = useRowOfScreen()?.tail
  const rows = useRowMenu()
  const [isWide] = useState(() => tail !== undefined && isInWideRow(tail))
  return isWide ? null : rows
}

const shortcutOf = (chord: WindowShortcutId) => formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS[chord].accelerator, isMacOS()))

const saved = (hostPath: string): Promise<unknown> => settledWithin(flushOpenFile(hostPath), SAVE_LIMIT_MS)

/** How many frames to wait for a view that can take the focus. */
const FOCUS_WAIT_FRAMES = 120

/** Moves the focus into the view that replaces the focused one, unless the person does something else first. */
function focusNextView(frame: HTMLElement): void {
  const over = new AbortController()
  for (const act of ['keydown', 'pointerdown']) addEventListener(act, () => over.abort(), { capture: true, signal: over.signal })
  const look = (framesLeft: number) =>
    requestAnimationFrame(() => {
      if (over.signal.aborted) return
      const places = Array.from(frame.querySelectorAll<HTMLElement>('[contenteditable=true], [role=grid]'))
      const place = places.find((one) => !one.closest('[inert]'))
      if (!place && framesLeft > 0) return look(framesLeft - 1)
      place?.focus({ preventScroll: true })
      over.abort()
    })
  look(FOCUS_WAIT_FRAMES)
}
