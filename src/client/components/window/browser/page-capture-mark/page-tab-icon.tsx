import { useAtomValue } from 'jotai'
import { Volume2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { late } from '../../../late.tsx'
import { audiblePagesAtom } from '../tabs/audible-pages.ts'
import { isSilent, usePageCaptures } from './use-page-captures.ts'

const CaptureTabIcon = late(async () => (await import('./capture-tab-icon.tsx')).CaptureTabIcon)

/** A tab's own icon, or in its place the mark that one of its pages has the microphone or the camera, or is heard. */
export function PageTabIcon({ children, pages }: { children: ReactNode; pages: readonly string[] }) {
  const capture = usePageCaptures().find(({ targetId, using }) => (using.audio || using.video) && pages.includes(targetId))
  const audible = useAtomValue(audiblePagesAtom)
  if (capture) return <CaptureTabIcon paused={isSilent(capture)} using={capture.using} />
  return pages.some((page) => audible.has(page)) ? <Volume2 aria-label="Playing sound" role="img" /> : children
}
