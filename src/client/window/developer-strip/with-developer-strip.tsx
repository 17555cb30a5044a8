/*
 * Wraps a window's content, lays the capture layer over it in developer mode, and puts the strip
 * below it while that is shown. Both extras come from dynamic imports, and two window commands
 * toggle the strip and open the debug pages.
 */
import { useAtomValue } from 'jotai'
import type { ReactNode } from 'react'
import { crashWindowAtom, toggleDeveloperStrip, useDeveloperStripShown } from '../../common/base/developer-strip.ts'
import { useDeveloperMode } from '../../common/base/use-developer-mode.ts'
import { whenDrawn } from '../../kit/ui/late.tsx'
import { useWindowCommand } from '../../common/base/rpc/command-stream.ts'

const CaptureLayer = whenDrawn(async () => (await import('../../features/feedback/captures/layer/capture-layer.tsx')).CaptureLayer)
const DeveloperStrip = whenDrawn(
  async () => (await import('./developer-strip.tsx')).DeveloperStrip,
  () => <div className="h-6 bg-developer-soft" />,
)

type WithDeveloperStripProps = {
  children: ReactNode
  /** Left out if the window has no tab for debug pages. */
  onOpenDebugPages?: () => void
}

/** A window's content, which in developer mode leaves room for the strip at its foot. */
export function WithDeveloperStrip({ children, onOpenDebugPages }: WithDeveloperStripProps) {
  // Thrown while rendering, because React's error boundaries don't catch what event handlers
  // throw.
  if (useAtomValue(crashWindowAtom)) throw new Error('Simulated render crash (App states page)')
  const isDeveloperMode = useDeveloperMode()
  const isShown = useDeveloperStripShown()
  useWindowCommand('toggleDeveloperStrip', () => toggleDeveloperStrip())
  // Registered in every window that uses this wrapper. Without a handler, the command does
  // nothing.
  useWindowCommand('openDebugPages', () => onOpenDebugPages?.())
  return (
    <div className="flex h-full flex-col">
      <div className="relative min-h-0 flex-1">
        {children}
        {isDeveloperMode && <CaptureLayer />}
      </div>
      {isShown && <DeveloperStrip onOpenDebugPages={onOpenDebugPages} />}
    </div>
  )
}
