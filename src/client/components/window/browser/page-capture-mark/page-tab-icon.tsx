import type { ReactNode } from 'react'
import { late } from '../../../late.tsx'
import { isSilent, usePageCaptures } from './use-page-captures.ts'

const CaptureTabIcon = late(async () => (await import('./capture-tab-icon.tsx')).CaptureTabIcon)

/** A tab's own icon, or in its place the mark that one of its pages has the microphone or the camera. */
export function PageTabIcon({ children, pages }: { children: ReactNode; pages: readonly string[] }) {
  const capture = usePageCaptures().find(({ targetId, using }) => (using.audio || using.video) && pages.includes(targetId))
  return capture ? <CaptureTabIcon paused={isSilent(capture)} using={capture.using} /> : children
}
