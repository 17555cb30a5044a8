/*
 * Mounts Excalidraw on a scene and gives a session the means to work with it. The scene goes in
 * once, as initial data; the canvas's API is held back until the first change report, and only
 * then goes to `onReady`. From there, changes by the person come out through `onChange`, and
 * changes from outside go in through the object that `drawingCanvasOf` makes of that API. Pictures
 * pass the same `isOwnPicture` filter on both ways in.
 */
import '@excalidraw/excalidraw/index.css'
import './excalidraw.css'
import { CaptureUpdateAction, Excalidraw, MainMenu } from '@excalidraw/excalidraw'
import type { ExcalidrawImperativeAPI, ExcalidrawInitialDataState, ExcalidrawProps } from '@excalidraw/excalidraw/types'
import { useContext, useRef, useState, type MouseEvent, type RefObject } from 'react'
import { AppZoomContext } from '../../hooks/use-app-zoom-style.ts'
import { OpenGesturesContext } from '../links/open-gestures.ts'
import { useTheme } from '../theme-provider.tsx'
import type { DrawingCanvas } from './excalidraw-session.ts'
import { isOwnPicture } from './restore.ts'
import type { ImageFiles, SceneElement } from './scene/element.ts'
import type { Scene } from './scene/read.ts'

type Report = (elements: readonly SceneElement[], appState: unknown, files: ImageFiles) => void

type DrawingBoardProps = {
  name: string
  onChange: Report
  /** Hands the canvas over once it has drawn the scene, and told of it. */
  onReady: (api: ExcalidrawImperativeAPI) => void
  readOnly: boolean
  scene: Scene
}

/**
 * Takes these entries out of the canvas's own interface; the theme comes from the app through the
 * `theme` prop instead.
 */
const ACTIONS: ExcalidrawProps['UIOptions'] = {
  canvasActions: { export: false, loadScene: false, saveAsImage: false, saveToActiveFile: false, toggleTheme: false },
}

/** The canvas itself, which measures in pixels of the screen and so stands outside the interface's zoom. */
export function DrawingBoard({ name, onChange, onReady, readOnly, scene }: DrawingBoardProps) {
  const zoom = useContext(AppZoomContext)
  const gesturesFor = useContext(OpenGesturesContext)
  const { resolvedTheme } = useTheme()
  // Read on the first render only: a later `scene` prop changes nothing here, and has to come in
  // through `update`.
  const [initialData] = useState(() => initialDataOf(scene))
  // Holds the API from the moment Excalidraw hands it over until the next report, and is empty
  // otherwise.
  const fresh = useRef<ExcalidrawImperativeAPI>(undefined)
  // The order matters: `onChange` hears of the drawn scene before `onReady` gets the canvas.
  // Emptying the ref afterwards keeps later reports from calling `onReady` again with the same
  // API.
  const hear: Report = (...report) => {
    onChange(...report)
    if (fresh.current) onReady(fresh.current)
    fresh.current = undefined
  }
  // Without `preventDefault`, Excalidraw would also open the link by itself, beside the app's own
  // gesture.
  const openLink: ExcalidrawProps['onLinkOpen'] = ({ link }, event) => {
    event.preventDefault()
    if (link) gesturesFor({ kind: 'page', url: link }).onClick(event.detail.nativeEvent as unknown as MouseEvent)
  }
  // Cancels the interface's zoom: at 1.25 this is 0.8, and the two multiply to 1.
  return (
    <div className="absolute inset-0" style={{ zoom: 1 / zoom }}>
      <Excalidraw
        UIOptions={ACTIONS}
        aiEnabled={false}
        excalidrawAPI={(api) => void (fresh.current = api)}
        initialData={initialData}
        langCode="en"
        name={name}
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

/** What the canvas opens on. Of the file's state, all but the ground belongs to whoever saved it. */
const initialDataOf = ({ elements, files, settings }: Scene) =>
  ({
    appState: settings,
    elements,
    files: Object.fromEntries(Object.entries(files).filter(([, file]) => isOwnPicture(file))),
    scrollToContent: true,
  }) as unknown as ExcalidrawInitialDataState

/** The canvas as a session uses it. Once it is taken off the screen, it is left alone. */
export const drawingCanvasOf = (api: ExcalidrawImperativeAPI, root: RefObject<HTMLElement | null>): DrawingCanvas => ({
  // With `isOwn` the change becomes a step that undo can take back; without it, it stays out of
  // the undo history.
  update({ elements, isOwn = false, settings }) {
    if (!root.current) return
    // A part that is not given is left out altogether, so an update of the settings alone leaves
    // the elements as they are.
    api.updateScene({
      ...(elements && { elements: elements as never }),
      ...(settings && { appState: settings as never }),
      captureUpdate: isOwn ? CaptureUpdateAction.IMMEDIATELY : CaptureUpdateAction.NEVER,
    })
  },
  addFiles(files) {
    if (root.current) api.addFiles(files.filter(isOwnPicture) as never)
  },
  // False as well once the canvas is off the screen, so that nobody waits for a release that
  // cannot come.
  isPressed: () => root.current !== null && api.getAppState().cursorButton === 'down',
})
