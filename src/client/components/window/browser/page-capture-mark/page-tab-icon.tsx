import { useAtomValue } from 'jotai'
import { Volume2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { late } from '../../../late.tsx'
import { audiblePagesAtom } from '../tabs/audible-pages.ts'
import { isSilent, usePageCaptures } from './use-page-captures.ts'

const CaptureTabIcon = late(async () => (await import('./capture-tab-icon.tsx')).CaptureTabIcon)

/** A tab's icon. While one of the tab's pages is using the microphone or camera, or playing sound, a mark for that replaces it. */
export function PageTabIcon({ children, pages }: { children: ReactNode; pages: readonly string[] }) {
  const capture = usePageCaptures().find(({ targetId, using }) => (using.audio || using.video) && pages.includes(targetId))
  const audible = useAtomValue(audiblePagesAtom)
  if (capture) return <CaptureTabIcon paused={isSilent(capture)} using={capture.using} />
  return pages.some((page) => audible.has(page)) ? <Volume2 aria-label="Playing sound" role="img" /> : children
}
