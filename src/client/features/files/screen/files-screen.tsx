import { useAtom } from 'jotai'
import { useCallback, useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { folderOf } from '../../../../shared/host-path.ts'
import { fileHref, folderHref } from '../../../../shared/screen-routes.ts'
import type { ComputerPageProps } from '../page/contracts.ts'
import { ComputerPage } from '../page/computer-page.tsx'
import { followMissingFile } from '../page/folders/follow-missing.ts'
import { useFilesMenus } from '../menus/use-files-menus.tsx'
import { useIsNarrow } from '../page/places/use-is-narrow.ts'
import type { InfoItem } from '../../../common/files/info/info-item.ts'
import { ColumnEdge, type EdgeDrag } from '../../../kit/ui/column-edge.tsx'
import { useIsFilePageEdited } from '../../browser/page-editor/edit-page-control.tsx'
import { ENDS_ABOVE_BARS } from '../../../common/tabs/bare.tsx'
import { besideSmallWindows } from '../../../common/tabs/compose-state.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { ColumnMenuItem, ScreenColumnToggle, type LeftColumn } from '../../../common/tabs/left-column.tsx'
import { focusHomeIn, focusScreenHome, registerKeyboardHome } from '../../../kit/keyboard-focus/screen-home.ts'
import { RowMenuProvider, useRowMenu, useRowOfScreen, WIDE_ROW_ONLY } from '../../../common/tabs/row-slots.ts'
import { useChord } from '../../../common/base/rpc/command-stream.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { isFileToWriteIn, isFileWrittenElsewhere, isTextToWriteIn, writeInOpen } from '../../../common/files/live/write-once-open.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../../../common/files/open/scroll-open-file.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { selectSurface } from '../../../kit/tools/select-surface.ts'
import { keptAtom } from '../../../common/base/kept-state.ts'
import { InfoBeside, type AskedInfo } from './info-beside.tsx'
import { OpenFile } from './open-file.tsx'
import { PickedInstead, useIsPictureCovered } from './picked-instead.tsx'
import { createPickedRows } from './picked-rows.ts'
import type { FilesStep } from './steps.ts'
import { ToldPlace } from './told-place.ts'
import { useFilesStep, type FilesWay } from './use-files-step.ts'
import { usePageSteps } from './use-page-steps.ts'
import { useQuickLook } from './use-quick-look.tsx'
import { useScreenKeys } from './use-screen-keys.ts'
import { isDrawn, writeInOpened } from './write-in-opened.ts'

const besideOpenAtom = keptAtom<boolean>('view', 'files-beside.v1', true)
const besideWidthAtom = keptAtom<number>('view', 'files-beside-width.v1', 280)
/** The width of the folder next to an open file, in layout pixels. */
const BESIDE = { narrowest: 200, widest: 480 }

/** Keeps lists and files clear of the information card. */
const ROOM_FOR_INFO = '[&>section]:mr-79 [&:not(:has(>section))_[data-files-listing]]:pr-79'

/** Keeps a file above the bars at the bottom of the window. The ground on which it lies goes on behind them. */
const FILE_ABOVE_BARS = cn(
  ENDS_ABOVE_BARS,
  'after:absolute after:inset-x-0 after:bottom-0 after:h-(--foot-bars,0px) has-data-[ground=shell]:after:bg-shell',
)

const CLEAR_OF_SMALL_WINDOWS = besideSmallWindows(360)

type FilesScreenProps = {
  /** The step in the tab's address. */
  step: FilesStep
  /** The file wasn't opened from its folder, so the folder stays hidden until the person asks for it. */
  isFileAlone: boolean
}

/** A Files tab: a folder, or a file next to the folder from which it was opened. */
export function FilesScreen({ isFileAlone, step: routed }: FilesScreenProps) {
  const way = useFilesStep(routed)
  const { go, step } = way
  const slots = useRowOfScreen()
  const isUp = useIsActiveTab()
  const { openScreen } = useWindow()
  const file = step.file === undefined ? undefined : expandHomePath(step.file, api?.homeDir)

  const [frame, setFrame] = useState<HTMLElement | null>(null)
  const folderPart = useRef<HTMLDivElement>(null)
  const filePart = useRef<HTMLElement>(null)
  const isNarrow = useIsNarrow(frame)
  const staysAlone = useStaysAlone(file, isFileAlone)
  const beside = useBeside(staysAlone, isNarrow)
  const isFolderShown = file === undefined || beside.isOpen

  const column: LeftColumn = { isOpen: isFolderShown, name: 'folder', onToggle: beside.toggle }
  const rowMenu = useRowMenu()

  const [rows] = useState(createPickedRows)
  const [folder, setFolder] = useState<string>()
  const onChosen = useChosen(way, file)
  const onSelectionChange = useCallback<NonNullable<ComputerPageProps['onSelectionChange']>>(
    (selected, hostPathOf) => rows.set(selected, hostPathOf),
    [rows],
  )

  useEffect(() => {
    // The selection in a hidden folder doesn't count as what the person is looking at.
    if (!isFolderShown) rows.set([], () => undefined)
  }, [isFolderShown, rows])

  const [info, setInfo] = useState<AskedInfo>()
  const showInfo = (items: readonly InfoItem[]) => setInfo({ items, picked: rows.now() })
  useChord('fileInfo', () => (info ? setInfo(undefined) : showInfo([])), isUp)

  const quickLook = useQuickLook({
    openFile: (target) =>
      openScreen(
        target.kind === 'file'
          ? fileHref(target.tab.hostPath, folder ?? folderOf(target.tab.hostPath))
          : folderHref(target.folder.hostPath),
      ),
  })
  const openFile: ComputerPageProps['onOpenFile'] = (entry, hostPath, tree) => {
    const isWrittenIn = isFileToWriteIn(hostPath)
    flushSync(() => {
      if (isWrittenIn) beside.putAway()
      go({ type: 'openFile', file: hostPath, select: entry.path, ...(tree !== undefined && { tree }) })
    })
    const part = filePart.current
    const goOnInRows = () => (folderPart.current ? focusRows(folderPart.current) : part && focusContent(part))
    if (isWrittenIn && part) writeInOpened(part, hostPath, goOnInRows)
    // What is typed for it must not reach the files.
    else if (isFileWrittenElsewhere(hostPath) && part) focusContentOnceDrawn(part)
    else goOnInRows()
  }
  const closeFile = () => {
    beside.putAway()
    go({ type: 'closeFile' })
  }
  const onPageStep = usePageSteps({ isFileAlone: staysAlone, leaveFile: closeFile, shown: step })
  const isPageEdited = useIsFilePageEdited()
  const isPictureCovered = useIsPictureCovered(file, rows)
  /** In a tab that was opened for the file alone, there is no folder to go back to. */
  const isAlone = staysAlone && !beside.isOpen
  useScreenKeys({
    file: filePart,
    folder: folderPart,
    isPicked: () => rows.now().length === 1 && rows.now()[0].hostPath === file,
    screen: frame,
    leave() {
      if (info) setInfo(undefined)
      else if (file !== undefined && beside.isOver) beside.putAway()
      else if (file !== undefined && !isPageEdited && !isAlone) closeFile()
      else return false
      return true
    },
  })
  useHomes({ file, filePart, folderPart, isFolderOver: beside.isOver, isFolderShown })

  return (
    <div
      className={cn('relative flex size-full min-h-0 overflow-clip bg-background outline-none', info && !isNarrow && ROOM_FOR_INFO)}
      ref={setFrame}
      // Has the keyboard after a click on something here that doesn't take it, such as the information card.
      tabIndex={-1}
    >
      <ToldPlace file={file} folder={folder} rows={rows} />
      {isFolderShown && (
        <div
          className={cn(
            'relative min-h-0 min-w-0',
            file === undefined && 'flex-1',
            file !== undefined && 'flex-none border-r border-border',
            file !== undefined && isNarrow && 'absolute inset-y-0 left-0 z-30 max-w-[85%] bg-background shadow-float-md',
          )}
          data-keyboard-home={file !== undefined && !beside.isOver ? 'beside' : ''}
          ref={folderPart}
          style={file === undefined ? undefined : { width: beside.width }}
        >
          <ComputerPage
            onFolderChange={setFolder}
            onInfoShow={showInfo}
            onOpenFile={openFile}
            onSelectionChange={onSelectionChange}
            useMenus={useFilesMenus}
            way={way}
            {...(slots && { slots })}
            {...(file === undefined ? quickLook.props : { besideFile: file, onChosen })}
          />
          {file !== undefined && !isNarrow && <BesideEdge column={folderPart} />}
        </div>
      )}
      {file !== undefined && <ScreenColumnToggle {...column} className={WIDE_ROW_ONLY} slot={slots?.lead} />}
      {file !== undefined && (
        <section
          aria-label="Open file"
          className={cn('relative flex min-w-0 flex-1 outline-none', FILE_ABOVE_BARS)}
          data-keyboard-home
          data-slot="open-file"
          // The file itself may not have the focus.
          onKeyDown={selectSurface}
          onMouseDown={(event) => {
            const { clientX: x, clientY: y, currentTarget: part } = event
            if (event.button !== 0 || !isTextToWriteIn(file) || isDrawn(part)) return
            // Nothing is there yet that could take the focus.
            event.preventDefault()
            writeInOpened(part, file, () => focusContent(part), { x, y })
          }}
          onPointerDown={beside.putAway}
          ref={filePart}
          tabIndex={-1}
        >
          <div className="flex min-w-0 flex-1" style={CLEAR_OF_SMALL_WINDOWS}>
            <RowMenuProvider
              value={
                <>
                  <ColumnMenuItem {...column} />
                  {rowMenu}
                </>
              }
            >
              <OpenFile
                actionsInto={isPictureCovered ? null : slots?.tail}
                hostPath={file}
                onGone={(since) => void followMissingFile(file, since)}
                onInfo={() => showInfo([])}
                onSavedElsewhere={(saved) => go({ type: 'openFile', file: saved })}
                onPageStep={onPageStep}
                putAway={closeFile}
                isSource={step.source === true}
                onSourceChange={(isShown) => go({ type: 'showSource', file: step.file!, isShown })}
                {...(step.version !== undefined && { version: step.version })}
              />
            </RowMenuProvider>
          </div>
          {isPictureCovered && <PickedInstead rows={rows} />}
        </section>
      )}
      {info && <InfoBeside asked={info} file={file} onClose={() => setInfo(undefined)} rows={rows} />}
      {quickLook.dialog}
    </div>
  )
}

/**
 * While a key is held down, a file is only shown once the person has rested on it for this long. So the files in between aren't loaded.
 */
const HELD_SHOW_REST_MS = 150

/** Shows the file that the person has gone to in the list in place of the open one. */
function useChosen({ go }: FilesWay, file: string | undefined): NonNullable<ComputerPageProps['onChosen']> {
  const resting = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(resting.current), [file])
  return (chosen, isHeld) => {
    clearTimeout(resting.current)
    if (!chosen || chosen.file === file) return
    const show = () => go({ type: 'followFile', ...chosen })
    if (isHeld) resting.current = setTimeout(show, HELD_SHOW_REST_MS)
    else show()
  }
}

