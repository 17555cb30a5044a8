import '@excalidraw/excalidraw/index.css'
import './excalidraw.css'
import { CaptureUpdateAction, Excalidraw, getCommonBounds, MainMenu } from '@excalidraw/excalidraw'
import type {
  ExcalidrawImperativeAPI,
  ExcalidrawInitialDataState,
  ExcalidrawProps,
  NormalizedZoomValue,
} from '@excalidraw/excalidraw/types'
import { useContext, useEffect, useRef, useState, type DragEvent, type KeyboardEvent, type MouseEvent, type RefObject } from 'react'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { OpenGesturesContext } from '../../../kit/tools/open-gestures.ts'
import { useTheme } from '../../../common/base/theme-provider.tsx'
import type { DrawingCanvas } from './excalidraw-session.ts'
import { isOwnPicture } from './restore.ts'
import type { ImageFiles, SceneElement } from './scene/element.ts'
import type { Scene } from './scene/read.ts'

type Report = (elements: readonly SceneElement[], appState: unknown, files: ImageFiles) => void

type DrawingBoardProps = {
  name: string
  onChange: Report
  /** Called once the canvas has drawn the scene and reported it. */
  onReady: (api: ExcalidrawImperativeAPI) => void
  readOnly: boolean
  scene: Scene
}

const ACTIONS: ExcalidrawProps['UIOptions'] = {
  canvasActions: { export: false, loadScene: false, saveAsImage: false, saveToActiveFile: false, toggleTheme: false },
}

/** The width of the canvas's tools beside its menu. */
const TOOLS_WIDTH = 700

/** The canvas itself. It measures in screen pixels, so it is kept outside of the interface's zoom. Its tools are scaled to fit. */
export function DrawingBoard({ name, onChange, onReady, readOnly, scene }: DrawingBoardProps) {
  const zoom = useContext(AppZoomContext)
  const gesturesFor = useContext(OpenGesturesContext)
  const { resolvedTheme } = useTheme()
  const [initialData] = useState(() => initialDataOf(scene))
  const canvas = useRef<ExcalidrawImperativeAPI>(undefined)
  const isReady = useRef(false)
  const hear: Report = (...report) => {
    onChange(...report)
    if (!isReady.current && canvas.current) {
      showWhole(canvas.current)
      onReady(canvas.current)
    }
    isReady.current = true
  }
  const openLink: ExcalidrawProps['onLinkOpen'] = ({ link }, event) => {
    event.preventDefault()
    if (link) gesturesFor({ kind: 'page', url: link }).onClick(event.detail.nativeEvent as unknown as MouseEvent)
  }
  const board = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { current } = board
    if (!current) return undefined
    const observer = new ResizeObserver(() => {
      const { height, width } = current.getBoundingClientRect()
      const toolsZoom = Math.max(1, Math.min(zoom, width / TOOLS_WIDTH))
      current.style.setProperty('--tools-zoom', `${toolsZoom}`)
      current.style.setProperty('--tools-height', `${height / toolsZoom}px`)
    })
    observer.observe(current)
    return () => observer.disconnect()
  }, [zoom])
  // Most keys are for drawing. Escape would otherwise also close the file.
  const keepKeys = (event: KeyboardEvent) => {
    if (!event.altKey && !event.ctrlKey && !event.metaKey) event.stopPropagation()
  }
  // The help dialog contains nothing focusable, so Escape never reaches it.
  const closeHelp = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || canvas.current?.getAppState().openDialog?.name !== 'help') return
    event.stopPropagation()
    canvas.current.updateScene({ appState: { openDialog: null } })
  }
  // The canvas only keeps its menu in view if the canvas fills the window, so move the menu here.
  const fitMenu = () =>
    requestAnimationFrame(() => {
      const menu = board.current?.querySelector<HTMLElement>('.popover:has(.context-menu)')
      if (!board.current || !menu) return
      const [room, place] = [board.current, menu].map((element) => element.getBoundingClientRect()) as [DOMRect, DOMRect]
      menu.style.translate = `${Math.min(0, room.right - place.right)}px ${Math.min(0, room.bottom - place.bottom)}px`
    })
  return (
    <div
      className="absolute inset-0"
      onContextMenu={fitMenu}
      onDropCapture={(event) => void addDropped(event)}
      onKeyDown={keepKeys}
      onKeyDownCapture={closeHelp}
      ref={board}
      style={{ zoom: 1 / zoom }}
    >
      <Excalidraw
        UIOptions={ACTIONS}
        aiEnabled={false}
        excalidrawAPI={(api) => void (canvas.current = api)}
        initialData={initialData}
        langCode="en"
        name={name}
        onDuplicate={withoutPages}
        onChange={hear as unknown as NonNullable<ExcalidrawProps['onChange']>}
        onLinkOpen={openLink}
        theme={resolvedTheme}
        validateEmbeddable={false}
        viewModeEnabled={readOnly}
      >
        <MainMenu>
          <MainMenu.DefaultItems.SearchMenu />
          <MainMenu.DefaultItems.Help />
          <MainMenu.DefaultItems.ClearCanvas />
          <MainMenu.Separator />
          <MainMenu.DefaultItems.ChangeCanvasBackground />
        </MainMenu>
      </Excalidraw>
    </div>
  )
}

