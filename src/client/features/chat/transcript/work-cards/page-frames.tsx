import { useEffect, useEffectEvent, useReducer, useRef } from 'react'
import type { LivePageNews, LivePageStep } from '../../../../../shared/live-page.ts'
import { getLivePageUrl } from '../../../../../shared/app-files.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { feedPage, type PageFeed } from './feed-page.ts'
import { liveFrames, NO_FRAMES, type LiveFrame } from './live-frames.ts'

/** Pages are laid out at this width, however wide the card is. */
const PAGE_WIDTH = 1024
/** How long one page takes to fade into the next. */
const SWAP_MS = 400

type PageFramesProps = {
  /** The text of the saved file. */
  file?: string | undefined
  /** What to insert into the head of pages that ask for it. */
  foundation: string
  isWriting: boolean
  /** The page as written so far. */
  source?: string | undefined
}

/** Shows a page while it is being written, and replaces it with the saved file once that has loaded. */
export function PageFrames({ file, foundation, isWriting, source }: PageFramesProps) {
  const [{ frames, retiring, shown }, tell] = useReducer(liveFrames, NO_FRAMES)
  const hasSource = source !== undefined
  useEffect(() => {
    if (hasSource) tell({ type: 'stream' })
  }, [hasSource])
  useEffect(() => {
    if (file !== undefined) tell({ type: 'file', text: file })
  }, [file])
  useEffect(() => {
    if (!retiring.length) return undefined
    const timer = setTimeout(() => tell({ type: 'retired' }), SWAP_MS)
    return () => clearTimeout(timer)
  }, [retiring])
  return (
    <div className="absolute inset-0 overflow-hidden bg-white" data-slot="page-frames">
      {frames.map((frame) => (
        <PageFrame
          foundation={foundation}
          frame={frame}
          isComplete={frame.file !== undefined || !isWriting}
          isUp={frame.key === shown}
          key={frame.key}
          onNews={(type) => tell({ type, key: frame.key })}
          source={frame.file?.text ?? source}
        />
      ))}
    </div>
  )
}

type PageFrameProps = {
  foundation: string
  frame: LiveFrame
  isComplete: boolean
  isUp: boolean
  onNews: (news: 'loaded' | 'rest' | 'shows') => void
  source: string | undefined
}

/** One document. It takes no input, because agents write these pages. */
function PageFrame({ foundation, frame, isComplete, isUp, onNews, source }: PageFrameProps) {
  const ref = useRef<HTMLIFrameElement>(null)
  const feed = useRef<PageFeed | undefined>(undefined)
  const write = useEffectEvent(() => {
    if (!feed.current) return
    const { feed: next, ...step } = feedPage(feed.current, source, isComplete, foundation)
    feed.current = next
    if (!step.open && !step.close && !step.pieces.length) return
    const message: LivePageStep = { ...step, pieces: step.pieces.map((piece) => piece ?? foundation) }
    // The frame has an opaque origin, which can't be named as a target.
    ref.current?.contentWindow?.postMessage(message, '*')
  })
  const hear = useEffectEvent(({ data, source: from }: MessageEvent<Partial<LivePageNews> | null>) => {
    if (from !== ref.current?.contentWindow || !data?.livePage) return
    if (data.livePage !== 'ready') onNews(data.livePage)
    else if (!feed.current) {
      feed.current = {}
      write()
    }
  })
  useEffect(() => {
    const listener = (event: MessageEvent) => hear(event)
    addEventListener('message', listener)
    return () => removeEventListener('message', listener)
  }, [])
  useEffect(() => write(), [foundation, isComplete, source])
  return (
    <iframe
      aria-hidden="true"
      className={cn(
        'pointer-events-none absolute top-0 left-0 origin-top-left border-0 transition-opacity duration-(--time-settle)',
        !isUp && 'opacity-0',
      )}
      data-frame={frame.file ? 'file' : 'writing'}
      ref={ref}
      sandbox="allow-scripts"
      scrolling="no"
      src={getLivePageUrl()}
      style={{ height: `calc(${PAGE_WIDTH}px * 0.6)`, scale: 'var(--page-scale)', width: PAGE_WIDTH }}
      tabIndex={-1}
      title="Page preview"
    />
  )
}