/** A file that was opened without its folder stays that way while it is open, even if the tab goes back or forward. */
function useStaysAlone(file: string | undefined, isFileAlone: boolean): boolean {
  const [alone, setAlone] = useState<string>()
  const next = isFileAlone || file === alone ? file : undefined
  if (next !== alone) setAlone(next)
  return next !== undefined
}

/**
 * Whether the folder is shown next to the open file. If there isn't enough room for both, the folder covers the file while the person wants
 * to see it.
 */
function useBeside(isFileAlone: boolean, isNarrow: boolean) {
  const [isKept, setKept] = useAtom(besideOpenAtom)
  const [width] = useAtom(besideWidthAtom)
  const [isAskedFor, setAskedFor] = useState(false)
  const [isOver, setOver] = useState(false)
  const isOpen = isNarrow ? isOver : isFileAlone ? isAskedFor : isKept
  return {
    isOpen,
    isOver: isNarrow && isOver,
    width,
    putAway: () => setOver(false),
    toggle: () => {
      if (isNarrow) return setOver(!isOver)
      setAskedFor(!isOpen)
      setKept(!isOpen)
    },
  }
}

function BesideEdge({ column }: { column: RefObject<HTMLElement | null> }) {
  const [width, keep] = useAtom(besideWidthAtom)
  const dragRef = useRef<EdgeDrag>(undefined)
  const widthNow = () => column.current?.offsetWidth ?? width
  return (
    <ColumnEdge
      aria-label="Resize the folder"
      aria-valuenow={width}
      dragRef={dragRef}
      draw={(next) => column.current?.style.setProperty('width', `${next}px`)}
      keep={() => keep(widthNow())}
      measure={() => ({ ...BESIDE, width: widthNow() })}
      side="right"
    />
  )
}

