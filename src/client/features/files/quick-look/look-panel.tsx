import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { Maximize2, X } from 'lucide-react'
import { useEffectEvent, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { formatTimestamp } from '../../../kit/tools/format-time.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { togglePlayerIn } from '../../../kit/tools/media-players.ts'
import { FileViewer } from '../../documents/viewers/registry/file-viewer.tsx'
import type { FileRef } from '../../../common/files/file-ref.ts'
import { useFileAnswer } from '../../documents/viewers/states/file-answer.ts'
import { RefusedFile } from '../../documents/viewers/states/refused-file.tsx'
import { listingCommandOf } from '../../../common/files/listing/listing-commands.ts'
import { FileSystemFolderGlyph } from '../../../common/file-visuals/folder-glyph.tsx'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { isPageFile } from '../../browser/hosted-page/hosted-pages.ts'
import { useLookedAtPage } from './use-looked-at-page.tsx'

type LookFolder = { hostPath: string; name: string; glyphSrc?: string; modifiedAt?: string }
/** What the preview panel shows. */
export type LookTarget = { kind: 'file'; tab: FileRef } | { kind: 'folder'; folder: LookFolder }
export const lookPathOf = (target: LookTarget): string => (target.kind === 'file' ? target.tab.hostPath : target.folder.hostPath)

type LookPanelProps = {
  /** The panel is open while this is set. */
  target: LookTarget | undefined
  /** The element that the panel grows from and shrinks back into. */
  from?: () => Element | null
  onClose: () => void
  /** Called once the panel has disappeared. */
  onClosed?: () => void
  /** Opens the file or folder properly. */
  onExpand?: () => void
}

/** A preview of a file or folder above the whole window, which leaves the screen below unchanged. */
export function LookPanel({ from, onClose, onClosed, onExpand, target }: LookPanelProps) {
  const { content: shown, onExitComplete } = useDeferredModalState(target)
  const panel = useRef<HTMLDivElement>(null)
  const [fit, setFit] = useState<VideoFit>()
  const isFitted = fit !== undefined && shown !== undefined && lookPathOf(shown) === fit.hostPath
  const close = () => {
    if (panel.current) flyFrom(panel.current, from?.(), 'exit')
    onClose()
  }

  function onKeyDown(event: KeyboardEvent) {
    const { altKey, ctrlKey, key, metaKey, target: pressed } = event
    if (isTypingTarget(pressed)) return
    const isLook = listingCommandOf(event)?.type === 'space' && !event.repeat
    const isPlay = key.toLowerCase() === 'k' && !altKey && !ctrlKey && !metaKey
    if (!isLook && !isPlay) return
    event.preventDefault()
    event.stopPropagation()
    if (isLook) return close()
    if (panel.current) togglePlayerIn(panel.current)
  }

  return (
    <Dialog onOpenChange={(isOpen) => !isOpen && close()} open={target !== undefined}>
      <DialogContent
        className={cn(
          'flex h-full flex-col gap-0 overflow-hidden p-0 transition-[opacity,transform] ease-out',
          'data-ending-style:[transform:var(--look-exit,none)] data-starting-style:[transform:var(--look-enter,none)]',
          'motion-reduce:transition-none',
        )}
        data-look-panel
        initialFocus={panel}
        {...(isFitted ? roomFor(fit) : LARGEST)}
        onExitComplete={() => {
          onExitComplete()
          onClosed?.()
        }}
        onKeyDown={(event) => {
          // Otherwise the dialog would keep the arrow keys, which move through the rows behind it.
          if (event.key.startsWith('Arrow')) event.preventBaseUIHandler()
        }}
        onKeyDownCapture={onKeyDown}
        onLoadedMetadataCapture={({ currentTarget, target: video }) => {
          if (shown?.kind === 'file') setFit(videoFitOf(currentTarget, video, shown.tab.hostPath))
        }}
        ref={panel}
      >
        {shown && (
          <>
            <FlyIn from={from} />
            <header className="flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5">
              <IconButton className="size-7 p-0" icon={X} onClick={close} tooltip="Close" />
              <DialogTitle className="min-w-0 flex-1 truncate px-2 text-sm font-medium">
                {shown.kind === 'file' ? shown.tab.filename : shown.folder.name}
              </DialogTitle>
              {onExpand && <IconButton className="size-7 p-0" icon={Maximize2} onClick={onExpand} tooltip="Open" />}
            </header>
            {shown.kind === 'file' ? (
              <LookedAtFile file={shown.tab} key={shown.tab.hostPath} onClose={close} />
            ) : (
              <FolderCard folder={shown.folder} />
            )}
          </>
        )}
      </DialogContent>
    </Dialog>
  )
}

/** An HTML file is shown as a page here, too. */
function LookedAtFile({ file, onClose }: { file: FileRef; onClose: () => void }) {
  const answer = useFileAnswer(file.hostPath)
  const isPage = isPageFile(file.hostPath)
  const view = useLookedAtPage(isPage && answer?.kind === 'readable' ? fileUrlOf(file.hostPath) : undefined, onClose)
  if (answer?.kind === 'refused') return <RefusedFile name={file.filename} reason={answer.reason} />
  if (isPage && !answer) return null
  return <FileViewer className="flex-1" file={file} {...(view && { page: { menu: null, view } })} />
}

/** Starts the panel's animation before it becomes visible. */
function FlyIn({ from }: Pick<LookPanelProps, 'from'>) {
  const mark = useRef<HTMLSpanElement>(null)
  const fly = useEffectEvent(() => {
    const panel = mark.current?.closest<HTMLElement>('[data-look-panel]')
    if (panel) flyFrom(panel, from?.(), 'enter')
  })
  useLayoutEffect(() => fly(), [])
  return <span hidden ref={mark} />
}

const FolderCard = ({ folder: { glyphSrc, modifiedAt, name } }: { folder: LookFolder }) => (
  <div className="m-auto flex min-w-0 flex-col items-center gap-4 p-6 text-center">
    <FileSystemFolderGlyph className="w-40" src={glyphSrc} />
    <div>
      <p className="text-base font-medium wrap-anywhere">{name}</p>
      {modifiedAt && <p className="text-sm text-muted-foreground">{`Modified ${formatTimestamp(modifiedAt)}`}</p>}
    </div>
  </div>
)

/** The variables that the panel's open and close animations read. */
const VARIABLES = { enter: '--look-enter', exit: '--look-exit' } as const

/**
 * Makes a panel grow out of an element on screen, or shrink back into it. Without such an element, or if it is outside the window, the
 * panel only fades.
 */
function flyFrom(panel: HTMLElement, place: Element | null | undefined, phase: keyof typeof VARIABLES): void {
  const variable = VARIABLES[phase]
  panel.style.removeProperty(variable)
  if (!place?.isConnected) return
  const start = (place.querySelector('img, svg, canvas') ?? place).getBoundingClientRect()
  const end = panel.getBoundingClientRect()
  const isOutside = start.right <= 0 || start.bottom <= 0 || start.left >= innerWidth || start.top >= innerHeight
  if (!start.width || !end.width || isOutside) return
  const zoom = end.width / panel.offsetWidth
  const across = (start.left + start.width / 2 - end.left - end.width / 2) / zoom
  const down = (start.top + start.height / 2 - end.top - end.height / 2) / zoom
  const scale = Math.max(start.width / end.width, start.height / end.height)
  panel.style.setProperty(variable, `translate(${across}px, ${down}px) scale(${scale})`)
}

/** How the panel adapts to a video. */
type VideoFit = {
  /** Width divided by height. */
  aspect: number
  /** The panel's height without the video. */
  chrome: number
  hostPath: string
  /** The video's own width. */
  width: number
}

const LARGEST = { maxHeight: '52rem', maxWidth: '64rem' }
const NARROWEST = '26rem'

function videoFitOf(panel: HTMLElement, video: EventTarget, hostPath: string): VideoFit | undefined {
  if (!(video instanceof HTMLVideoElement) || !video.videoWidth || !video.videoHeight) return undefined
  const aspect = video.videoWidth / video.videoHeight
  return { aspect, chrome: panel.offsetHeight - video.offsetHeight, hostPath, width: video.videoWidth }
}

/** The panel's largest size, which is no larger than the video fills. */
function roomFor({ aspect, chrome, width }: VideoFit): typeof LARGEST {
  const highest = `(${LARGEST.maxHeight} - ${chrome}px) * ${aspect}`
  const maxWidth = `max(${NARROWEST}, min(${LARGEST.maxWidth}, ${width}px, ${highest}))`
  return { maxWidth, maxHeight: `calc(${maxWidth} / ${aspect} + ${chrome}px)` }
}