/** The room between a whole drawing and the tools around it. */
const SHARE_OF_CANVAS = 0.8
const ZOOM = { least: 0.1, most: 2 }

/**
 * A drawing opens as large as fits. A few small shapes keep a natural size. The canvas's own fitting rounds down to steps of 10%, which can
 * halve a large drawing.
 */
function showWhole(api: ExcalidrawImperativeAPI): void {
  const elements = api.getSceneElements()
  if (!elements.length) return
  const [left, top, right, bottom] = getCommonBounds(elements)
  const { height, width } = api.getAppState()
  const fitting = SHARE_OF_CANVAS * Math.min(width / (right - left), height / (bottom - top))
  const value = Math.min(ZOOM.most, Math.max(ZOOM.least, fitting)) as NormalizedZoomValue
  const scrollX = width / 2 / value - (left + right) / 2
  const scrollY = height / 2 / value - (top + bottom) / 2
  api.updateScene({ appState: { scrollX, scrollY, zoom: { value } }, captureUpdate: CaptureUpdateAction.NEVER })
}

/** What is pasted or dropped may hold a stranger's page, which would look like a part of the app. */
const withoutPages: NonNullable<ExcalidrawProps['onDuplicate']> = (elements) => elements.filter(({ type }) => type !== 'iframe')

/**
 * The canvas opens a dropped drawing in place of the current one, even if it is only hidden in a picture. So the file is pasted at that
 * place instead, which only adds to the drawing.
 */
async function addDropped(event: DragEvent<HTMLElement>): Promise<void> {
  const { clientX, clientY, currentTarget, dataTransfer } = event
  const [file] = dataTransfer.files
  if (!file) return
  event.preventDefault()
  event.stopPropagation()
  const clipboardData = new DataTransfer()
  if (file.name.toLowerCase().endsWith('.excalidraw')) clipboardData.setData('text/plain', await file.text())
  else clipboardData.items.add(file)
  currentTarget.querySelector<HTMLElement>('.excalidraw')?.focus()
  document.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY }))
  document.dispatchEvent(new ClipboardEvent('paste', { clipboardData }))
}

/** What the canvas starts with. Of the file's state only the background settings are used, because the rest belongs to whoever saved it. */
const initialDataOf = ({ elements, files, settings }: Scene) =>
  ({
    appState: settings,
    elements,
    files: Object.fromEntries(Object.entries(files).filter(([, file]) => isOwnPicture(file))),
    scrollToContent: true,
  }) as unknown as ExcalidrawInitialDataState

/** The canvas as the session uses it. Does nothing once the canvas has been removed. */
export const drawingCanvasOf = (api: ExcalidrawImperativeAPI, root: RefObject<HTMLElement | null>): DrawingCanvas => ({
  update({ elements, isOwn = false, settings }) {
    if (!root.current) return
    api.updateScene({
      ...(elements && { elements: elements as never }),
      ...(settings && { appState: settings as never }),
      captureUpdate: isOwn ? CaptureUpdateAction.IMMEDIATELY : CaptureUpdateAction.NEVER,
    })
  },
  addFiles(files) {
    if (root.current) api.addFiles(files.filter(isOwnPicture) as never)
  },
  isPressed: () => root.current !== null && api.getAppState().cursorButton === 'down',
})