type Homes = {
  file: string | undefined
  filePart: RefObject<HTMLElement | null>
  folderPart: RefObject<HTMLElement | null>
  isFolderOver: boolean
  isFolderShown: boolean
}

/**
 * Gives the focus to the open file or, without one, to the rows of the folder. Beside a file, the rows only have it once the person has gone
 * there: what they type for the file must never reach other files.
 */
function useHomes({ file, filePart, folderPart, isFolderOver, isFolderShown }: Homes): void {
  const isFileShown = file !== undefined
  /** Gives the keyboard to a text that is still opening, or that the person has opened again. Returns false for all others. */
  const writeInFile = useEffectEvent((part: HTMLElement) => {
    if (file === undefined) return false
    if (writeInOpen(part, file)) return true
    if (!isTextToWriteIn(file) || isDrawn(part)) return false
    writeInOpened(part, file, () => focusContent(part))
    return true
  })
  useEffect(() => {
    const folder = folderPart.current
    if (!folder) return undefined
    return registerKeyboardHome(folder, () => focusRows(folder))
  }, [folderPart, isFolderShown])
  useEffect(() => {
    const part = filePart.current
    if (!part) return undefined
    let stopWaiting = () => {}
    const unregister = registerKeyboardHome(part, () => {
      stopWaiting()
      if (!writeInFile(part) && !focusContent(part)) stopWaiting = focusContentOnceDrawn(part)
    })
    return () => {
      stopWaiting()
      unregister()
    }
  }, [filePart, isFileShown])
  useEffect(() => {
    if (isFolderOver && folderPart.current) focusRows(folderPart.current)
    // The element that had the focus may have been removed with the file or the folder.
    else focusScreenHome({ leaving: false })
  }, [folderPart, isFileShown, isFolderOver, isFolderShown])
  useEffect(() => {
    // The person has gone back to the file from its folder, whose rows still have the focus.
    if (filePart.current && folderPart.current?.contains(document.activeElement)) focusHomeIn(filePart.current)
  }, [filePart, folderPart, isFileShown])
}

/** Focuses what scrolls in an open file, or the cells of a table. Returns false if the file has neither, or isn't drawn yet. */
function focusContent(part: HTMLElement): boolean {
  return ['[role=grid]', `[${FILE_SCROLLER_ATTRIBUTE}]`].some((selector) => {
    const content = part.querySelector<HTMLElement>(selector)
    content?.focus({ preventScroll: true })
    return content !== null && document.activeElement === content
  })
}

/** Focuses the file as a whole, and its content as soon as that is drawn, unless the focus has moved on. Returns a function that ends it. */
function focusContentOnceDrawn(part: HTMLElement): () => void {
  part.focus({ preventScroll: true })
  const drawing = new MutationObserver(() => (document.activeElement !== part || focusContent(part)) && drawing.disconnect())
  drawing.observe(part, { childList: true, subtree: true })
  return () => drawing.disconnect()
}

function focusRows(folder: HTMLElement): void {
  const listing = folder.querySelector('[data-file-system-listing]')?.parentElement ?? folder.querySelector('[data-files-listing] button')
  if (listing instanceof HTMLElement) listing.focus({ preventScroll: true })
}
