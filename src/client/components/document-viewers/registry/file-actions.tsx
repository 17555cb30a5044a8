import { useAtom } from 'jotai'
import { CodeXml, Eye, Info, WrapText } from 'lucide-react'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../../shared/shortcuts.ts'
import { isMacOS } from '../../../../shared/os-conventions.ts'
import { useIsActiveTab } from '../../../hooks/active-tab.ts'
import { formatAcceleratorText } from '../../../lib/format-accelerator.ts'
import { flushOpenFile } from '../../../lib/live-files/open-editors.ts'
import { late } from '../../late.tsx'
import { Button } from '../../ui/button.tsx'
import { DropdownMenuCheckboxItem, DropdownMenuItem, DropdownMenuSeparator, DropdownMenuShortcut } from '../../ui/dropdown-menu.tsx'
import { ToolbarTooltip } from '../../ui/toolbar-tooltip.tsx'
import { useChord } from '../../window/shell/command-stream.ts'
import { FileAskButton } from './file-ask-button.tsx'
import type { FileRef } from './types.ts'
import { wrapLinesAtom } from './wrap-lines.ts'

const FileActionsMenu = late(async () => (await import('../../open-elsewhere/file-actions-menu.tsx')).FileActionsMenu)

/** What is typed is saved before the other view reads the file; a disk that does not answer keeps nobody here for longer. */
const SAVE_LIMIT_MS = 1000

type FileActionsProps = {
  file: FileRef
  /** Its text is on screen. */
  isText: boolean
  onInfo?: (() => void) | undefined
  /** For a file that can be shown as its text and as more than that. */
  source?: { isSource: boolean; richView: string; toggle: (() => void) | undefined } | undefined
}

/** What can be done with an open file, for the row above it. */
export function FileActions({ file, isText, onInfo, source }: FileActionsProps) {
  const [wrapLines, setWrapLines] = useAtom(wrapLinesAtom)
  const isUp = useIsActiveTab()
  const label = source?.isSource ? `Show as ${source.richView}` : 'Show source'
  const SourceIcon = source?.isSource ? Eye : CodeXml
  const toggleSource = source?.toggle && (() => void saved(file.hostPath).then(source.toggle))
  useChord('fileSource', () => toggleSource?.(), isUp && toggleSource !== undefined)
  return (
    <>
      {toggleSource && (
        <ToolbarTooltip chord="fileSource" label={label}>
          <Button onClick={toggleSource} size="icon" type="button" variant="ghost-toolbar">
            <SourceIcon absoluteStrokeWidth size={16} strokeWidth={1.5} />
          </Button>
        </ToolbarTooltip>
      )}
      {onInfo && (
        <ToolbarTooltip chord="fileInfo" label="Info">
          <Button onClick={onInfo} size="icon" type="button" variant="ghost-toolbar">
            <Info absoluteStrokeWidth size={16} strokeWidth={1.5} />
          </Button>
        </ToolbarTooltip>
      )}
      <FileAskButton name={file.filename} path={file.hostPath} />
      <FileActionsMenu file={file} isInBar>
        {toggleSource && (
          <DropdownMenuItem onClick={toggleSource}>
            <SourceIcon size={16} />
            {label}
            <DropdownMenuShortcut>{shortcutOf('fileSource')}</DropdownMenuShortcut>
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
        {(toggleSource || isText || onInfo) && <DropdownMenuSeparator />}
      </FileActionsMenu>
    </>
  )
}

const shortcutOf = (chord: WindowShortcutId) => formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS[chord].accelerator, isMacOS()))

const saved = (hostPath: string): Promise<unknown> =>
  Promise.race([flushOpenFile(hostPath).catch(() => undefined), new Promise((resolve) => setTimeout(resolve, SAVE_LIMIT_MS))])
