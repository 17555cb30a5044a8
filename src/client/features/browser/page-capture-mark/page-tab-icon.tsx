import { useAtomValue } from 'jotai'
import { Volume2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { late } from '../../../kit/ui/late.tsx'
import { audiblePagesAtom } from '../tabs/audible-pages.ts'
import { isSilent, usePageCaptures } from './use-page-captures.ts'

const CaptureTabIcon = late(async () => (await import('./capture-tab-icon.tsx')).CaptureTabIcon)
const RefusedTabIcon = late(async () => (await import('./capture-tab-icon.tsx')).RefusedTabIcon)

type TabIconProps = { children: ReactNode; pages: readonly string[] }

/** A tab's icon, or a mark while one of these pages was refused the microphone or camera because an agent was using it. */
export function RefusedMark({ children, pages }: TabIconProps) {
  const refused = usePageCaptures().find((one) => one.refused?.isAgents && pages.includes(one.targetId))?.refused
  return refused ? <RefusedTabIcon refused={refused} /> : children
}

/** A tab's icon. While one of the tab's pages is using the microphone or camera, or playing sound, a mark for that replaces it. */
export function PageTabIcon({ children, pages }: TabIconProps) {
  const capture = usePageCaptures().find(({ targetId, using }) => (using.audio || using.video) && pages.includes(targetId))
  const audible = useAtomValue(audiblePagesAtom)
  if (capture) return <CaptureTabIcon paused={isSilent(capture)} using={capture.using} />
  if (pages.some((page) => audible.has(page))) return <Volume2 aria-label="Playing sound" role="img" />
  return <RefusedMark pages={pages}>{children}</RefusedMark>
}
