import type { ReactNode } from 'react'
import { whenDrawn } from '../../components/late.tsx'
import type { DebugPageAddress } from './page-labels.ts'

/** What each page draws. None is fetched before it is looked at. */
export const DEBUG_SCREENS: Readonly<Record<DebugPageAddress, (props: object) => ReactNode>> = {
  '/debug/transcript': whenDrawn(async () => (await import('./-transcript/transcript-screen.tsx')).TranscriptScreen),
  '/debug/components/kit': whenDrawn(async () => (await import('./kit/kit-screen.tsx')).KitScreen),
}
