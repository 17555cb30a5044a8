/*
 * Draws sample transcripts in a box of fixed size and puts a handle to the mounted one on
 * `window.transcript`, so that code outside React can drive it. A call on the handle sets state in
 * `Transcript`, which redraws the affected rows inside the real scroller. The scroll commands on
 * the handle go straight to the scroller. The handle exists only once `Controls` has run its
 * layout effect.
 */
import { memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import {
  MessageScroller,
  MessageScrollerButton,
  MessageScrollerContent,
  MessageScrollerItem,
  MessageScrollerProvider,
  MessageScrollerViewport,
  ScrollPin,
  useMessageScroller,
  type ScrollerCommands,
} from './index.ts'

type Row = { id: string; lines: number; isOpener?: boolean; pictures?: number }
type Scene = {
  rows: (change: (rows: Row[]) => Row[]) => void
  /**
   * Adds to the row's line count; a negative number folds the row, down to zero. For example, -10
   * on a row of 8 lines leaves 0.
   */
  grow: (id: string, lines: number) => void
  running: (isRunning: boolean) => void
  hold: (id: string | undefined) => void
  commands: ScrollerCommands
  drawn: Record<string, number>
}
declare global {
  interface Window {
    transcript: Scene
  }
}

const row = (id: string, lines: number): Row => ({ id, lines })
/**
 * Gives 40 rows in the order q0, a0, q1, a1 and so on; only the one-line q rows are scroll
 * anchors.
 */
const first = Array.from({ length: 20 }, (_, turn) => [{ ...row(`q${turn}`, 1), isOpener: true }, row(`a${turn}`, 8)]).flat()
const drawn: Record<string, number> = {}

/**
 * The fields arrive as separate primitive props, so when one row grows, `memo` skips the others.
 */
const DrawnRow = memo(function DrawnRow({ isHeld, isOpener, id, lines, pictures = 0 }: Row & { isHeld: boolean }) {
  const target = useRef<HTMLDivElement>(null)
  // Without a dependency list this runs after each commit of the row, so skipped renders add
  // nothing to the count.
  useEffect(() => void (drawn[id] = (drawn[id] ?? 0) + 1))
  return (
    <MessageScrollerItem messageId={id} ref={target} scrollAnchor={isOpener}>
      <ScrollPin hold={isHeld} target={target} />
      {Array.from({ length: pictures }, (_, index) => (
        <img alt="" className="block" data-picture="" key={index} />
      ))}
      {Array.from({ length: lines }, (_, line) => (
        <p className="h-5" data-line={`${id}:${line}`} key={line}>
          {id} line {line}
        </p>
      ))}
    </MessageScrollerItem>
  )
})

function Controls({ scene }: { scene: Omit<Scene, 'commands' | 'drawn'> }) {
  const commands = useMessageScroller()
  useLayoutEffect(() => void (window.transcript = { ...scene, commands, drawn }), [commands, scene])
  return <MessageScrollerButton className="absolute bottom-2 left-1/2" />
}

function Transcript({ rows: initial, zoom = 1 }: { rows: Row[]; zoom?: number }) {
  const [rows, setRows] = useState(initial)
  const [isRunning, setRunning] = useState(false)
  const [held, setHeld] = useState<string>()
  // Created once, so the effect in `Controls` doesn't run again on each render. `grow` updates
  // from the latest rows, so it can't go stale.
  const [scene] = useState(() => ({
    rows: setRows,
    grow: (id: string, lines: number) =>
      setRows((all) => all.map((one) => (one.id === id ? { ...one, lines: Math.max(0, one.lines + lines) } : one))),
    running: setRunning,
    hold: setHeld,
  }))
  return (
    <div style={{ zoom, height: 400, width: 500 }}>
      <MessageScrollerProvider autoScroll={isRunning}>
        <MessageScroller>
          <MessageScrollerViewport>
            <MessageScrollerContent className="py-4">
              {!rows.length && <p data-placeholder="">Loading</p>}
              {rows.map((one) => (
                <DrawnRow {...one} isHeld={held === one.id} key={one.id} />
              ))}
            </MessageScrollerContent>
          </MessageScrollerViewport>
          <Controls scene={scene} />
        </MessageScroller>
      </MessageScrollerProvider>
    </div>
  )
}

export const Chat = () => <Transcript rows={first} />
export const ZoomedChat = () => <Transcript rows={first} zoom={1.5} />
/**
 * Shows the placeholder, which doesn't count as a row, so the transcript opens at its end only
 * when `rows` adds some.
 */
export const SlowChat = () => <Transcript rows={[]} />
/**
 * Three lines of text don't fill the 400px box, so at first there is nothing to scroll.
 */
export const NewChat = () => <Transcript rows={[{ ...row('q', 1), isOpener: true }, row('a', 2)]} />
