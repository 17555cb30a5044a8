import { useQuery } from '@tanstack/react-query'
import { useAtom, useAtomValue } from 'jotai'
import { useRef, useState, type CSSProperties } from 'react'
import { createPortal, flushSync } from 'react-dom'
import type { Capture } from '../../../../../shared/captures.ts'
import { zoomAtom } from '../../../../common/base/window-layout.ts'
import { usePortalContainer } from '../../../../kit/hooks/use-portal-container.ts'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { useTheme } from '../../../../common/base/theme-provider.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { useChord } from '../../../../common/base/rpc/command-stream.ts'
import { captureUrl } from '../../../../common/problem-reports/capture-url.ts'
import { captureEditorAtom, captureThumbnailAtom } from '../captures.ts'
import { captureContext } from '../context.ts'
import { CAPTURE_UI } from '../elements.ts'
import { ABOVE_FOOT_BARS, CaptureThumbnail, THUMB } from './capture-thumbnail.tsx'
import { takeAndFly, type Size } from './take-and-fly.ts'

const CaptureEditor = late(async () => (await import('../editor/capture-editor.tsx')).CaptureEditor)

const FLY_MS = 450

/** Takes captures of the window. The latest one stays in the corner, where it can be marked up, copied or thrown away. */
export function CaptureLayer() {
  const { resolvedTheme } = useTheme()
  const { data: workspace } = useQuery(rpcClient.workspaces.current.queryOptions())
  const flyMs = useReducedMotion() ? 0 : FLY_MS
  const area = useRef<HTMLDivElement>(null)
  const isBusy = useRef(false)
  const edited = useAtomValue(captureEditorAtom)
  const [thumbnail, setThumbnail] = useAtom(captureThumbnailAtom)
  const [isHidden, setHidden] = useState(false)
  const [flying, setFlying] = useState<Capture>()
  const [isLanding, setLanding] = useState(false)
  const [size, setSize] = useState<Size>({ height: 0, width: 0 })

  async function take() {
    if (isBusy.current) return
    isBusy.current = true
    try {
      const context = captureContext({ theme: resolvedTheme, workspace: workspace?.identity.name })
      flushSync(() => setHidden(true))
      const measure = () => ({ height: area.current?.clientHeight ?? 0, width: area.current?.clientWidth ?? 0 })
      await takeAndFly({ context, flyMs, measure, setFlying, setHidden, setLanding, setSize, setThumbnail })
    } catch (cause) {
      toast.error('Couldn’t capture the window', { cause })
    } finally {
      isBusy.current = false
      setFlying(undefined)
      setHidden(false)
    }
  }
  useChord('captureWindow', () => void take())

  const layer = (
    <div
      {...{ [CAPTURE_UI]: '' }}
      className={cn('pointer-events-none fixed inset-0 overflow-clip', flying ? 'z-90' : 'z-40', isHidden && 'invisible')}
      ref={area}
    >
      {flying && <Flight capture={flying} flyMs={flyMs} isLanding={isLanding} size={size} />}
      {thumbnail && <CaptureThumbnail capture={thumbnail} key={thumbnail.name} />}
    </div>
  )
  return (
    <>
      {createPortal(layer, usePortalContainer())}
      {edited && <CaptureEditor capture={edited} />}
    </>
  )
}

type FlightProps = { capture: Capture; flyMs: number; isLanding: boolean; size: Size }

/** The capture covering the whole window, then shrinking into the corner. */
function Flight({ capture, flyMs, isLanding, size }: FlightProps) {
  const zoom = useAtomValue(zoomAtom)
  const scale = Math.min((THUMB.w * zoom) / size.width, (THUMB.h * zoom) / size.height)
  const [x, y] = [size.width, size.height].map((side) => side * (1 - scale) - THUMB.gap * zoom)
  const moves: CSSProperties = { transition: `all ${flyMs}ms cubic-bezier(0.2, 0.8, 0.2, 1)` }
  const landed: CSSProperties = {
    borderRadius: (THUMB.corner * zoom) / scale,
    transform: `translate(${x}px, calc(${y}px - ${zoom} * ${ABOVE_FOOT_BARS})) scale(${scale})`,
  }
  return (
    <>
      <img
        alt=""
        className="absolute top-0 left-0 max-w-none origin-top-left will-change-transform"
        src={captureUrl(capture)}
        style={{ ...size, ...moves, ...(isLanding && landed) }}
      />
      {flyMs > 0 && <div className={cn('absolute inset-0 bg-white', isLanding ? 'opacity-0' : 'opacity-60')} style={moves} />}
    </>
  )
}
